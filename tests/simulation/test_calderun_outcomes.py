"""Threshold proofs, and the classification that rests on them."""

import json
from decimal import Decimal
from operator import ge, gt, le, lt
from unittest.mock import call, patch

import pytest

from quillmere.simulation import calderun

COMPARISONS = {"<": lt, "<=": le, ">": gt, ">=": ge}


def evidence(reason, metric, gate, comparator, value, threshold, **other):
    return {
        "reason": reason,
        "metric": metric,
        "gate": gate,
        "comparator": comparator,
        "value": value,
        "threshold": threshold,
    } | other


@pytest.mark.parametrize(
    ("reason", "metric", "gate", "direction", "proven_as"),
    [
        ("turnover_exceeded", " turnover", "turnover", "above", ("turnover", "turnover_max")),
        ("gross_returns_sharpe_below_min", "sharpe", "sharpe_min", "below", ("gross_returns_sharpe", "sharpe_min")),
        ("correlation", "is_correlation", "correlation", ">", ("correlation", "is_correlation_threshold")),
        ("pnl_mi", "pnl_mi", "strategy_is_pnl_mi_threshold", "<", ("pnl_mi", "is_pnl_mi_threshold")),
        ("liquidity_adv_20_below_min", "liquidity.adv.20", "liquidity.adv.20 ", "below", ("liquidity.adv.20",) * 2),
        ("weight_quality_top_exceeded", "weight_quality.top", "weight_quality.top", "above", ("weight_quality.top",) * 2),
        ("custom_stat_x_above_max", "custom_stat.x", "custom_stat.x", "above", ("custom_stat.x",) * 2),
        ("a_b_sharpe_above_max", "a.b.sharpe", "column.a.b_sharpe", "above", ("a.b.sharpe", "column.a.b_sharpe")),
        ("a_returns_below_min", "a.returns", "column.a_returns", "below", ("a.returns", "column.a_returns")),
        # names that belong to no gate of the reason
        ("weight_quality_top_above_max", "weight_quality.top", "weight_quality.top", None, None),
        ("liquidity__below_min", "liquidity.", "liquidity.", None, None),
        ("liquidity_a_below_min", "liquidity.b", "liquidity.a", None, None),
        ("_sharpe_below_min", ".sharpe", "column._sharpe", None, None),
        ("a_median_below_min", "a.median", "column.a_median", None, None),
        ("turnover_exceeded", "turnover", "max_weight", None, None),
        ("invalid_weights", "turnover", "turnover", None, None),
    ],
)  # fmt: skip
def test_a_proof_needs_the_reasons_gate_and_a_true_comparison(
    reason, metric, gate, direction, proven_as
):
    allowed = {"above": (">", ">="), "below": ("<", "<="), None: ()}.get(direction, (direction,))
    for comparator, holds in COMPARISONS.items():
        for value in (0, 1, 2):
            given = evidence(reason, metric, gate, comparator, value, 1)
            proof = calderun._normalized_threshold_proof(given, reason)
            if comparator in allowed and holds(value, 1):
                expected = (reason, *proven_as, comparator, float(value), 1.0)
                assert proof == calderun._NormalizedThresholdProof(*expected)
            else:
                assert proof is None


TURNOVER = evidence("turnover_exceeded", "turnover", "turnover_max", ">", 2, 1)


def without(key, mapping=TURNOVER):
    return {name: value for name, value in mapping.items() if name != key}


@pytest.mark.parametrize(
    ("given", "proves"),
    [
        (without("comparator") | {"operator": ">"}, True),
        (TURNOVER | {"operator": ">="}, False),
        (TURNOVER | {"comparator": " >"}, False),
        (without("comparator"), False),
        (TURNOVER | {"metric": " "}, False),
        (TURNOVER | {"value": True}, False),
        (TURNOVER | {"value": "2"}, False),
        (TURNOVER | {"reason": "alias"}, True),
        (TURNOVER | {"reason": ["turnover_exceeded"]}, False),
        (None, False),
    ],
)
def test_what_is_wrong_with_evidence_leaves_it_unproven(given, proves):
    prove = calderun._normalized_threshold_proof
    proof = prove(given, "turnover_exceeded", reason_aliases=("alias",))
    assert (proof is not None) is proves


def failed(reason="turnover_exceeded", **other):
    return {"passed": False, "reason": reason} | other


