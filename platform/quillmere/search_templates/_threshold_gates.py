"""The gates that a signal's backtest has to pass, each with a threshold of its own."""

import json
from dataclasses import dataclass


@dataclass(frozen=True)
class _Gate:
    reason: str
    metric: str
    fails_when: str  # the metric is ">" or "<" than the threshold


# A new gate needs a metric of that name in the stats, and its reason also in
# `bind_threshold_contracts` of simulation/calderun/module.cpp, which checks the evidence. To have its
# failures repaired, name a kind of step for the reason in reactions.py, and the functions that are good
# for that, and add the reason to `_REACTION_FAILURE_REASONS` in search_templates/genetic/module.cpp;
# that of a "<" also to `_MINIMUM_FAILURE_REASONS` there, or the worst would pass for near misses.
_GATES = {
    "turnover_max": _Gate("turnover_exceeded", "turnover", ">"),
    "max_weight_max": _Gate("max_weight_exceeded", "max_weight", ">"),
    "delta_exposure_max": _Gate("delta_exposure_exceeded", "delta_exposure", ">"),
    "abs_weight_sum_mean_min": _Gate("abs_weight_sum_mean_below_min", "abs_weight_sum_mean", "<"),
    "sharpe_min": _Gate("gross_returns_sharpe_below_min", "sharpe", "<"),
}


@dataclass(frozen=True)
class GateFailure:
    actual: float
    threshold: float
    gate: str
    operator: str
    category: str = "quality"


@dataclass(frozen=True)
class GateResult:
    failures: tuple[GateFailure, ...]


def _stats_gate_threshold_set(thresholds, era_config):
    """The thresholds as given, with those that other gates read later; None without any."""
    return thresholds or None


def _stats_gate_metrics(stats):
    """What the gates measure. Only attributes count: a record of a crash holds keys of 0.0."""
    return {gate.metric: _attribute(stats, gate.metric) for gate in _GATES.values()}


def _attribute(stats, name):
    try:
        return getattr(stats, name, None)
    except Exception:
        return None


def evaluate_threshold_gates(*, metrics, threshold_set):
    """The gates that the metrics fail; one whose metric was not measured does not fail."""
    failures = []
    for name, gate in _GATES.items():
        threshold = (threshold_set or {}).get(name)
        actual = metrics.get(gate.metric)
        if threshold is None or actual is None:
            continue
        if gate.metric == "delta_exposure":
            actual = abs(actual)
        # Asked this way round, so that what is no number does not pass.
        if not (actual <= threshold if gate.fails_when == ">" else actual >= threshold):
            failures.append(GateFailure(actual, threshold, name, gate.fails_when))
    return GateResult(tuple(failures))


def threshold_gate_failure_reason(failure):
    return _GATES[failure.gate].reason


def threshold_gate_failure_metric(failure):
    return _GATES[failure.gate].metric


def _recorded_failure_detail(reason, metric, value, threshold, *, gate, operator, category):
    """The evidence of a failed gate, as it is stored."""
    return json.dumps(
        {
            "reason": reason,
            "metric": metric,
            "value": value,
            "threshold": threshold,
            "gate": gate,
            "operator": operator,
            "category": category,
        }
    )
