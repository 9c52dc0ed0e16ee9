"""The random-weighted template, drawing from the example's vocabulary."""

import copy
import hashlib
import json
import math
import os
import pickle
import random
import subprocess
import sys
from collections import Counter
from dataclasses import replace
from itertools import islice
from types import SimpleNamespace

import pytest
from local_search.context import SearchContext
from local_search.lessons import Analytics
from local_search.market import FEATURES
from local_search.rotations import ROTATIONS
from local_search.signals import names

from quillmere.search_templates import _engine, _vostrahel, halvaric

# The functions as the backtester knows them; nothing here is ever run.
REGISTRY = SimpleNamespace(has=ROTATIONS.__contains__, get_entry=ROTATIONS.__getitem__)


def make_context(analytics=None, **era):
    market = SimpleNamespace(features=FEATURES)
    context = SearchContext(SimpleNamespace(registry=REGISTRY, thresholds={}, market=market))
    context.era_config = replace(context.era_config, **era)
    context.analytics = analytics
    return context


def draw(context, count, seed=7):
    return list(islice(halvaric._halvaric_graphs(context, random.Random(seed)), count))


def digest(graphs):
    return hashlib.sha256(json.dumps(graphs).encode()).hexdigest()


def measure(node, lookback=0):
    """The levels, the nodes and the longest summed lookback of a graph; checks its features."""
    if node["type"] != "rotation":
        return int(node["type"] == "feature"), 1, lookback
    rotation = ROTATIONS[node["node"]]
    assert len(node["children"]) == len(rotation.param_schema)
    for child, parameter in zip(node["children"], rotation.param_schema.values(), strict=True):
        if parameter["type"] != "data":
            assert child == {"type": parameter["type"], "node": parameter["default"]}
            if rotation.stateful:
                lookback += child["node"]
        elif child["type"] == "feature" and rotation.family == "price":
            assert "price" in FEATURES[child["node"]]
    below = [measure(child, lookback) for child in node["children"]]
    levels, nodes, lookbacks = zip(*below, strict=True)
    return 1 + max(levels), 1 + sum(nodes), max(lookbacks)


def test_every_graph_keeps_the_limits_of_its_era():
    # 160 minutes over 4 levels leave 40 a node: functions that look back an hour drop out.
    graphs = draw(make_context(buffer_duration_minutes=160, max_node_count=25), 10_000)
    levels, nodes, lookbacks = zip(*map(measure, graphs), strict=True)
    assert set(levels) == {2, 3, 4}
    assert max(nodes) <= 25
    assert 90 <= max(lookbacks) <= 160


def test_a_name_under_two_families_takes_features_by_either():
    entry = {"name": "both", "function_type": "rotation", "param_schema": {"x": {"type": "data"}}}
    context = make_context()
    context._backtester.registry = None
    context.vocabulary["functions"] = [
        entry | {"function_family": family} for family in ("arithmetic", "volume")
    ]
    features = {name for graph in draw(context, 200) for name in names(graph, "feature")}
    assert features == set(FEATURES)


def test_the_same_seed_draws_the_same_graphs_in_another_process():
    script = "import test_halvaric as t; print(t.digest(t.draw(t.make_context(), 500)))"
    paths = [os.path.dirname(__file__), *sys.path]
    found = subprocess.run(
        [sys.executable, "-c", script],
        env={**os.environ, "PYTHONHASHSEED": "12345", "PYTHONPATH": os.pathsep.join(paths)},
        capture_output=True,
        text=True,
        timeout=60,
        check=True,
    )
    assert found.stdout.strip() == digest(draw(make_context(), 500))


def test_new_analytics_shift_the_draws_to_the_reported_weights():
    context = make_context()
    graphs = halvaric._halvaric_graphs(context, random.Random(7))

    def check_shares():
        drawn = Counter(
            name for graph in islice(graphs, 5_000) for name in names(graph, "rotation")
        )
        for name, entry in halvaric.analyze_halvaric(context)["function_weights"].items():
            assert drawn[name] / drawn.total() == pytest.approx(entry["warm_weight"], abs=0.01)
        return drawn

    before = check_shares()
    rows = [{"name": "negate", "yield_rate": 4.0}, {"name": "add", "yield_rate": -1.0}]
    context.analytics = Analytics(rows)
    after = check_shares()
    assert after["negate"] > 3 * before["negate"]
    assert before["add"] > 0 and after["add"] == 0


