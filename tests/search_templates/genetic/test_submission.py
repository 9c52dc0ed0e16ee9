"""From candidate results to recorded and queued ones."""

import signal
from itertools import count
from types import SimpleNamespace

import pytest

from quillmere.search_templates import _engine, genetic
from quillmere.simulation import backtest_timing

NOT_EVALUATED = {"passed": None, "reason": "not_evaluated"}


def feature(name):
    return {"type": "feature", "node": name, "children": []}


def candidate(name="close", correlation=0.1, **entries):
    timing = {"frequency": "1min", "row_count": 3, "process_id": 1}
    timing |= {"elapsed_seconds": 0.5, "max_row_elapsed_seconds": 0.0}
    graph = feature(name)
    return {
        "graph": graph,
        "passes": True,
        "stats": SimpleNamespace(sharpe=2.0, correlation=correlation),
        "backtest_timing": timing | {"graph_key": backtest_timing.graph_timing_key(graph)},
        "worker_pid": 1,
    } | entries


class Context:
    """Keeps what it is told."""

    era_config = SimpleNamespace(is_correlation_threshold=0.5)
    thresholds = {"is_pnl_mi_threshold": 0.6}
    market_id = 3
    _backtester = SimpleNamespace()
    _signal_pool_name = "pool"

    def __init__(self):
        self.records = []
        self.queue = []
        self.ids = count(1)
        self.answer = None

    def _safe_record(self, graph, passed, **evidence):
        self.records.append((graph["node"], passed, evidence))
        return next(self.ids)

    def _activate_existing_attempt(self, attempt_id, evidence):
        self.records.append(attempt_id)

    def _enqueue_deferred_submission_payload(self, payload):
        self.queue.append(payload)
        return self.answer


# The correlation with the pool → what it leaves on the result and its payload. Mutual information
# counts as 1 - its square.
PASSED, PENDING = {"passed": True, "reason": None}, "pool_metrics_refresh_required"
POOL = {
    "passed": (0.1, 0.5, None, (PASSED, PASSED)),
    "too close": (-0.6, 0.5, "correlation_exceeded", (PASSED, False)),
    "tells nothing new": (0.7, 0.8, "pnl_mi_below_threshold", (False, PASSED)),
    "both": (0.9, 0.5, "pnl_mi_below_threshold", (False, NOT_EVALUATED)),
    "not yet computable": (None, 0.5, PENDING, (NOT_EVALUATED, NOT_EVALUATED)),
}


@pytest.mark.parametrize(("correlation", "limit", "reason", "verdicts"), POOL.values(), ids=POOL)
def test_the_gates_of_the_pool(correlation, limit, reason, verdicts):
    context = Context()
    context.era_config = SimpleNamespace(is_correlation_threshold=limit)
    result = candidate(correlation=correlation)
    payload = genetic._ensure_candidate_submission_payload(
        context, result, refresh_pool_metrics=True
    )
    tracking = result["tracking_metric_kwargs"]
    for name, expected in zip(("mi_verdict", "correlation_verdict"), verdicts, strict=True):
        if expected is False:
            assert tracking[name]["reason"] == reason and not tracking[name]["passed"]
        else:
            assert tracking[name] == expected

    if reason == PENDING:
        assert payload["_submission_pending_reason"] == result["_submission_pending_reason"]
        assert "no correlation" in tracking["pool_metrics_pending_detail"]
        assert result["passes"] and "is_pnl_mi" not in payload
        # Once it can be computed, the same result passes.
        result["stats"] = SimpleNamespace(sharpe=2.0, correlation=0.1)
        genetic._refresh_candidate_submission_pool_metrics(context, result, payload)
        assert "_submission_pending_reason" not in payload | result | tracking
        assert "pool_metrics_pending" not in tracking
        return
    stored = result["submission_payload"]
    assert stored["is_pnl_mi"] == tracking["is_pnl_mi"] == 1 - correlation**2
    assert stored["is_stats"]["correlation"] == tracking["is_correlation"] == abs(correlation)
    if reason is None:
        assert payload is stored
        return
    assert payload is None and not result["passes"]
    assert result["_submission_blocked_reason"] == reason
    assert genetic._candidate_rejection_reason(result) == reason
    tracked = "pnl_mi" if reason == "pnl_mi_below_threshold" else reason
    assert tracking["failure_reason"] == tracked
    assert tracking["failure_detail"] == result["failures"][reason]["detail"]


