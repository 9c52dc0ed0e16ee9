"""What the template reads of a candidate's failures and of the gates of its search."""

import math
from enum import StrEnum
from types import SimpleNamespace

import pytest

from quillmere.search_templates import _engine, genetic


def test_later_sources_of_thresholds_win(monkeypatch):
    monkeypatch.setattr(_engine, "_stats_gate_threshold_set", lambda *given: given)

    def broken():
        raise LookupError

    context = SimpleNamespace(thresholds={"a": 1, "b": 1}, _thresholds={"b": 2, "c": 2})
    assert genetic._context_thresholds(context) == ({"a": 1, "b": 2, "c": 2}, None)
    context.era_config, context._era_config = None, "era"
    context._search_context_thresholds = broken
    assert genetic._context_thresholds(context) == ({"a": 1, "b": 2, "c": 2}, "era")
    context._search_context_thresholds = lambda: {"c": 3}
    assert genetic._context_thresholds(context)[0] == {"a": 1, "b": 2, "c": 3}


def test_a_field_is_a_key_or_an_attribute():
    assert genetic._field_value({"era": None}, "era", 1) is None
    assert genetic._field_value({}, "items", 1) == 1
    assert genetic._field_value(SimpleNamespace(era=7), "era") == 7
    assert genetic._field_value(None, "era") is None


def failed(*reasons, **more):
    return {"failures": dict.fromkeys(reasons, {}), **more}


class Reason(StrEnum):
    TURNOVER = "turnover_max"


def missed(value, threshold):
    return {"value": value, "threshold": threshold}


@pytest.mark.parametrize(
    ("result", "expected"),
    [
        ({}, [False, False, (), (0, 0.0), (1, 0.0, 0, 0)]),
        (
            failed("turnover_max", passes=1, quality_score=None, sharpe=2.0),
            [False, False, ("turnover_max",), (0, 0.0), (1, 0.0, 0, 0)],
        ),
        (
            failed("correlation_exceeded", sharpe="1.5", improvement_depth=2.9),
            [False, True, ("correlation_exceeded",), (1, 0.0), (1, -1.5, 2, 0)],
        ),
        ({"failures": ["sharpe_min"]}, [True, True, (), (0, 0.0), (1, 0.0, 0, 0)]),
        (
            {
                "failures": {Reason.TURNOVER: missed(3, 2), 7: "no item"},
                "quality_score": 2.0,
                "improvement_depth": "3",
                "candidate_index": 10**30,
            },
            [True, True, ("turnover_max",), (2, 1.5), (1, -2.0, 3, 10**30)],
        ),
        (
            {"failures": {"turnover_max": missed(4, 2)}, "quality_score": 2, "candidate_index": ""},
            [True, True, ("turnover_max",), (1, 1.0), (0, 1.0, 0, -2.0, 0)],
        ),
        (
            {"failures": {"turnover_max": missed(5, 2)}},
            [True, True, ("turnover_max",), (1, 1.5), (1, 0.0, 0, 0)],
        ),
        (
            {"failures": {"sharpe_min": {"detail": '{"value": -3, "threshold": -2.0}'}}},
            [True, True, ("sharpe_min",), (1, 0.5), (1, 0.0, 0, 0)],
        ),
    ],
)
def test_what_a_result_says_of_its_failures(result, expected):
    signature = genetic._failure_signature(result)
    assert [
        genetic._has_reaction_failure(result),
        genetic._has_actionable_near_miss_failure(result),
        signature,
        genetic._failure_progress_key(result),
        genetic._reaction_repair_priority_key(result),
    ] == expected
    assert {type(reason) for reason in signature} <= {str}


@pytest.mark.parametrize(
    ("failure", "pair"),
    [
        ("text", (None, None)),
        ({"value": 0, "detail": {"threshold": 1}}, (0, None)),
        ({"detail": {"threshold": 1}}, (None, 1)),
        ({"detail": '{"value": Infinity}'}, (math.inf, None)),
        ({"detail": "no JSON"}, (None, None)),
        ({"detail": '"a text"'}, (None, None)),
        ({"detail": "[" * 200_000}, (None, None)),
    ],
)
def test_the_value_and_the_threshold_of_a_failure(failure, pair):
    assert genetic._failure_metric_pair(failure) == pair


STATS = SimpleNamespace(turnover=0.5, sharpe=-1.5)


@pytest.mark.parametrize(
    ("recorded", "thresholds", "added"),
    [
        ({"correlation_exceeded": 1}, {"turnover_max": 0.4}, {"turnover_exceeded": (0.5, 0.4)}),
        (None, {"sharpe_min": 1, "turnover_max": 1}, {"gross_returns_sharpe_below_min": (-1.5, 1)}),
        ({"turnover_exceeded": {}}, {"turnover_max": 0.4}, {"turnover_exceeded": (0.5, 0.4)}),
        ({"turnover_exceeded": {"value": 9}}, {"turnover_max": 0.4}, {}),
        ({}, {"turnover_max": 0.6}, {}),
        ({}, {"turnover_max": "no number"}, {}),
        ({}, {}, {}),
    ],
)
def test_a_failed_result_is_told_every_gate_that_it_broke(recorded, thresholds, added):
    context = SimpleNamespace(thresholds=thresholds)
    result = {"stats": STATS, "failures": recorded}
    expanded = genetic._with_expanded_reaction_failures(context, result)
    assert result == {"stats": STATS, "failures": recorded}
    if not added:
        assert expanded is result
        return
    known = {reason: item for reason, item in (recorded or {}).items() if reason not in added}
    failures = dict(expanded["failures"])
    found = {reason: genetic._failure_metric_pair(failures.pop(reason)) for reason in added}
    assert (found, failures) == (added, known)
    assert genetic._with_expanded_reaction_failures(None, result) is result
    assert genetic._with_expanded_reaction_failures(context, {**result, "passes": 1})["passes"] == 1


def test_failures_that_are_no_map_are_refused_by_the_merge():
    result = {"stats": STATS, "failures": ["turnover_exceeded"]}
    with pytest.raises(ValueError, match="dictionary update sequence"):
        genetic._with_expanded_reaction_failures(
            SimpleNamespace(thresholds={"turnover_max": 0}), result
        )


@pytest.mark.parametrize(
    ("sharpe", "failures", "pair", "reversible"),
    [
        (-1.5, {"sharpe_min": missed(None, 1.5)}, (-1.5, 1.5), True),
        (-1.5, {"sharpe_min": missed(None, 2)}, (-1.5, 2.0), False),
        (-1.5, {"sharpe_min": missed(None, -0.5)}, (-1.5, -0.5), False),
        (-1.5, {"sharpe_min": {}}, (-1.5, None), False),
        (
            "?",
            {"gross_returns_sharpe_below_min": missed(-3, 2), "sharpe_min": missed(-2, 1)},
            (-2, 1),
            True,
        ),
        (None, {"turnover_max": missed(-3, 1)}, (None, None), False),
    ],
)
def test_a_signal_with_the_wrong_sign(sharpe, failures, pair, reversible):
    result = {"sharpe": sharpe, "failures": failures}
    assert genetic._sharpe_reaction_metric_pair(result) == pair
    assert genetic._is_negative_sharpe_reaction_candidate(result) is reversible