def test_functions_replaced_between_two_graphs_are_honoured(monkeypatch):
    context = make_context()
    graphs = halvaric._halvaric_graphs(context, random.Random(7))

    def drawn_now():
        context.analytics = Analytics([{"name": "negate", "yield_rate": 0.5}])
        return {name for graph in islice(graphs, 50) for name in names(graph, "rotation")}

    assert len(drawn_now()) > 5
    with monkeypatch.context() as patched:
        patched.setattr(_vostrahel, "_halvaric_safe_yield_rate", lambda rate: rate or -1.0)
        assert drawn_now() == {"negate"}
    monkeypatch.setattr(_engine, "_halvaric_cum_weights", lambda names, rates: [1.0] * len(names))
    assert drawn_now() == {next(iter(ROTATIONS))}


LOG_OF_NO_GRAPHS = {
    "depth is no number": ({"max_depth": "deep"}, {}, ["invalid max_depth 'deep'"]),
    "no room for a rotation": (
        {"max_depth": 1.9},
        {},
        ["max_depth 1 cannot produce a rotation root"],
    ),
    "one node": ({"max_node_count": 1}, {}, ["node budget 1 cannot produce a rotation root"]),
    "no functions": (
        {},
        {"functions": []},
        [
            "no SIGNAL-safe rotation functions available",
            "no feature-compatible rotation functions available",
        ],
    ),
    "no features": (
        {},
        {"features": []},
        [
            "no feature-compatible rotation functions available",
            "no valid features available",
        ],
    ),
}


@pytest.mark.parametrize(
    ("era", "words", "reasons"), LOG_OF_NO_GRAPHS.values(), ids=LOG_OF_NO_GRAPHS
)
def test_a_context_without_graphs_says_why(caplog, era, words, reasons):
    context = make_context(**era)
    context.vocabulary |= words
    assert draw(context, 1) == []
    assert [record.getMessage() for record in caplog.records if record.levelname == "ERROR"] == [
        f"halvaric disabled: {reason}" for reason in reasons
    ]


@pytest.mark.parametrize(
    ("settings", "expected"),
    [
        ({}, (32, 300.0)),
        ({"batch_size": "8", "process_timeout_seconds": "30"}, (8, 30.0)),
        ({"batch_size": 2.7, "process_timeout_seconds": math.inf}, (2, math.inf)),
        ({"batch_size": 0.5}, "halvaric batch_size must be a positive integer"),
        ({"batch_size": "2.5"}, "halvaric batch_size must be a positive integer"),
        ({"process_timeout_seconds": 0}, "halvaric process_timeout_seconds must be positive"),
        (
            {"process_timeout_seconds": math.nan},
            "halvaric process_timeout_seconds must be positive",
        ),
        ({"process_timeout_seconds": None}, "halvaric process_timeout_seconds must be positive"),
    ],
)
def test_template_settings(settings, expected):
    if isinstance(expected, str):
        with pytest.raises(ValueError, match=f"^{expected}$"):
            halvaric.with_config(**settings)
        return
    template = halvaric.with_config(**settings)
    for same in (template, copy.copy(template), pickle.loads(pickle.dumps(template))):
        assert (same.batch_size, same.process_timeout_seconds) == expected
        with pytest.raises(AttributeError, match="configuration is immutable"):
            same.batch_size = 1


def test_a_setting_is_kept_as_it_is_checked(monkeypatch):
    monkeypatch.setattr(halvaric, "_positive_float", lambda value, name: name)
    assert halvaric.with_config().process_timeout_seconds == "process_timeout_seconds"


def test_only_a_runtime_search_is_managed(monkeypatch):
    context = make_context()
    template = halvaric.with_config()
    context._quillmere_runtime_search = True
    assert next(template(context))["type"] == "rotation"  # the backtester runs nothing

    context._backtester.run_backtest = lambda graph: None
    monkeypatch.setattr(halvaric, "_run_managed_halvaric", lambda *arguments: arguments)
    assert halvaric.halvaric(context) == (context,)
    assert template(context) == (context, template)

    context._quillmere_runtime_search = False
    assert next(halvaric.halvaric(context))["type"] == "rotation"