def test_a_backtest_without_the_series_that_the_pool_needs_runs_again(monkeypatch):
    monkeypatch.setattr(_engine, "_selected_pool_has_synced_found_signal_ids", lambda *_: True)
    calls = []

    def run_backtest(graph, **options):
        calls.append(options)
        return SimpleNamespace(correlation=0.2)

    context = Context()
    context._backtester = SimpleNamespace(run_backtest=run_backtest)
    result = candidate()
    genetic._ensure_candidate_submission_payload(context, result, refresh_pool_metrics=True)
    assert calls == [{"return_series": True}]
    assert result["tracking_metric_kwargs"]["is_correlation"] == 0.2

    result["stats"].pnl_series = [0.1]
    genetic._ensure_candidate_submission_payload(context, result, refresh_pool_metrics=True)
    assert len(calls) == 1


def test_a_payload_is_built_once_and_then_patched():
    context = Context()
    context._submission_owner = "me"
    result = candidate(candidate_index=0, source_attempt_id="a")
    payload = genetic._ensure_candidate_submission_payload(context, result)
    assert payload == {
        "eval_id": "genetic-candidate-0",
        "submission_type": "signal",
        "graph": result["graph"],
        "named_universe": "",
        "signal_pool_name": "pool",
        "is_stats": {
            "sharpe": 2.0,
            "returns": 0.0,
            "turnover": 0.0,
            "drawdown": 0.0,
            "quality_score": 2.0,
            "correlation": 0.1,
        },
        "metaparameters": {},
        "search_state": {},
        "expression_elapsed_seconds": None,
        "backtest_timing": result["backtest_timing"],
        "market_id": 3,
        "_submission_owner": "me",
        "_source_attempt_id": "a",
    }
    result["source_attempt_id"] = "b"
    context._submission_owner = "you"
    context._era_config = {"id": 12}
    assert genetic._ensure_candidate_submission_payload(context, result) is payload
    assert payload["_source_attempt_id"] == "b" and payload["_submission_owner"] == "me"
    assert (payload["market_id"], payload["era_number"]) == (3, 12)

    manifest = {"market_id": 8, "era_number": 9}
    context = SimpleNamespace(_sync_mgr=SimpleNamespace(get_manifest=lambda: manifest))
    payload = genetic._ensure_candidate_submission_payload(context, candidate())
    assert (payload["market_id"], payload["era_number"]) == (8, 9)
    assert payload["eval_id"].startswith("genetic-graph-") and len(payload["eval_id"]) == 30


@pytest.mark.parametrize(
    ("answer", "sharpe"),
    [(({"sharpe": 7.0}, None), 7.0), ((None, "no stats"), 2.0), ({"sharpe": 7.0}, 2.0)],
)
def test_the_engine_may_prepare_the_statistics(monkeypatch, answer, sharpe):
    """What is no pair that begins with a payload is not used."""
    name = "_submitted_stats_payload_from_backtest"
    monkeypatch.setattr(_engine, name, lambda stats, era: answer)
    assert genetic._candidate_stats_payload(Context(), candidate())["sharpe"] == sharpe


@pytest.mark.parametrize(
    ("value", "number"),
    [(True, None), (0, None), (2.5, None), (float("nan"), None), ("abc", None), ("4", 4), (4.0, 4)],
)
def test_numbers_of_markets_and_eras(value, number):
    assert genetic._positive_int_or_none(value) == number


