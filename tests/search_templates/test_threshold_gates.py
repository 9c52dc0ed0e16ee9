"""The threshold gates through which templates judge what a backtest measured."""

import json
import math
from types import SimpleNamespace

import pytest

from quillmere.search_templates import _engine, _threshold_gates, genetic
from quillmere.simulation import calderun

STATS = SimpleNamespace(
    turnover=0.5, max_weight=0.2, delta_exposure=-0.3, abs_weight_sum_mean=0.9, sharpe=1.0
)


@pytest.mark.parametrize(
    ("stats", "thresholds", "failures"),
    [
        (STATS, {"turnover_max": 0.5, "max_weight_max": 0.2, "sharpe_min": 1.0}, []),
        (
            STATS,
            {"turnover_max": 0.4, "max_weight_max": 0.1, "is_correlation_threshold": 0.1},
            [("turnover_exceeded", 0.5, ">", 0.4), ("max_weight_exceeded", 0.2, ">", 0.1)],
        ),
        (STATS, {"delta_exposure_max": 0.2}, [("delta_exposure_exceeded", 0.3, ">", 0.2)]),
        (
            STATS,
            {"abs_weight_sum_mean_min": 1, "sharpe_min": 2},
            [
                ("abs_weight_sum_mean_below_min", 0.9, "<", 1),
                ("gross_returns_sharpe_below_min", 1.0, "<", 2),
            ],
        ),
        ({"sharpe": 0.0}, {"sharpe_min": 2}, []),
        (None, {}, []),
    ],
)
def test_failed_gates_and_their_evidence(stats, thresholds, failures):
    metrics = _engine._stats_gate_metrics(stats)
    threshold_set = _engine._stats_gate_threshold_set(thresholds, None)
    result = _engine.evaluate_threshold_gates(metrics=metrics, threshold_set=threshold_set)
    found = []
    for failure in result.failures:
        reason = _engine.threshold_gate_failure_reason(failure)
        found.append((reason, failure.actual, failure.operator, failure.threshold))
        detail = _engine._recorded_failure_detail(
            reason,
            _engine.threshold_gate_failure_metric(failure),
            failure.actual,
            failure.threshold,
            gate=failure.gate,
            operator=failure.operator,
            category=failure.category,
        )
        assert calderun._normalized_threshold_proof(json.loads(detail), reason) is not None
    assert found == failures


def test_what_is_no_number_passes_no_gate():
    thresholds = {name: 0.0 for name in _threshold_gates._GATES}
    metrics = {gate.metric: math.nan for gate in _threshold_gates._GATES.values()}
    result = _engine.evaluate_threshold_gates(metrics=metrics, threshold_set=thresholds)
    assert [failure.gate for failure in result.failures] == [*thresholds]


@pytest.mark.parametrize("gate", _threshold_gates._GATES.values(), ids=lambda gate: gate.reason)
def test_repairs_know_on_which_side_a_gate_fails(gate):
    value, threshold = (1.0, 2.0) if gate.fails_when == "<" else (3.0, 2.0)
    failure = {"value": value, "threshold": threshold}
    assert genetic._failure_violation(gate.reason, failure) == 0.5
