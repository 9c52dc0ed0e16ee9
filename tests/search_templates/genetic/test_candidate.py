"""From one evaluation to a candidate result."""

from types import SimpleNamespace

import pytest

from quillmere.search_templates import _engine, genetic
from quillmere.simulation import backtest_timing
from quillmere.simulation.evaluation_verdicts import not_evaluated_verdict

GRAPH = {"type": "feature", "node": "close", "children": []}
STATS = SimpleNamespace(sharpe=1.5, correlation=0.25)


def record_timing(graph=GRAPH):
    backtest_timing.record_backtest_timing(
        graph=graph,
        frequency="1min",
        row_count=3,
        elapsed_seconds=0.5,
        max_row_elapsed_seconds=0.0,
    )


def context_for(outcome, **members):
    def evaluate(graph):
        if isinstance(outcome, Exception):
            raise outcome
        return outcome

    return SimpleNamespace(
        _evaluate_for_template=evaluate, _current_attempt_evidence=lambda: "evidence", **members
    )


def derive(answer):
    return {"_derive_rejection_reason_detail": lambda stats, include_correlation: answer}


def derive_without_keyword(stats):
    return "sharpe_min", "low"


NOT_EVALUATED = {
    name: not_evaluated_verdict() for name in ("stats_verdict", "correlation_verdict", "mi_verdict")
}
VAGUE = {"rejection_reason": "evaluate_exception", "stats": STATS}

# What the evaluation gives, what the context knows → reason, detail, metrics to record.
FAILURES = {
    "own reason": (
        {"rejection_reason": "turnover_exceeded", "stats": STATS},
        derive(("sharpe_min", None)),
        ("turnover_exceeded", None, {"failure_reason": "turnover_exceeded"}),
    ),
    "tracked reason": (
        {"stats": STATS, "tracking_metric_kwargs": {"failure_reason": 7, "failure_detail": "d"}},
        {},
        ("7", "d", {"failure_reason": 7, "failure_detail": "d"}),
    ),
    "read from the stats": (
        VAGUE,
        derive(("sharpe_min", "low")),
        ("sharpe_min", "low", {"failure_reason": "sharpe_min", "failure_detail": "low"}),
    ),
    "read without the keyword": (
        VAGUE,
        {"_derive_rejection_reason_detail": derive_without_keyword},
        ("sharpe_min", "low", {"failure_reason": "sharpe_min", "failure_detail": "low"}),
    ),
    "nothing read": (
        VAGUE,
        derive((None, "low")),
        ("evaluate_exception", None, {"failure_reason": "evaluate_exception"}),
    ),
    "no pair read": (
        VAGUE,
        derive("abc"),
        ("evaluate_exception", None, {"failure_reason": "evaluate_exception"}),
    ),
    "no reason": ({"stats": STATS}, {}, (None, None, {})),
}


@pytest.mark.parametrize(("record", "members", "expected"), FAILURES.values(), ids=FAILURES)
def test_why_a_candidate_failed(record, members, expected):
    given = dict(record.get("tracking_metric_kwargs", {}))
    result = genetic._simulate_candidate(context_for({"record": record}, **members), GRAPH)
    reason, detail, tracking = expected
    item = {"reason": reason} if detail is None else {"reason": reason, "detail": detail}
    assert result["failures"] == ({reason: item} if reason else {})
    assert result["tracking_metric_kwargs"] == tracking
    assert record.get("tracking_metric_kwargs", {}) == given
    assert not result["passes"] and "backtest_timing" not in result


def test_a_passing_candidate_carries_its_payload_and_its_timing():
    payloads = [{"eval_id": "first"}, {"eval_id": "second"}]
    outcome = {"record": {"passed": True, "stats": STATS}, "submission_payloads": payloads}
    record_timing()
    result = genetic._simulate_candidate(context_for(outcome), GRAPH)
    assert list(result) == [
        "graph",
        "stats",
        "passes",
        "failures",
        "eval_id",
        "submission_payload",
        "attempt_evidence",
        "per_column_stats",
        "tracking_metric_kwargs",
        "sharpe",
        "quality_score",
        "correlation",
        "backtest_timing",
    ]
    assert (result["passes"], result["eval_id"], result["quality_score"]) == (True, "first", 1.5)
    assert result["submission_payload"] == payloads[0]
    assert result["submission_payload"] is not payloads[0]
    assert result["backtest_timing"]["row_count"] == 3


