"""From analytics rows to sampling weights and the report on them."""

import logging
import random
from types import SimpleNamespace

import pytest

from quillmere.api.errors import SdkRuntimeNotReadyError
from quillmere.search_templates import _vostrahel as support


def analytics(*rows):
    return SimpleNamespace(rows=rows)


def group(functions, features, rate=0.0, windows_count=None, **members):
    window = SimpleNamespace(yield_rate=rate)
    if windows_count is not None:
        window.evaluation_count = windows_count
    return SimpleNamespace(group_key=(functions, features), windows=[window], **members)


def row(name, rate, count, **more):
    return {"name": name, "yield_rate": rate, "evaluation_count": count, **more}


@pytest.mark.parametrize(
    ("rows", "functions", "features"),
    [
        # name: (yield rate, failure rate, evaluations)
        ([row("f", 0.5, 10), row("f", 0.1, 30)], {"f": (0.2, 0.8, 40)}, {}),
        ([row("f", 1.0, 0), row("f", 0.0, -5)], {"f": (0.5, 0.5, 0)}, {}),
        ([row("f", 5000, 1), row("g", -3, True)], {"f": (1000.0, 0.0, 1), "g": (-1.0, 1.0, 0)}, {}),
        (
            [row("f", "nan", "7"), row("g", None, 10**30)],
            {"f": (0.0, 1.0, 7), "g": (0.0, 1.0, 10**9)},
            {},
        ),
        (
            [row("a", 0.5, 1, type="feature"), row("a", 0.25, 2, type="Feature")],
            {"a": (0.25, 0.75, 2)},
            {"a": (0.5, 0.5, 1)},
        ),
        ([row("", 1, 1), row(5, 1, 1)], {}, {}),
        (
            [group(["f", "f", 7, ""], ("a",), 0.5, 12, evaluation_count=0)],
            {"f": (0.5, 0.5, 24)},
            {"a": (0.5, 0.5, 12)},
        ),
        ([group(["f"], None, 0.5, 3)], {"f": (0.5, 0.5, 3)}, {}),
        (
            [group([f"f{i}" for i in range(70)], [])],
            {f"f{i}": (0.0, 1.0, 0) for i in range(64)},
            {},
        ),
        (
            [
                group("f", "a"),
                SimpleNamespace(group_key=(["f"], [], []), windows=[1]),
                SimpleNamespace(group_key=(["f"], []), windows={1: 2}),
                SimpleNamespace(group_key=(["f"], []), windows=[]),
                5,
            ],
            {},
            {},
        ),
        (
            [group([f"f{i}" for i in range(n, n + 64)], []) for n in range(0, 4160, 64)],
            {f"f{i}": (0.0, 1.0, 0) for i in range(4096)},
            {},
        ),
    ],
)
def test_analytics_rows_become_statistics(rows, functions, features):
    _, function_stats, feature_stats = support._halvaric_analytics_stats(analytics(*rows))
    for stats, expected in ((function_stats, functions), (feature_stats, features)):
        found = {
            name: (item["yield_rate"], item["failure_rate"], item["evaluation_count"])
            for name, item in stats.items()
        }
        assert found == {name: pytest.approx(values) for name, values in expected.items()}
        assert list(found) == list(expected)


def test_only_the_first_ten_thousand_rows_are_fetched():
    fetched = 0

    def rows():
        nonlocal fetched
        while True:
            fetched += 1
            yield {"name": "f"}

    assert support._halvaric_analytics_stats(SimpleNamespace(rows=rows()))[0] == 10000
    assert fetched == 10000


def random_rows(rng):
    names = [f"n{index}" for index in range(300)]
    rates = [0.0, 0.25, -0.5, 3, "0.5", None, float("nan"), 1e6]
    for _ in range(2000):
        kind = rng.random()
        if kind < 0.1:
            yield row(rng.choice(names), rng.choice(rates), rng.choice([1, 5, 0, "x"]))
        else:
            sides = [rng.choices(names, k=rng.randint(0, 8)) for _ in range(2)]
            if kind < 0.2:
                sides[0].append(type("Name", (str,), {})("n7"))
            yield group(*sides, rng.choice(rates), rng.randint(0, 9))


@pytest.mark.parametrize("allowed", [None, [f"n{index}" for index in range(0, 300, 3)]])
def test_replaced_reader_is_honoured_and_changes_nothing_else(allowed, monkeypatch):
    source = analytics(*random_rows(random.Random(3)))
    expected = support._halvaric_yield_maps(source, allowed, allowed)
    assert len(expected[0]) == len(allowed or range(300))
    own = support._halvaric_add_stat
    calls = []

    def counted(*arguments):
        calls.append(1)
        return own(*arguments)

    monkeypatch.setattr(support, "_halvaric_add_stat", counted)
    found = support._halvaric_yield_maps(source, allowed, allowed)
    assert [list(side.items()) for side in found] == [list(side.items()) for side in expected]
    assert len(calls) > 2000


