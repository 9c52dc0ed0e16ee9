"""How failed results are chosen for repair, and turned into new graphs."""

import math
import random
from types import SimpleNamespace

import plain_repair
import pytest

from quillmere.search_templates import _engine, genetic, reactions


def feature(name):
    return {"type": "feature", "node": name, "children": []}


def rotation(name, *children):
    return {"type": "rotation", "node": name, "children": list(children)}


def same_objects(left, right):
    return list(map(id, left)) == list(map(id, right))


# --- who is chosen ----------------------------------------------------------------------


@pytest.mark.parametrize(
    ("reasons", "order"),
    [
        (["delta_exposure_max"], ["steady", "same", "leaning", "comparison_a"]),
        (["max_weight_exceeded"], ["leaning", "same", "steady", "comparison_a"]),
        (
            ["max_weight_max", "delta_exposure_exceeded"],
            ["steady", "same", "leaning", "comparison_a"],
        ),
        (["turnover_max"], ["comparison_a", "leaning", "steady", "same"]),
    ],
)
def test_peers_are_good_at_what_the_source_failed(reasons, order):
    def peer(name, features, exposure, weight, quality, **more):
        stats = SimpleNamespace(delta_exposure=exposure, max_weight=weight)
        graph = rotation(name, *map(feature, features))
        return {"graph": graph, "stats": stats, "quality_score": quality, **more}

    leans = {"delta_exposure_exceeded": {}}
    peers = [
        peer("comparison_a", "q", 0.0, 0.0, 2),
        peer("leaning", "q", 0.05, 0.1, 1, failures=leans),
        peer("steady", "pq", -0.1, 0.5, 3),
        peer("same", "p", 0.2, 0.2, 9),
    ]
    source = {"graph": feature("p"), "failures": dict.fromkeys(reasons)}
    graphs = genetic._reaction_peer_graphs([source, *peers, *peers, {"graph": None}], source)
    assert [graph["node"] for graph in graphs] == order


REASONS = [
    "turnover_max",
    "max_weight_exceeded",
    "delta_exposure_max",
    "sharpe_min",
    "correlation_exceeded",
]


def random_results(rng, count):
    """With ties, repeated structures and NaN."""
    names = ["mean", "rank", "comparison_less"]
    graphs = [
        rotation(rng.choice(names), *(feature(rng.choice("abcd")) for _ in range(3)))
        for _ in range(count)
    ]
    numbers = [-1.5, -0.5, 0.5, 1.0, rng.choice([2.0, math.nan])]
    return [
        {
            "graph": rng.choice(graphs),
            "stats": SimpleNamespace(
                delta_exposure=rng.choice([None, *numbers]), max_weight=rng.choice([None, *numbers])
            ),
            "failures": {
                reason: {"value": rng.choice([None, *numbers]), "threshold": rng.choice(numbers)}
                for reason in rng.sample(REASONS, rng.randrange(1, 4))
            },
            "sharpe": rng.choice(numbers),
            "quality_score": rng.choice(numbers),
            "improvement_depth": rng.randrange(2),
            "candidate_index": rng.choice([1, 2, 2**80, 2**80 + 1]),
        }
        for _ in range(count)
    ]


@pytest.mark.parametrize("replaced", [None, "_graph_feature_names", "_peer_feature_overlap_key"])
def test_the_choice_is_that_of_plain_python(monkeypatch, replaced):
    if replaced:
        own = getattr(genetic, replaced)
        monkeypatch.setattr(genetic, replaced, lambda *arguments: own(*arguments))
    rng = random.Random(7)
    for _ in range(200):
        results = random_results(rng, rng.randrange(1, 30))
        source = rng.choice(results)
        assert same_objects(
            genetic._reaction_peer_graphs(results, source),
            plain_repair.peer_graphs(results, source),
        )
        assert same_objects(
            genetic._select_actionable_near_miss_parents(results, 3),
            plain_repair.near_miss_parents(results, 3),
        )


def test_sources_of_one_round_get_the_peers_that_each_would_get_alone(monkeypatch):
    given = []

    def derive(result, *, extra_data_graphs, **_):
        given.append((result, extra_data_graphs))
        return []

    monkeypatch.setattr(genetic, "_jorumbel", SimpleNamespace(derive_reaction_improvements=derive))
    monkeypatch.setattr(genetic, "_safe_reaction_rotations", lambda context: [])
    results = random_results(random.Random(7), 60)
    for result in results:
        result["failures"]["turnover_max"] = {"value": 2.0, "threshold": 1.0}
    genetic._derive_improvement_batch(
        make_context(), results, set(), max_depth=None, remaining_candidates=None
    )
    sources = [source for source, _ in given]
    assert len(sources) == 60
    for source, peers in given:
        assert same_objects(peers, plain_repair.peer_graphs(sources, source))