@pytest.mark.parametrize(
    ("detail", "components", "required", "count"),
    [
        (TURNOVER, {}, None, 1),
        (json.dumps(TURNOVER), {"a": failed(**without("reason"), detail=TURNOVER), "b": None}, "a", 3),
        (None, {"a": failed(detail=json.dumps(TURNOVER)), "b": {"passed": 0}}, None, 1),
        (None, {}, None, None),
        (TURNOVER, {"a": {"passed": True}}, "a", None),
        (TURNOVER | {"reason": "alias"}, {}, None, None),
        (TURNOVER, {"a": failed()}, None, None),
        (TURNOVER, {"a": failed("other", detail=TURNOVER)}, None, None),
        (TURNOVER, {"a": failed(metric=None, detail=TURNOVER)}, None, None),
        (TURNOVER, {"a": failed(detail=TURNOVER | {"value": 3})}, None, None),
        (None, {"a": failed(detail="{")}, None, None),
    ],
)  # fmt: skip
def test_all_evidence_must_prove_the_same_rejection(detail, components, required, count):
    proofs = calderun._coherent_selected_threshold_proofs(
        detail=calderun._evidence_mapping(detail)[0],
        components=components,
        reason="turnover_exceeded",
        reason_aliases=("alias",),
        required_component_name=required,
    )
    assert proofs is None if count is None else len(proofs) == count


def test_the_rejection_projection_turns_the_comparison_round():
    project = calderun._attempt_rejection_projection
    gate = {"comparator": "<", "value": 1, "operator": "<"}
    assert list(project(gate).items()) == [("comparator", ">="), ("value", 1), ("operator", ">=")]
    for refused in ({}, {"operator": "<"}, gate | {"comparator": ">"}, dict.fromkeys(gate, "==")):
        assert project(refused) is None


def classify(passed, **given):
    outcome = calderun.classify_persisted_evaluation_outcome(passed_thresholds=passed, **given)
    assert outcome.classification_version == "quillmere-evaluation-outcome/v2"
    buckets = {
        "accepted": "accepted",
        "threshold_rejected": "rejected",
        "backtest_failed": "failed",
    }
    assert outcome.outcome_bucket == buckets[outcome.terminal_disposition]
    assert not outcome.timed_out or outcome.terminal_disposition == "backtest_failed"
    if outcome.terminal_disposition == "backtest_failed":
        assert outcome.classification_source == "canonical_fail_closed"
        return f"{outcome.failure_category}{' timeout' * outcome.timed_out}"
    return outcome.classification_source


def both(reason, **other):
    return {"rejection_reason": reason, "failure_reason": reason} | other


CORRELATION = evidence("correlation", "correlation", "correlation", ">", 0.9, 0.5)
MARKED = {"a": "tampered"}
INVALID = failed("invalid_weights")


# In the order of the rules; each row would also meet a later rule, with another answer.
@pytest.mark.parametrize(
    ("given", "answer"),
    [
        ({"failure_reason": " worker_timeout ", "failure_detail": MARKED}, "runtime timeout"),
        (both(5, mi_verdict='{"x": "Tampered"}'), "integrity"),
        ({"rejection_reason": " ", "failure_reason": "backtester_unavailable"}, "evidence"),
        (both(["a"]), "evidence"),
        (both("stats_mismatch", stats_verdict="[1]"), "evidence"),
        ({"failure_reason": "backtester_unavailable"}, "runtime"),
        ({"rejection_reason": "tampering"}, "unknown"),
        ({}, "unknown"),
        (both("pnl_mi"), "integrity"),
        ({"rejection_reason": "a_failed", "failure_reason": "b_failed"}, "integrity"),
        (both("invalid_Tamper"), "integrity"),
        (both("backtest_failed:x_failed"), "runtime"),
        (both("missing_is_pnl_mi"), "runtime"),
        (both("invalid_run_failed"), "configuration"),
        (both("turnover_max_invalid", failure_detail="{"), "configuration"),
        (both("simulation_failed"), "evidence"),
        (both("invalid_weights", stats_verdict=INVALID, failure_detail="{"), "evidence"),
        (both("invalid_weights", stats_verdict=INVALID, mi_verdict={"detail": {"reason": 1}}), "evidence"),
        (both("invalid_weights", stats_verdict=INVALID), "canonical_typed_rejection_evidence"),
        (both("invalid_weights", stats_verdict=INVALID, failure_detail={}), "integrity"),
        (both("invalid_weights"), "evidence"),
        (
            both("correlation_difference_detected", correlation_verdict=failed("correlation", detail=CORRELATION)),
            "canonical_typed_rejection_evidence",
        ),
        (both("correlation_difference_detected"), "evidence"),
        (
            both("correlation", correlation_verdict=failed("correlation", detail=CORRELATION)),
            "canonical_component_threshold_evidence",
        ),
        (both("correlation", failure_detail=CORRELATION), "evidence"),
        (both("turnover_exceeded", failure_detail=TURNOVER), "canonical_structured_threshold_evidence"),
        (both("turnover_exceeded"), "evidence"),
    ],
)  # fmt: skip
def test_a_non_pass_is_a_failure_unless_a_rejection_is_proven(given, answer):
    assert classify(False, **given) == answer


