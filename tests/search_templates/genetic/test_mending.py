"""Repairs pay: on a made-up market, they turn signals that nearly passed into some that do."""

import json
import os
import random
import subprocess
import sys
import threading
from dataclasses import asdict

import numpy as np
import pytest
from local_search import market
from local_search.backtester import Backtester, broken_gates
from local_search.context import SearchContext
from local_search.genetic_search import GATES

from quillmere.search_templates import _engine, genetic, tarnwick

LIMITS = {"turnover_max": 0.4, "max_weight_max": 0.3, "delta_exposure_max": 0.3, "sharpe_min": 10.0}
STRICT_LIMITS = {"sharpe_min": 10.0, "turnover_max": 0.1, "max_weight_max": 0.06}


def broken_reasons(context, stats):
    failures = broken_gates(stats, context.thresholds)
    return list(map(_engine.threshold_gate_failure_reason, failures))


def as_result(context, graph, stats, index=0):
    """Recorded under the first gate that it broke, without the evidence."""
    reasons = broken_reasons(context, stats)[:1]
    return {
        "graph": graph,
        "passes": not reasons,
        "failures": {reason: {"reason": reason} for reason in reasons},
        "stats": stats,
        "sharpe": stats.sharpe,
        "quality_score": stats.sharpe,
        "correlation": stats.correlation,
        "candidate_index": index,
    }


def derive(context, results, evaluated_keys):
    return genetic._derive_improvement_batch(
        context, results, evaluated_keys, max_depth=None, remaining_candidates=None
    )["improvements"]


def make_four_ways_to_fail():
    """Returns follow one good signal, which four features spoil in four ways."""
    rng = np.random.default_rng(3)
    good = np.repeat(rng.normal(size=(50, 30)), 10, axis=0)
    good -= good.mean(axis=1, keepdims=True)
    returns = rng.normal(0.0, 0.001, good.shape)
    returns[1:] += 0.0005 * good[:-1]
    features = {
        "hasty": good + rng.normal(0.0, 1.0, good.shape),
        "peaked": good**5,
        "tilted": good + 1.0,
        "reversed": -good,
    }
    return market.Market(returns, features)


def test_each_kind_of_failure_is_mended():
    backtester = Backtester(make_four_ways_to_fail(), neutral=False, thresholds=LIMITS)
    context = SearchContext(backtester)
    broken = {
        "hasty": "turnover_exceeded",
        "peaked": "max_weight_exceeded",
        "tilted": "delta_exposure_exceeded",
        "reversed": "gross_returns_sharpe_below_min",
    }
    results = []
    for feature, reason in broken.items():
        graph = {"type": "feature", "node": feature, "children": []}
        stats = backtester.run_backtest(graph)
        assert broken_reasons(context, stats) == [reason]
        results.append(as_result(context, graph, stats))
    mended = {
        item["source_result"]["graph"]["node"]
        for item in derive(context, results, set())
        if not broken_reasons(context, backtester.run_backtest(item["graph"]))
    }
    assert mended == broken.keys()


def evaluate(context, graphs):
    results = tarnwick.evaluate_candidate_batch(
        [tarnwick.CandidateEvaluation(index, graph) for index, graph in enumerate(graphs)],
        lambda candidate: context._backtester.run_backtest(candidate.graph),
        config=tarnwick.ProcessEvaluationConfig(n_jobs=4),
    )
    return [
        as_result(context, graph, result.payload, index)
        for index, (graph, result) in enumerate(zip(graphs, results, strict=True))
    ]


def texts(items):
    return [genetic._canonical_graph_string(item["graph"]) for item in items]


def texts_of_another_process(results):
    """Of the repairs, in a process that goes through sets in another order."""
    script = """if True:
        import json, sys
        from types import SimpleNamespace
        from local_search.backtester import Backtester
        from local_search.context import SearchContext
        from local_search.market import make_market
        from quillmere.search_templates import genetic
        limits, results = json.load(sys.stdin)
        for result in results:
            result["stats"] = SimpleNamespace(**result["stats"])
        batch = genetic._derive_improvement_batch(
            SearchContext(Backtester(make_market(1, days=1, assets=1), thresholds=limits)),
            results, set(), max_depth=None, remaining_candidates=None
        )
        print(json.dumps([
            genetic._canonical_graph_string(item["graph"]) for item in batch["improvements"]
        ]))
    """
    done = subprocess.run(
        [sys.executable, "-c", script],
        input=json.dumps([STRICT_LIMITS, results], default=asdict),
        env={**os.environ, "PYTHONPATH": os.pathsep.join(sys.path), "PYTHONHASHSEED": "7"},
        stdout=subprocess.PIPE,
        text=True,
        check=True,
        timeout=60,
    )
    return json.loads(done.stdout)


@pytest.mark.whole_search
def test_repairs_pass_far_more_often_than_random_graphs():
    context = SearchContext(Backtester(market.make_market(4), thresholds=STRICT_LIMITS))
    rng = random.Random(4)
    seen = set()
    drawn, passed, nearly, mended = 0, 0, 0, 0
    for generation in range(10):
        graphs = []
        for graph in genetic._fresh_random_candidates(context, 64, rng):
            key = genetic._structural_key(graph)
            if key not in seen:
                seen.add(key)
                graphs.append(graph)
        results = evaluate(context, graphs)
        drawn += len(results)
        passed += sum(result["passes"] for result in results)

        sources = [r for r in results if len(broken_reasons(context, r["stats"])) == 1]
        before, known = texts(sources), len(seen)
        items = derive(context, sources, seen)
        assert texts(sources) == before
        assert len(seen) == known + len(items)  # each structure is new
        if generation == 0:
            assert texts_of_another_process(sources) == texts(derive(context, sources, set()))
        for item in items:
            context._backtester.validate_graph(item["graph"])
            assert _engine._graph_depth_for_attempt_marker(item["graph"]) <= context.max_depth

        repaired = evaluate(context, [item["graph"] for item in items])
        nearly += len(sources)
        mended += len(
            {
                item["source_result"]["candidate_index"]
                for item, result in zip(items, repaired, strict=True)
                if result["passes"]
            }
        )
    assert mended / nearly >= 5 * max(passed, 1) / drawn


def distinct_passing(results):
    """Signals that come to the same count once."""
    return len({result["stats"].sharpe for result in results if result["passes"]})


@pytest.mark.whole_search
def test_a_search_finds_far_more_than_random_drawing(monkeypatch):
    def evaluate_until_stopped(context, graphs, process_timeout_seconds):
        results = evaluate(context, graphs)
        found.extend(results)
        if len(found) >= 512:
            context._stop_event.set()
        return results

    monkeypatch.setattr(genetic, "_evaluate_candidate_batch", evaluate_until_stopped)
    for name in ("_record_candidate_results_in_parent", "_submit_submittable_candidates"):
        monkeypatch.setattr(genetic, name, lambda context, results: None)
    context = SearchContext(Backtester(market.make_market(1), thresholds=GATES))
    context._stop_event = threading.Event()
    found = []
    template = genetic.with_config()
    template._store_rng_state(random.Random(1))
    template(context)

    drawn = genetic._fresh_random_candidates(context, 600, random.Random(1))
    drawn = evaluate(context, genetic._deduplicate_graphs(drawn)[:512])
    assert distinct_passing(found[:512]) >= 2 * distinct_passing(drawn) > 0