def test_a_candidate_whose_correlation_is_no_number_is_no_result():
    outcome = {"record": {"stats": SimpleNamespace(correlation=float("nan"))}}
    with pytest.raises(ValueError, match="correlation must be a finite number or None"):
        genetic._simulate_candidate(context_for(outcome), GRAPH)
    with pytest.raises(RuntimeError, match="requires the canonical SearchContext evaluator"):
        genetic._simulate_candidate(SimpleNamespace(), GRAPH)


def test_an_evaluation_that_raises_is_recorded_and_becomes_a_failed_result(caplog):
    context = context_for(ValueError("no rows"))

    def safe_record(graph, passed, **evidence):
        context._last_evaluation_record = evidence | {"passed": passed}

    context._safe_record = safe_record
    result = genetic._simulate_candidate(context, GRAPH)
    failure = {"reason": "evaluate_exception", "detail": "no rows"}
    tracking = {"failure_reason": failure["reason"], "failure_detail": failure["detail"]}
    assert result["failures"] == {"evaluate_exception": failure}
    assert result["tracking_metric_kwargs"] == tracking | NOT_EVALUATED
    assert result["attempt_evidence"] == "evidence"

    def broken_record(*arguments, **evidence):
        raise OSError("disk full")

    error = _engine.SdkRuntimeNotReadyError()
    context = context_for(error, _safe_record=broken_record)
    (reason,) = genetic._simulate_candidate(context, GRAPH)["failures"]
    assert reason == "sdk_runtime_not_ready"
    assert "disk full" in caplog.text


def timing(**changes):
    record_timing()
    taken = backtest_timing.consume_recorded_backtest_timing_payload(GRAPH, include_identity=True)
    return taken | {"process_id": 1} | changes


def without_process():
    return {name: value for name, value in timing().items() if name != "process_id"}


MISMATCH = "genetic candidate backtest timing disagrees with "
INVALID = "genetic candidate has invalid backtest timing: "
# The timing on the result, in its evidence and in its payload → what is agreed on, or the error.
PLACES = {
    "all agree": (timing(), timing(), timing(), 3),
    "only the payload": (None, None, timing(row_count=4), 4),
    "none": (None, None, None, "genetic candidate is missing serialized backtest timing"),
    "evidence differs": (
        timing(),
        timing(row_count=4),
        timing(),
        MISMATCH + "attempt evidence backtest timing",
    ),
    "payload differs": (
        None,
        timing(),
        timing(row_count=4),
        MISMATCH + "submission payload backtest timing",
    ),
    "one is malformed": (timing(), timing(row_count="4"), None, INVALID + "row_count"),
    "of another graph": (timing(graph_key="other"), None, None, INVALID + "the timing is that of"),
}


@pytest.mark.parametrize(("own", "evidence", "payload", "expected"), PLACES.values(), ids=PLACES)
def test_all_places_of_a_timing_have_to_agree(own, evidence, payload, expected):
    candidate = {
        "graph": GRAPH,
        "backtest_timing": own,
        "attempt_evidence": {"backtest_timing": evidence},
        "submission_payload": {"backtest_timing": payload},
    }
    if isinstance(expected, int):
        agreed = genetic._candidate_backtest_timing_payload(None, candidate)
        assert agreed["row_count"] == expected
        return
    with pytest.raises(RuntimeError, match=f"^{expected}"):
        genetic._candidate_backtest_timing_payload(None, candidate)


def test_a_timing_names_its_process_where_that_is_required():
    candidate = {"graph": GRAPH, "backtest_timing": without_process()}
    assert genetic._candidate_backtest_timing_payload(None, candidate)["row_count"] == 3
    with pytest.raises(RuntimeError, match="which process") as raised:
        genetic._candidate_backtest_timing_payload(None, candidate, require_process_identity=True)
    assert isinstance(raised.value.__cause__, ValueError)


def test_the_timing_of_the_evidence_counts_where_a_backtest_ran():
    evidence = {"backtest_timing": timing()}
    taken = genetic._process_backtest_timing(GRAPH, evidence, {"backtest_timing": timing()})
    assert taken == evidence["backtest_timing"]
    with pytest.raises(RuntimeError, match="attempt evidence backtest timing disagrees with"):
        genetic._process_backtest_timing(GRAPH, evidence, {"backtest_timing": timing(row_count=4)})
    with pytest.raises(RuntimeError, match=f"^{INVALID}no backtest of this graph was timed"):
        genetic._process_backtest_timing(GRAPH, None, None)
