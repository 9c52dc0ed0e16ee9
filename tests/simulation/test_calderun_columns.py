import math
from collections import UserDict, UserList, namedtuple
from types import SimpleNamespace

import numpy as np
import pytest

from quillmere.simulation import calderun

NAN, INFINITY = math.nan, math.inf
COUNTS = dict.fromkeys(("row_count", *calderun._COUNT_FIELDS), 0)


def refused(message, function, *args, **kwargs):
    with pytest.raises(calderun.AttemptContractError) as error:
        function(*args, **kwargs)
    assert str(error.value) == message


def test_column_names_are_trimmed_and_distinct():
    normalize = calderun.normalize_expected_columns
    assert normalize((" a", "b\n")) == ["a", "b"]
    refused("expected_columns must be a sequence of column names", normalize, "ab")
    refused("duplicate expected column: a", normalize, ["a", " a "])
    for name in ("", " ", 1, None):
        refused("expected column names must be non-empty strings", normalize, ["a", name])


def test_a_series_is_counted_by_kind():
    record = calderun._inventory_record(UserList([1, 2.5, None, NAN, INFINITY, True, "3"]))
    assert record == {
        "row_count": 7,
        "finite_count": 2,
        "nonfinite_count": 2,
        "null_count": 1,
        "malformed_count": 2,
        "truncated_count": 0,
        "stale_count": 0,
        "min": 1.0,
        "max": 2.5,
        "mean": 1.75,
    }


@pytest.mark.parametrize(
    ("series", "low", "high", "mean"),
    [
        ([-0.0, 0.0, -0.0], -0.0, -0.0, 0.0),
        ([1e100, 1.0, -1e100], -1e100, 1e100, 1 / 3),  # a plain sum loses the 1
        ([1.7e308, 1.7e308], 1.7e308, 1.7e308, INFINITY),
        ([], None, None, None),
    ],
)
def test_extremes_and_mean_are_the_hosts(series, low, high, mean):
    record = calderun._inventory_record(series)
    assert repr([record["min"], record["max"], record["mean"]]) == repr([low, high, mean])


def test_measured_and_missing_columns():
    measured = COUNTS | {"min": None, "mean": NAN, "other": 1}
    columns = calderun.build_column_inventory(["a", "b", "c"], {"a": measured, "b": 5})["columns"]
    assert columns["a"] == COUNTS | {"min": None, "mean": "NaN"}
    unknown = dict.fromkeys(COUNTS)
    assert columns["b"] == unknown | {
        "malformed_count": 1,
        "blocker": {"type": "column_inventory_unavailable"},
    }
    assert columns["c"] == unknown | {"blocker": {"type": "missing_column_stats", "column": "c"}}

    incomplete = {key: 0 for key in COUNTS if key != "stale_count"}
    for stats, message in (
        ([], "per_column_stats must be a mapping"),
        ({"a": {"row_count": True}}, "per-column row_count must be a non-negative integer"),
        ({"a": incomplete}, "measured per-column record requires explicit stale_count"),
        (
            {"a": COUNTS | {"null_count": -1}},
            "per-column null_count must be a non-negative integer",
        ),
    ):
        refused(message, calderun.build_column_inventory, ["a"], stats)


def matrices():
    rng = np.random.default_rng(3)
    numbers = rng.standard_normal((101, 7)) * 10.0 ** rng.integers(-9, 9, (101, 7))
    holes = numbers.copy()
    holes[rng.random(holes.shape) < 0.3] = NAN
    holes[rng.random(holes.shape) < 0.1] = -INFINITY
    holes[:, 2], holes[:, 3] = NAN, -0.0
    yield from (holes, np.asfortranarray(holes), holes[::-2, ::3], holes.astype("f4"))
    yield from (holes.astype(">f8"), holes.astype("g"), np.ma.masked_invalid(holes))
    yield from (rng.integers(0, 99, (9, 2), kind) for kind in ("i1", "u2", "i8"))
    yield from (numbers > 0, numbers.astype(object), np.array([[2**63 + 1025, 1]], "u8"))
    yield from (np.empty((0, 9)), np.empty((3, 0)))


