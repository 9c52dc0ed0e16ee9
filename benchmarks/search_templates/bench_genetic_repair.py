import logging
import random
from types import SimpleNamespace

import plain_repair
from comparison import compare
from local_search.context import EraConfig
from local_search.market import FEATURES
from local_search.rotations import ROTATIONS

from quillmere.search_templates import _engine, genetic, reactions

FUNCTIONS = (
    "add",
    "blend",
    "fast_mean",
    "mean",
    "negate",
    "rank",
    "relative",
    "signed_root",
    "slow_mean",
    "subtract",
)
CONTEXT = SimpleNamespace(
    vocabulary={"functions": [ROTATIONS[name].vocabulary_entry() for name in FUNCTIONS]},
    thresholds={"sharpe_min": 1.0, "turnover_max": 0.4, "max_weight_max": 0.3},
    era_config=EraConfig(max_depth=10, max_node_count=60),
    max_depth=10,
)


def graph(rng, nodes):
    if nodes == 1:
        return {"type": "feature", "node": rng.choice(list(FEATURES)), "children": []}
    children = [graph(rng, (nodes - 1) // 2), graph(rng, nodes // 2)] if nodes > 2 else []
    children = children or [graph(rng, 1)]
    return {"type": "rotation", "node": rng.choice(FUNCTIONS), "children": children}


def fresh_results(count=128):
    rng = random.Random(count)
    results = []
    for index in range(count):
        stats = SimpleNamespace(
            sharpe=rng.uniform(0.0, 2.0),
            turnover=rng.uniform(0.2, 0.8),
            max_weight=rng.uniform(0.1, 0.6),
            delta_exposure=rng.uniform(-0.3, 0.3),
        )
        results.append(
            {
                "graph": graph(rng, 27),
                "passes": False,
                "failures": {"turnover_exceeded": {"reason": "turnover_exceeded"}},
                "stats": stats,
                "sharpe": stats.sharpe,
                "quality_score": stats.sharpe,
                "candidate_index": index,
            }
        )
    return results


def ours(results):
    return genetic._derive_improvement_batch(
        CONTEXT, results, set(), max_depth=None, remaining_candidates=None
    )["improvements"]


def plain(results):
    return plain_repair.improvement_batch(CONTEXT, results, set())


def same_graphs(left, right):
    return [item["graph"] for item in left] == [item["graph"] for item in right]


_engine.logger.setLevel(logging.CRITICAL)
title = "a round of repairs for 128 failed results"
compare(title, ours, plain, target=2.5, rounds=3, fresh=fresh_results, same=same_graphs)
reactions.reaction_plans_for_failures = lambda *_, **__: []
compare(f"{title}, without any plan", ours, plain, target=10, rounds=3, fresh=fresh_results)