def test_a_result_is_recorded_once_and_queued_once():
    context = Context()
    passing = candidate(source_attempt_id="attempt")
    failing = candidate("open", passes=False, failures={"sharpe_min": {}, "turnover_max": {}})
    blocked = candidate("low", correlation=0.9)
    results = [passing, failing, blocked]
    with pytest.raises(RuntimeError, match="cannot enqueue before parent evaluation persistence"):
        genetic._submit_submittable_candidates(context, results)
    for _ in range(2):
        genetic._record_candidate_results_in_parent(context, results)
        genetic._submit_submittable_candidates(context, results)
    assert context.records[0] == "attempt"
    assert [
        (name, passed, evidence["rejection_reason"])
        for name, passed, evidence in context.records[1:]
    ] == [
        ("close", True, None),
        ("open", False, "sharpe_min"),
        ("low", False, "pnl_mi_below_threshold"),
    ]
    assert [payload["eval_id"] for payload in context.queue] == [1]


def test_what_was_not_written_or_not_queued_is_tried_again():
    context = Context()
    result = candidate()
    context._safe_record = lambda *arguments, **evidence: None
    with pytest.raises(
        RuntimeError, match="^genetic candidate parent evaluation persistence failed"
    ):
        genetic._record_candidate_results_in_parent(context, [result])
    context._last_evaluation_record = {"recording_succeeded": True}
    assert genetic._record_candidate_result_in_parent(context, result)

    context.answer = False
    assert genetic._submit_candidate(context, result) is False
    context.answer = "queued"
    assert genetic._submit_candidate(context, result) == "queued"
    assert genetic._submit_candidate(context, result) is None
    assert len(context.queue) == 2


def test_an_alarm_waits_until_all_that_passed_is_queued(alarm):
    context = Context()
    results = [candidate(), candidate("open")]
    genetic._record_candidate_results_in_parent(context, results)
    enqueue = context._enqueue_deferred_submission_payload

    def ring_and_enqueue(payload):
        signal.raise_signal(signal.SIGALRM)
        return enqueue(payload)

    context._enqueue_deferred_submission_payload = ring_and_enqueue
    with pytest.raises(TimeoutError):
        genetic._submit_submittable_candidates(context, results)
    assert len(context.queue) == 2
    assert genetic._submit_candidate(context, results[0]) is None


@pytest.mark.parametrize("step", ["_safe_record", "_enqueue_deferred_submission_payload"])
def test_who_presses_again_gets_out_of_a_step_that_hangs(step, hang):
    context = Context()
    setattr(context, step, hang)
    result = candidate()
    with pytest.raises(TimeoutError):
        genetic._record_candidate_result_in_parent(context, result)
        genetic._submit_candidate(context, result)


def test_a_worker_sends_its_timing_and_this_process_remembers_its_own():
    context = Context()
    result = candidate()
    timing = result.pop("backtest_timing")
    with pytest.raises(RuntimeError, match="is missing serialized backtest timing"):
        genetic._record_candidate_result_in_parent(context, result)
    result |= {"passes": False, "attempt_evidence": {"backtest_completed": True}}
    assert genetic._record_candidate_result_in_parent(context, result)
    assert context.records[-1][2]["backtest_timing"] is None

    names = ("frequency", "row_count", "elapsed_seconds", "max_row_elapsed_seconds")
    own = candidate(backtest_timing=None, submission_payload={"backtest_timing": None})
    del own["worker_pid"]
    backtest_timing.record_backtest_timing(
        graph=own["graph"], **{name: timing[name] for name in names}
    )
    assert genetic._record_candidate_result_in_parent(context, own)
    assert context.records[-1][2]["backtest_timing"]["row_count"] == 3


def test_the_best_are_submitted_first(monkeypatch):
    monkeypatch.setattr(genetic, "score_candidate", lambda record, **_: record["score"])
    best = {"score": 2, "passes": True, "candidate_index": 9, "graph": feature("z")}
    tied = [
        {"score": 1, "passes": True, "graph": feature("b")},
        {"score": 1, "passes": True, "graph": feature("a")},
        {"score": 1, "passes": True, "graph": feature("b"), "second": True},
        {"score": 1, "passes": True, "candidate_index": "1", "graph": feature("a")},
    ]
    failed = {"score": 3, "passes": False}
    ranked = genetic.rank_submittable_candidates([*tied, failed, best])
    expected = [best, tied[1], tied[0], tied[2], tied[3]]
    assert list(map(id, ranked)) == list(map(id, expected))