@pytest.mark.parametrize(
    ("given", "answer"),
    [
        ({}, "canonical_pass_state"),
        (
            {"stats_verdict": {"passed": True}, "mi_verdict": b'{"reason": "skipped"}'},
            "canonical_pass_state",
        ),
        ({"stats_verdict": {"passed": True, "reason": "x"}}, "integrity"),
        ({"stats_verdict": {"passed": 1}}, "integrity"),
        ({"stats_verdict": {"passed": True, "detail": {"reason": "x"}}}, "integrity"),
        ({"failure_detail": {}}, "integrity"),
        ({"rejection_reason": "worker_timeout"}, "integrity timeout"),
    ],
)
def test_a_pass_is_accepted_only_without_any_sign_of_failure(given, answer):
    assert classify(True, **given) == answer


def test_the_pass_flag_is_a_boolean():
    for flag in (1, 0, None):
        with pytest.raises(calderun.AttemptContractError, match="^passed_thresholds must be bool$"):
            classify(flag)


def test_hopelessly_nested_evidence_does_not_stop_its_row():
    given = both("turnover_exceeded", failure_detail="[" * 100_000)
    assert classify(False, **given) == "evidence"


ANSWER = object()
TENTH = Decimal("0.1")  # equals no float
OWN_AND_NESTED = failed(metric="m", detail=TURNOVER)
NO_VERDICTS = dict.fromkeys(("stats_verdict", "correlation_verdict", "mi_verdict"))


@pytest.mark.parametrize(
    ("name", "answer", "run", "result", "calls"),
    [
        (
            "_normalized_threshold_proof",
            ANSWER,
            lambda: calderun._supplied_detail_threshold_proofs(TURNOVER, "r"),
            (ANSWER,),
            [call(TURNOVER, "r")],
        ),
        (
            "_normalized_threshold_proof",
            None,
            lambda: calderun._threshold_component_proofs(OWN_AND_NESTED, "turnover_exceeded"),
            None,
            [call(OWN_AND_NESTED, "turnover_exceeded", reason_aliases=())],
        ),
        (
            "_coherent_selected_threshold_proofs",
            (),
            lambda: classify(False, **both("turnover_exceeded")),
            "canonical_structured_threshold_evidence",
            [call(detail=None, components=NO_VERDICTS, reason="turnover_exceeded")],
        ),
        (
            "_finite_evidence_number",
            TENTH,
            lambda: calderun._normalized_threshold_proof(
                TURNOVER | {"comparator": ">="}, "turnover_exceeded"
            ),
            calderun._NormalizedThresholdProof(
                "turnover_exceeded", "turnover", "turnover_max", ">=", TENTH, TENTH
            ),
            [call(2), call(1)],
        ),
        (
            "_dynamic_threshold_names_and_direction",
            ANSWER,
            lambda: calderun._normalized_threshold_names_and_direction("r", "m", "g"),
            ANSWER,
            [call("r", "m", "g")],
        ),
        (
            "_validate_gate_component",
            ANSWER,
            lambda: calderun._validate_component_gate_set({"gates": {}}),
            [ANSWER] * 3,
            [call(label, None) for label in ("stats", "correlation", "pnl_mi")],
        ),
    ],
)
def test_replaced_functions(name, answer, run, result, calls):
    with patch.object(calderun, name, return_value=answer) as replaced:
        assert run() == result
    assert replaced.mock_calls == calls
