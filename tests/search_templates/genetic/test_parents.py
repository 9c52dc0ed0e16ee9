"""The choice of parents, against the same in plain Python."""

import random

import plain_parents
import pytest

from quillmere.search_templates import genetic


def random_graph(rng, depth=3):
    if depth == 0 or rng.random() < 0.2:
        return {"type": "feature", "node": rng.choice("abcdef"), "children": []}
    children = [random_graph(rng, depth - 1) for _ in range(rng.randrange(1, 3))]
    children.append({"type": "int", "node": rng.choice([10, 10.0, "x", ""])})
    return {"type": "rotation", "node": rng.choice("ABCDEFGH"), "children": children}


def random_results(rng, count):
    """With equal scores and repeated structures among them."""
    graphs = [random_graph(rng) for _ in range(count)]
    return [
        {
            "graph": rng.choice(graphs),
            "quality_score": round(rng.random(), 1),
            "correlation": rng.uniform(-1, 1) * 0.2,
        }
        for _ in range(count)
    ]


@pytest.fixture
def quality_as_score(monkeypatch):
    monkeypatch.setattr(genetic, "score_candidate", lambda result, **_: result["quality_score"])


def same_objects(left, right):
    return list(map(id, left)) == list(map(id, right))


@pytest.mark.parametrize("replaced", [None, "_graph_similarity", "_optional_correlation"])
def test_the_pool_is_that_of_plain_python(monkeypatch, quality_as_score, replaced):
    if replaced:
        own = getattr(genetic, replaced)
        monkeypatch.setattr(genetic, replaced, lambda *arguments: own(*arguments))
    rng = random.Random(4)
    for _ in range(150):
        results = random_results(rng, rng.randrange(1, 40))
        settings = rng.choice([0.0, 0.1, 0.25, 0.5, 2]), rng.choice([0.05, 0.5])
        pool = genetic._diverse_parent_pool(results, None, *settings)
        expected = plain_parents.parent_pool(results, lambda r: r["quality_score"], *settings)
        assert same_objects(pool, expected)
        assert same_objects(
            genetic._diverse_parent_pool(results, None, settings[0], 0.0),
            plain_parents.parent_pool(results, lambda r: r["quality_score"], settings[0], 0.0),
        )


def test_what_a_pool_needs(quality_as_score):
    graphs = [{"type": "feature", "node": name} for name in "abcd"]
    results = [
        {"graph": graph, "quality_score": score} for score, graph in enumerate(graphs, start=1)
    ]
    pool = genetic._diverse_parent_pool
    assert pool(None) == pool([]) == pool([{"quality_score": 1.0}]) == []
    assert pool(results, diversity_weight=0) == results[:0:-1]
    with pytest.raises(ValueError, match="^candidate correlation is required for parent selection"):
        pool(results)
    for result in results[:-1]:  # the best one is never asked
        result["correlation"] = 0.1
    assert pool(results)[0] is results[-1]
    for fraction, error in ((float("nan"), ValueError), (float("inf"), OverflowError)):
        with pytest.raises(error):
            pool(results, elite_fraction=fraction)


def test_the_scorer_is_given_the_weights_and_the_correlation(monkeypatch):
    monkeypatch.setattr(genetic, "score_candidate", lambda *record, **named: (record, named))
    record = {"correlation": "as it is"}
    assert genetic._candidate_eliteness(record, 2, "p") == (
        (record,),
        {
            "sibling_correlations": (),
            "pool_correlation": "as it is",
            "diversity_weight": 2,
            "parsimony_weight": "p",
        },
    )


def test_similarity_is_the_share_of_common_names():
    def names(*children):
        return {"node": "a", "children": children}

    b, c = {"node": "b"}, {"node": "c"}
    assert genetic._graph_node_names(names([b], {"node": 3}, {"node": ""}, "text")) == {"a", "b"}
    assert genetic._graph_similarity(names(b), {"node": "b", "children": [c]}) == 1 / 3
    assert genetic._graph_similarity(names(b), {}) == genetic._graph_similarity({}, {}) == 0.0
    chosen = [{"graph": names(b)}]
    assert genetic._selected_redundancy({"graph": names(b), "correlation": -0.6}, chosen) == 1.0
    assert genetic._selected_redundancy({"graph": names(b), "correlation": -0.6}, []) == 0.6