def test_empty_names_never_count(monkeypatch):
    monkeypatch.setattr(support, "_halvaric_valid_names", lambda names: names)
    source = analytics(group(["", "f"], [""], 0.5))
    assert support._halvaric_yield_maps(source) == ({"f": 0.5}, {})


def test_names_are_drawn_by_their_yield_rate():
    rates = {"good": 1.0, "bad": -1.0}
    assert support._halvaric_cum_weights(["new", "bad", "good"], rates) == [1.0, 1.0, 3.0]
    assert support._halvaric_cum_weights(["bad", "bad"], rates) == [1.0, 2.0]
    assert support._halvaric_feature_cum_weights_by_family({"T": ["good"], "*": []}, rates) == {
        "T": [2.0],
        "*": [],
    }
    stats = {name: {"yield_rate": rate} for name, rate in rates.items()}
    assert support._halvaric_normalized_weights(["good", "new"], stats) == {
        "good": pytest.approx({"cold_weight": 0.5, "warm_weight": 2 / 3, "warm_delta": 1 / 6}),
        "new": pytest.approx({"cold_weight": 0.5, "warm_weight": 1 / 3, "warm_delta": -1 / 6}),
    }
    assert support._halvaric_normalized_weights(["bad"], stats) == {
        "bad": {"cold_weight": 1.0, "warm_weight": 1.0, "warm_delta": 0.0}
    }


def test_current_analytics_prefer_a_refresh_that_works(caplog):
    def broken():
        raise OSError("offline")

    caplog.set_level(logging.DEBUG, logger="quillmere.search_templates")
    current = support._halvaric_current_analytics
    assert current(SimpleNamespace(analytics=1, refresh_analytics=lambda: 2)) == 2
    assert current(SimpleNamespace(analytics=1, refresh_analytics=lambda: None)) == 1
    assert current(SimpleNamespace()) is None
    assert not caplog.records
    assert current(SimpleNamespace(analytics=1, refresh_analytics=broken)) == 1
    (record,) = caplog.records
    assert (record.levelname, record.message) == ("DEBUG", "halvaric analytics refresh failed")
    assert isinstance(record.exc_info[1], OSError)


def context(functions, features, **members):
    era = SimpleNamespace(max_depth="3", buffer_duration_minutes=390, max_node_count=4)
    return SimpleNamespace(
        vocabulary={"functions": functions, "features": features}, _era_config=era, **members
    )


def rotation(name, *params):
    return {
        "name": name,
        "function_type": "rotation",
        "function_family": "F",
        "param_schema": list(params),
    }


def test_report_on_sampling_weights(caplog):
    functions = [
        rotation("f", "data"),
        rotation("g", "data"),
        rotation("wide", *["data"] * 4),
        rotation("none"),
    ]
    features = [{"name": "a", "feature_subfamily": "S"}, 5]
    rows = analytics(row("f", 1.0, 4), row("wide", 1.0, 1), row("a", 0.25, 2, type="feature"), {})
    report = support.analyze_halvaric(context(functions, features, analytics=rows))
    entry = {"failure_rate": 1.0, "evaluation_count": 0, "cold_weight": 0.5}
    f = {
        **entry,
        "yield_rate": 1.0,
        "failure_rate": 0.0,
        "evaluation_count": 4,
        "warm_weight": 2 / 3,
    }
    g = {**entry, "yield_rate": 0.0, "warm_weight": 1 / 3}
    a = {
        "yield_rate": 0.25,
        "failure_rate": 0.75,
        "evaluation_count": 2,
        "cold_weight": 1.0,
        "warm_weight": 1.0,
    }
    assert report == {
        "analytics_rows_seen": 3,
        "function_weights": {
            "f": {**f, "warm_delta": 2 / 3 - 0.5, "function_family": "F", "function_subfamily": ""},
            "g": {**g, "warm_delta": 1 / 3 - 0.5, "function_family": "F", "function_subfamily": ""},
        },
        "feature_weights": {
            "a": {**a, "warm_delta": 0.0, "feature_family": "", "feature_subfamily": "S"}
        },
        "unsafe_functions": {
            "wide": "param_schema size 4 exceeds node budget child limit 3",
            "none": "rotation metadata param_schema is empty",
        },
    }
    assert [record.args[1:] for record in caplog.records] == [
        ("analyze", "halvaric_graphs", "<feature_entry>", "feature entry must be dict metadata")
    ]


@pytest.mark.parametrize(
    ("era", "message"),
    [
        ({}, "missing required era config field: max_depth"),
        ({"max_depth": "deep"}, "invalid required era config field: max_depth"),
        ({"max_depth": 2}, "missing required era config field: buffer_duration_minutes"),
        (
            {"max_depth": 2, "buffer_duration_minutes": 9, "max_node_count": True},
            "invalid required era config field: max_node_count",
        ),
    ],
)
def test_report_needs_the_era_limits(era, message):
    ctx = context([], [])
    ctx._era_config = SimpleNamespace(**era)
    with pytest.raises(SdkRuntimeNotReadyError) as caught:
        support.analyze_halvaric(ctx)
    assert str(caught.value) == message
    assert caught.value.__cause__ is None