class AlwaysLess:
    def __lt__(self, other):
        return True


def test_keys_without_an_order_are_no_danger(monkeypatch):
    monkeypatch.setattr(genetic, "_reaction_priority_key", lambda result: (0.0, AlwaysLess(), 0))
    results = [{"graph": feature(str(number))} for number in range(100)]
    graphs = genetic._reaction_peer_graphs(results, {})
    assert sorted(map(id, graphs)) == sorted(id(result["graph"]) for result in results)


@pytest.mark.parametrize(
    ("batch_size", "count"),
    [(3, 12), (1, 8), (-5, 8), (2.9, 8), ("10", 40), (None, 8), (2**70, 50)],
)
def test_the_number_of_near_misses(batch_size, count):
    results = [
        {"graph": feature(str(i)), "sharpe": 1.0, "failures": {"sharpe_min": {}}} for i in range(50)
    ]
    assert len(genetic._select_actionable_near_miss_parents(results, batch_size)) == count


@pytest.mark.parametrize(
    ("result", "source", "improved"),
    [
        ({"passes": True}, {"failures": {"sharpe_min": {}}}, True),
        ({"passes": True, "sharpe": 1}, {"passes": True, "sharpe": 1}, False),
        ({"failures": {"a": {"value": 1}}}, {"failures": {"a": {"value": 2}}}, True),
        ({"failures": {"a": {"value": 2}}, "sharpe": 9}, {"failures": {"a": {"value": 1}}}, False),
        ({"failures": {"a": {"value": math.nan}}, "sharpe": 9}, {"failures": {"a": {}}}, True),
    ],
)
def test_an_improved_result_is_closer_to_passing_or_better(result, source, improved):
    assert genetic._is_improved_result(result, source) is improved


def test_a_structure_joins_the_source_pool_once():
    near_miss = {"graph": feature("a"), "sharpe": 1.0, "failures": {"sharpe_min": {}}}
    hopeless = {"graph": feature("b"), "sharpe": -1.0, "failures": {"sharpe_min": {}}}
    latest = [hopeless, {"graph": feature("a")}, {"graph": None}, "no result"]
    pool = genetic._improvement_source_pool(SimpleNamespace(), [hopeless, near_miss], latest, 1)
    assert same_objects(pool, [near_miss, hopeless])


# --- what becomes of them ---------------------------------------------------------------


@pytest.fixture
def planner(monkeypatch):
    """Offers ten plans for each source; the first gives the same graph for all."""

    def apply(graph, plan, *, validator):
        return feature("common") if plan == 0 else rotation(f"repair_{plan}", graph)

    monkeypatch.setattr(_engine, "_signal_generation_safe_rotations", lambda *_, **__: [])
    monkeypatch.setattr(reactions, "reaction_plans_for_failures", lambda *_, **__: range(10))
    monkeypatch.setattr(reactions, "apply_reaction_plan", apply)


def make_context(**more):
    era = SimpleNamespace(buffer_duration_minutes=60, max_node_count=9)
    return SimpleNamespace(era_config=era, **more)


def make_sources():
    failures = {"turnover_max": {"value": 1.5, "threshold": 1.0}}
    return [
        {"graph": rotation("mean", feature("b")), "failures": failures, "improvement_depth": 2},
        {"graph": feature("a"), "failures": failures},
        {"graph": feature("c"), "failures": {"correlation_exceeded": {}}},
    ]


@pytest.mark.parametrize(
    ("limits", "graph_depth", "expected"),
    [
        ({}, 0, (16, 2, 1, 0, False)),
        ({"max_plans_per_result": None}, 0, (19, 2, 1, 0, False)),
        ({"max_plans_per_result": 2**70}, 0, (19, 2, 1, 0, False)),
        ({"max_plans_per_result": -3}, 0, (16, 2, 1, 0, False)),
        ({"max_plans_per_result": "many"}, 0, (16, 2, 1, 0, False)),
        ({"remaining_candidates": 2}, 0, (2, 1, 0, 0, True)),
        ({"remaining_candidates": 2**70}, 0, (16, 2, 1, 0, False)),
        ({"max_depth": 2}, 0, (8, 2, 0, 1, False)),
        ({}, 2, (8, 2, 1, 9, False)),
    ],
)
def test_a_round_keeps_to_its_limits(planner, limits, graph_depth, expected):
    limits = {"max_depth": None, "remaining_candidates": None, **limits}
    keys = set()
    context = make_context(max_depth=graph_depth)
    batch = genetic._derive_improvement_batch(context, make_sources(), keys, **limits)
    graphs = [item["graph"] for item in batch.pop("improvements")]
    assert (len(graphs), *batch.values()) == expected
    assert keys == set(map(genetic._structural_key, graphs))
    assert list(batch) == [
        "eligible_count",
        "duplicate_count",
        "depth_limited_count",
        "candidate_limit_reached",
    ]


