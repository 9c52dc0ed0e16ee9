import importlib
import math
import signal
import sys
import warnings
from collections import UserDict
from types import SimpleNamespace
from unittest.mock import patch

import numpy as np
import pytest

from quillmere.functions.rotations.comparison import relational_scalar
from quillmere.simulator_engine import lunestrom

NAN, INFINITY = math.nan, math.inf
RANK_WEIGHT = {"transform_name": "rank_weight", "transform_params": None}


def metric_by_numpy(liquidity, targets, *, top_n=None):
    """The formula as NumPy computes it, day by day."""
    liquidity = np.asarray(liquidity, dtype=np.float64)
    if top_n is not None:
        rotate = relational_scalar.comparison_relational_scalar_92fbe4(
            value=float(top_n), N_alloc=liquidity.shape[1]
        )
        context = SimpleNamespace(universe_mask=np.ones(liquidity.shape, np.uint8))
        days = []
        for context.current_day_index, day in enumerate(liquidity):
            days.append(rotate(day, context=context))
        liquidity = np.vstack(days) if days else liquidity
    values = []
    for day, target in zip(liquidity, np.asarray(targets, dtype=np.float64), strict=False):
        weights = np.abs(target)
        total = float(np.nansum(weights))
        values.append(float(np.nansum(weights * day)) / total if total > 0 else 0.0)
    return float(np.mean(values)) if values else 0.0


def metric(liquidity, targets, *, top_n=None):
    transform = RANK_WEIGHT
    if top_n is not None:
        transform = {"transform_name": "top_n_mask", "transform_params": {"n": top_n}}
    return lunestrom.compute_liquidity_metric_value(
        masked_liquidity=liquidity, target_values=targets, **transform
    )


def outcome(function, *matrices, **options):
    """The bits of the result or the error, and the warnings on the way."""
    with warnings.catch_warnings(record=True) as caught:
        warnings.simplefilter("always")
        try:
            result = function(*matrices, **options).hex()
        except (TypeError, ValueError, FloatingPointError) as error:
            result = repr(error)
    return result, [str(warning.message) for warning in caught]


def unaligned(matrix):
    records = np.empty(matrix.shape, [("flag", "i1"), ("value", "f8")])
    records["value"] = matrix
    return records["value"]


def matrices(rng):
    """Two matrices, mostly of days by instruments, with all that data brings along."""
    rows = rng.integers(0, 6)
    columns = int(rng.choice([0, 1, 5, 7, 8, 9, 50, 127, 128, 129, 300, 1111]))
    for _ in range(2):
        scale = 10.0 ** rng.choice([0, 0, 0, 155, -160])
        matrix = rng.standard_normal((rows + rng.integers(0, 2), columns)) * scale
        for value in (NAN, -0.0, INFINITY, -INFINITY):
            if rng.random() < (0.1 if math.isinf(value) else 0.5):
                matrix[rng.random(matrix.shape) < rng.choice([0.01, 0.3])] = value
        if len(matrix) and rng.random() < 0.2:
            matrix[rng.integers(len(matrix))] = rng.choice([0.0, NAN])
        yield [
            matrix,
            np.asfortranarray(matrix),
            matrix[::-1, ::-2],
            matrix[:, :1],
            matrix.ravel()[:9],
            matrix.tolist(),
            np.clip(matrix, -1e9, 1e9).astype("f4"),
            np.ma.masked_invalid(matrix),
            unaligned(matrix),
        ][rng.choice(9, p=[0.5, 0.1, 0.1, 0.05, 0.05, 0.05, 0.05, 0.05, 0.05])]


@pytest.mark.parametrize("top_n", [None, 1])
def test_the_metric_is_that_of_numpy_to_the_last_bit(top_n):
    rng = np.random.default_rng(8)
    for _ in range(2000):
        pair = list(matrices(rng))
        if top_n and np.ndim(pair[0]) != 2:
            continue  # refused with words of our own
        with np.errstate(all=rng.choice(["warn", "raise"])):
            expected = outcome(metric_by_numpy, *pair, top_n=top_n)
            assert outcome(metric, *pair, top_n=top_n) == expected


