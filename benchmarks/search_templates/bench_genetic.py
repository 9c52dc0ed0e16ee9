import copy
import random

import plain_parents
from comparison import compare

from quillmere.search_templates import genetic

FEATURES = [f"feature_{number}" for number in range(30)]
ROTATIONS = [f"rotation_{number}" for number in range(40)]


def graph(rng, nodes):
    """A graph of this many nodes, configuration values among them."""
    if nodes == 1:
        return {"type": "feature", "node": rng.choice(FEATURES), "children": []}
    config = [{"type": "int", "node": 20}] if nodes > 2 else []
    inputs = nodes - 1 - len(config)
    parts = [inputs // 2, inputs - inputs // 2] if inputs > 1 else [inputs]
    children = [graph(rng, part) for part in parts] + config
    return {"type": "rotation", "node": rng.choice(ROTATIONS), "children": children}


def results(rng, count):
    return [
        {"graph": graph(rng, 19), "quality_score": rng.random(), "correlation": rng.random()}
        for _ in range(count)
    ]


def quality(result, **_):
    return result["quality_score"]


genetic.score_candidate = quality
prior = results(random.Random(128), 128)
compare(
    "a diverse parent pool from 128 results",
    lambda: genetic._diverse_parent_pool(prior, None, 0.25, 0.5),
    lambda: plain_parents.parent_pool(prior, quality, 0.25, 0.5),
    target=50,
    rounds=3,
)


def plain_deduplicate(graphs):
    seen, unique = set(), []
    for item in graphs:
        key = plain_parents.structural_key(item)
        if key not in seen:
            seen.add(key)
            unique.append(item)
    return unique


rng = random.Random(3)
graphs = [graph(rng, 19) for _ in range(8_000)]
graphs += copy.deepcopy(graphs[:2_000])
compare(
    "10,000 graphs without their duplicates",
    lambda: genetic._deduplicate_graphs(graphs),
    lambda: plain_deduplicate(graphs),
    target=1.2,
    collect=True,
    rounds=3,
)