def test_what_the_planner_is_given(monkeypatch):
    given = []

    def derive(result, **named):
        given.append((result, named))
        return ["first", "second"]

    monkeypatch.setattr(genetic, "_jorumbel", SimpleNamespace(derive_reaction_improvements=derive))
    monkeypatch.setattr(genetic, "_safe_reaction_rotations", lambda context: "rotations")
    result = {"failures": {"sharpe_min": {}}, "improvement_depth": 2}
    context = SimpleNamespace(_graph_validator=len)
    assert genetic._derive_reaction_improvement(context, result) == "first"
    assert genetic._derive_reaction_improvements(context, {"failures": {"other": {}}}) == []
    named = {
        "vocabulary": {},
        "safe_rotation_specs": "rotations",
        "validator": len,
        "structural_key": genetic._structural_key,
        "improvement_depth": 3,
        "max_plans": None,
        "extra_data_graphs": (),
    }
    assert given == [(result, named)]


@pytest.mark.parametrize(
    ("context", "depth"),
    [({}, 1), ({"max_depth": "7"}, 7), ({"max_depth": math.inf}, 1), ({"vocabulary": []}, 1)],
)
def test_safe_rotations_come_from_the_engine(monkeypatch, context, depth):
    specs = [{"name": "mean", "data_params": ["x"]}, {"name": ""}, {"name": None}]
    monkeypatch.setattr(_engine, "_halvaric_window_limit", lambda ctx, depth: depth)
    monkeypatch.setattr(_engine, "_halvaric_node_limit", lambda ctx: "nodes")
    monkeypatch.setattr(
        _engine,
        "_signal_generation_safe_rotations",
        lambda *limits, **named: specs if limits == ([], depth, "nodes", None) else limits,
    )
    context = SimpleNamespace(**context)
    found = genetic._safe_reaction_rotations(context)
    assert found == specs[:1]
    found[0]["data_params"].clear()
    assert specs[0]["data_params"] == ["x"]
    assert genetic._safe_reaction_rotation_names(context) == {"mean"}


def test_results_of_repairs_tell_where_they_come_from():
    source = {"graph": "its graph", "candidate_index": 4}
    items = [
        {"reaction_plan": plan, "source_result": source, "improvement_depth": depth}
        for plan, depth in (("p", 3), ("q", 4))
    ]
    results = [{"passes": True}, {}, {}]
    genetic._annotate_candidate_results(
        results, start_index=2**70, improvement_depth=2, improvements=items
    )
    lineage = {"source_candidate_index": 4, "source_graph": "its graph"}
    assert results == [
        {
            "passes": True,
            "candidate_index": 2**70,
            "improvement_depth": 3,
            "reaction_plan": "p",
            **lineage,
            "rescued": True,
        },
        {"candidate_index": 2**70 + 1, "improvement_depth": 4, "reaction_plan": "q", **lineage},
        {"candidate_index": 2**70 + 2, "improvement_depth": 2},
    ]


def test_seconds_are_added_up():
    seconds = [{"elapsed_simulation_seconds": value} for value in (1.5, None, "?", "0.25")]
    assert genetic._elapsed_candidate_seconds([*seconds, {}]) == 1.75
    assert repr(genetic._elapsed_candidate_seconds([])) == "0"


def test_endless_graphs_end_in_an_error():
    graph = rotation("mean")
    graph["children"].append(graph)
    with pytest.raises(RecursionError):
        genetic._graph_feature_names(graph)
    source = {"graph": graph, "failures": {"sharpe_min": {}}}
    with pytest.raises(RecursionError):
        genetic._derive_improvement_batch(
            make_context(), [source], set(), max_depth=None, remaining_candidates=None
        )


@pytest.mark.parametrize(
    ("reason", "counts", "ends_search", "exhausts"),
    [
        ("fork_unavailable", (), True, False),
        ("duplicate", (), False, True),
        ("max_improvement_rounds", (), False, False),
        ("max_improvement_rounds", (0, 1), False, True),
        ("max_improvement_candidates", (3, 0), False, True),
        ("stopped", (3, 3), False, False),
        (None, (), False, False),
    ],
)
def test_what_the_end_of_the_rounds_means(reason, counts, ends_search, exhausts):
    assert genetic._improvement_terminal_ends_search(reason) is ends_search
    assert genetic._improvement_terminal_exhausts_near_misses(reason, *counts) is exhausts