def test_the_transform_is_checked_before_the_targets_are_read():
    no_n = "top-N liquidity metric requires parameter 'n'"
    no_integer = "top-N liquidity metric parameter 'n' must be int, got "
    too_low = "top-N liquidity metric parameter 'n' must be > 0, got "
    for name, params, message in (
        ("top_n_mask", None, no_n),
        ("top_n_mask", {"n": None}, no_n),
        ("top_n_mask", {"n": "3"}, f"{no_integer}str"),
        ("top_n_mask", {"n": np.int64(3)}, f"{no_integer}int64"),
        ("top_n_mask", {"n": False}, f"{too_low}False"),
        (
            "rank_weight ",
            {},
            "Unknown liquidity metric transform 'rank_weight '. "
            "Supported metrics: ['top_n_mask', 'rank_weight']",
        ),
    ):
        with pytest.raises(ValueError) as error:
            lunestrom.compute_liquidity_metric_value(
                masked_liquidity=[[1.0]],
                target_values="no matrix",
                transform_name=name,
                transform_params=params,
            )
        assert str(error.value) == message
    lunestrom.validate_liquidity_metric_transform("rank_weight", {"n": "any"})


def test_the_rotation_must_be_there_even_for_no_rows(monkeypatch, alarm):
    name = "comparison_relational_scalar_92fbe4"
    with pytest.raises(ValueError) as error:
        metric([1.0, 2.0], [1.0], top_n=1)
    assert str(error.value) == f"{name} liquidity input must be 2-D, got shape (2,)"

    monkeypatch.delattr(relational_scalar, name)
    with pytest.raises(RuntimeError) as error:
        metric(np.empty((0, 3)), [], top_n=1)
    assert str(error.value) == (
        f"{relational_scalar.__name__}.{name} is required for top-N liquidity metrics"
    )
    monkeypatch.setitem(sys.modules, relational_scalar.__name__, None)
    with pytest.raises(RuntimeError, match=f"^{name} compiled rotation is required") as error:
        metric(np.empty((0, 3)), [], top_n=1)
    assert isinstance(error.value.__cause__, ImportError)
    monkeypatch.setattr(importlib, "import_module", lambda _: signal.raise_signal(signal.SIGALRM))
    with pytest.raises(TimeoutError):
        metric(np.empty((0, 3)), [], top_n=1)


@pytest.mark.parametrize("name", ["abs", "nansum"])
def test_replaced_functions_of_numpy_are_used(name):
    with patch.object(np, name, wraps=getattr(np, name)) as replaced:
        assert metric([[1.0, 2.0]] * 3, [[1.0, -1.0]] * 3) == 1.5
    assert replaced.call_count == {"abs": 3, "nansum": 6}[name]


def test_a_replaced_transform_is_used(monkeypatch):
    monkeypatch.setattr(
        lunestrom, "_transformed_liquidity_values", lambda values, *, name, params: values * 2
    )
    assert metric([[1.0, 2.0]], [[1.0, -1.0]]) == 3.0


BELOW, ABOVE = ("liquidity_below_min", "<"), ("liquidity_above_max", ">")


@pytest.mark.parametrize(
    ("config", "observed", "broken", "threshold", "category"),
    [
        (None, "0.5", None, None, "quality"),
        ({"min": 0.5, "max": 0.5, "category": 0}, 0.5, None, None, "quality"),
        ({"min": 1, "category": 7}, 0.5, BELOW, 1.0, "7"),
        ({"min": 0}, -1, BELOW, 0.0, "quality"),
        (SimpleNamespace(max="2", category="size"), 3, ABOVE, 2.0, "size"),
        ({"min": 5, "max": "unread"}, 3, BELOW, 5.0, "quality"),
        ({"min": 5, "max": 1}, 6, ABOVE, 1.0, "quality"),
        ({"min": 1, "max": 0}, NAN, None, None, "quality"),
        ({"min": NAN, "max": NAN}, 1, None, None, "quality"),
        (UserDict(min=5), 1, None, None, "quality"),  # read by attributes, of which it has none
    ],
)
def test_the_gate(config, observed, broken, threshold, category):
    reason, operator = broken or (None, None)
    verdict = lunestrom.evaluate_liquidity_metric_gate(config, observed)
    assert repr(verdict) == repr(
        lunestrom.LiquidityMetricGateVerdict(
            passed=broken is None,
            reason=reason,
            category=category,
            actual=float(observed),
            threshold=threshold,
            operator=operator,
        )
    )