@pytest.mark.parametrize(
    "matrix", list(matrices()), ids=lambda matrix: f"{matrix.dtype}{matrix.shape}"
)
def test_an_array_has_the_inventory_of_its_lists(matrix):
    labels = list("abcdefgh")
    counts = {"truncated_counts": {"a": 3}, "stale_counts": {"b": 4, "z": -1}}
    array = calderun.build_matrix_column_inventory(matrix, labels, **counts)
    lists = calderun.build_matrix_column_inventory(matrix.tolist(), labels, **counts)
    assert repr(array) == repr(lists)


def test_a_matrix_may_be_ragged():
    build = calderun.build_matrix_column_inventory
    inventory = build([(1, 2), [3]], ["a", "b"], expected_columns=["b", "c"])
    assert list(inventory["columns"]) == ["b", "c"]
    b = inventory["columns"]["b"]
    assert (b["row_count"], b["finite_count"], b["malformed_count"]) == (2, 1, 1)
    unlabelled = "matrix contains columns without declared column labels"
    refused(unlabelled, build, [[1, 2]], ["a"])
    refused(unlabelled, build, np.ones((1, 2)), ["a"])
    refused("matrix must be a two-dimensional sequence", build, "ab", ["a"])
    refused("matrix rows must be sequences", build, np.ones(2), ["a"])
    refused(
        "stale_count must be a non-negative integer", build, [], ["a"], stale_counts={"a": True}
    )


def test_the_simulators_layout_is_resolved():
    resolve = calderun.resolve_attempt_column_labels
    factors = {"name": "factors", "registered_name": "factor_decomposition"}
    model = SimpleNamespace(column_labels=["x", "y"])
    config = UserDict(pnl_engines=[{"name": "pnl", "column_labels": ["gross", "net"]}, factors])
    layout = ["pnl.gross", "pnl.net", "factors.x", "factors.y"]
    assert resolve(config, ["factors.y", " pnl.net"], factor_model=model) == layout
    fee = namedtuple("Engine", "name")("fee")
    as_object = SimpleNamespace(pnl_engines=config["pnl_engines"], cost_engines=[fee])
    assert resolve(as_object, [], factor_model=model) == [*layout, "fee"]
    assert resolve(
        {"cost_engines": [factors | {"breakdown": True, "breakdown_labels": ["b"]}]}, []
    ) == ["factors.b"]

    refused("era config does not declare PnL or cost engine layout authority", resolve, {}, [])
    refused("factor_model is required to resolve factor_decomposition columns", resolve, config, [])
    refused(
        "declared attempt columns are absent from the simulator PnL layout: z, a",
        resolve,
        {"pnl_engines": []},
        ["z", "a"],
    )


def test_the_builder_is_looked_up_where_the_package_has_it(monkeypatch):
    import quillmere.simulator_engine.backtest

    monkeypatch.setattr(quillmere.simulator_engine, "backtest", SimpleNamespace())
    refused(
        "simulator canonical PnL column builder is unavailable",
        calderun.resolve_attempt_column_labels,
        {"pnl_engines": []},
        [],
    )


def test_one_factor_model_is_active():
    resolve = calderun.resolve_attempt_factor_model
    one, equal = [1], [1]
    raw = SimpleNamespace(factor_model=one)
    assert resolve(SimpleNamespace(factor_model=one, raw_backtester=raw)) is one
    assert resolve(None) is resolve(SimpleNamespace(expression_evaluator=None)) is None
    refused(
        "backtester exposes multiple active factor models for attempt accounting",
        resolve,
        SimpleNamespace(
            expression_evaluator=SimpleNamespace(factor_model=equal), raw_backtester=raw
        ),
    )
