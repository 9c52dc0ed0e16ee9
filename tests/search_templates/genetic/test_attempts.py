"""The parent's record of what workers attempt, and the worker's side of it."""

import os
import signal
import types
from functools import partial
from multiprocessing import get_context
from types import SimpleNamespace
from unittest.mock import MagicMock

import pytest

from quillmere.search_templates import _engine, genetic, tarnwick

GRAPH = {"type": "feature", "node": "close", "children": []}


class Tracker:
    def __init__(self):
        self.calls = []

    def create_simulation_attempt(self, **attempt):
        self.calls.append("create")
        return "attempt"

    def mark_simulation_attempt_dispatched(self, attempt_id):
        self.calls.append("dispatched")

    def mark_simulation_attempt_backtest_started(self, attempt_id):
        self.calls.append("backtest started")

    def finalize_simulation_attempt(self, attempt_id, **evidence):
        self.evidence = evidence
        self.calls.append((evidence["terminal_disposition"], evidence["failure_reason"]))


def make_context(cancelled=False):
    return SimpleNamespace(
        _tracker=Tracker(),
        _submission_cancelled=lambda: cancelled,
        _product_run_id="run",
        _era_number=1,
        _market_id=1,
        _attempt_expected_columns=["a", "b"],
        _thresholds={"sharpe_min": 1.0},
    )


# Cancelled, backtest started, dispatched → the blocker, the disposition with its category and
# source, the verdict of the gates.
CLASSES = {
    (True, True, True): (
        "search_cancelled",
        "cancelled",
        "operator",
        "client_lifecycle",
        "blocked",
    ),
    (False, True, True): (
        "backtest_execution_failed",
        "backtest_failed",
        "execution",
        "tarnwick",
        "blocked",
    ),
    (False, False, True): (
        "worker_failed_backtest_state_unknown",
        "resource_blocked",
        "resource",
        "tarnwick",
        "blocked",
    ),
    (False, False, False): (
        "dispatch_failed",
        "resource_blocked",
        "resource",
        "tarnwick",
        "skipped",
    ),
}


@pytest.mark.parametrize(("flags", "expected"), CLASSES.items())
def test_how_a_failed_attempt_is_classified(flags, expected):
    cancelled, backtest_started, dispatched = flags
    blocker, disposition, category, source, verdict = expected
    context = make_context()
    evidence = genetic._process_attempt_evidence(
        context, 3, None, dispatched, backtest_started, cancelled
    )
    genetic._finalize_process_failure_attempt(
        context,
        "attempt",
        3,
        "",
        dispatched=dispatched,
        backtest_started=backtest_started,
        cancelled=cancelled,
    )
    final = context._tracker.evidence
    assert evidence["stats_construction_blocker"] == {"type": f"process_{blocker}", "reason": "3"}
    assert final["stats_construction_blocker"]["detail"] == final["failure_detail"] == ""
    assert final["failure_reason"] == ("search_stopped" if cancelled else "3")
    assert final["threshold_gate"]["reason"] == "3"
    assert final["threshold_gate"]["verdict"] == evidence["threshold_verdict_override"] == verdict
    for name, value in (
        ("terminal_disposition", disposition),
        ("failure_category", category),
        ("classification_source", source),
    ):
        assert final[name] == evidence[f"{name}_override"] == value
    assert final["per_column_inventory"] == evidence["per_column_inventory"]
    assert {
        column["blocker"]["type"] for column in final["per_column_inventory"]["columns"].values()
    } == {"missing_column_stats"}


def dispatch(attempt=0):
    candidate = SimpleNamespace(metadata={})
    return "pre_dispatch", {"candidate_index": 0, "attempt": attempt, "candidate": candidate}


def event(name, attempt=0, **more):
    return "lifecycle", {"event": name, "candidate_index": 0, "attempt": attempt} | more


CROSS = "_start_backtest_attempt", 0, 0
BEGUN = ["create", "dispatched", "backtest started"]
TIMEOUT = {"failure_reason": "worker_timeout", "error": "late"}
STARTED, DONE = {"backtest_started": True}, {"backtest_completed": True}
# What happens to the ledger → what the tracker sees, or the error.
LEDGER = {
    "completes": (
        [
            dispatch(),
            event("started"),
            CROSS,
            CROSS,
            event("ok"),
            ("apply_child_evidence", 0, STARTED | DONE),
            ("mark_parent_finalized", 0),
            ("finalize_all_open", "late"),
        ],
        BEGUN,
    ),
    "fails before its backtest": (
        [dispatch(), event("error", retrying=True), dispatch(1), ("finalize_all_open", "end")],
        [],
    ),
    "is retried": (
        [
            dispatch(),
            CROSS,
            event("error", retrying=True, **TIMEOUT),
            dispatch(1),
            ("_start_backtest_attempt", 0, 1),
            ("finalize_all_open", "end"),
            ("finalize_all_open", "end"),
        ],
        [*BEGUN, ("backtest_failed", "worker_timeout"), *BEGUN, ("backtest_failed", "end")],
    ),
    "is retried after a death": (
        [dispatch(), CROSS, dispatch(1)],
        [*BEGUN, ("backtest_failed", "process_attempt_retried")],
    ),
    "uses too much memory": (
        [
            dispatch(),
            CROSS,
            event("error", failure_reason="memory_budget_exceeded"),
            ("finalize_all_open", "end"),
        ],
        [*BEGUN, ("backtest_failed", "end")],
    ),
    "dispatched twice": ([dispatch(), dispatch()], "process attempt was dispatched more than once"),
    "unknown event": (
        [dispatch(), event("dispatch")],
        "unknown process attempt lifecycle event: 'dispatch'",
    ),
    "unknown failure": (
        [dispatch(), event("error", failure_reason="bored")],
        "unknown process attempt lifecycle failure reason: 'bored'",
    ),
    "two failures": (
        [dispatch(), event("error"), event("error", **TIMEOUT)],
        "process attempt received conflicting lifecycle failure reasons: "
        "'process_child_exception' then 'worker_timeout'",
    ),
    "no evidence": (
        [dispatch(), ("apply_child_evidence", 0, None)],
        "process result is missing attempt evidence",
    ),
    "completed without start": (
        [dispatch(), ("apply_child_evidence", 0, DONE)],
        "completed child backtest is missing backtest-start evidence",
    ),
    "start forgotten": (
        [dispatch(), CROSS, ("apply_child_evidence", 0, {})],
        "child result lost backtest-start evidence after crossing the boundary",
    ),
    "too late": (
        [dispatch(), event("error", retrying=True), CROSS],
        "finalized process state crossed the backtest boundary",
    ),
}


@pytest.mark.parametrize(("steps", "expected"), LEDGER.values(), ids=LEDGER)
def test_the_ledger_of_a_batch(steps, expected):
    context = make_context()
    ledger = genetic._ProcessAttemptLedger(context, [(0, GRAPH)])
    *before, last = steps
    for name, *arguments in before:
        getattr(ledger, name)(*arguments)
    name, *arguments = last
    if isinstance(expected, str):
        with pytest.raises(RuntimeError) as raised:
            getattr(ledger, name)(*arguments)
        assert str(raised.value) == expected
        return
    getattr(ledger, name)(*arguments)
    assert context._tracker.calls == expected


def test_an_error_keeps_no_other_attempt_open():
    context = make_context()
    ledger = genetic._ProcessAttemptLedger(context, [(0, GRAPH), (1, GRAPH)])
    ledger.prepare_for_processes()
    for index in (0, 1):
        ledger.pre_dispatch(dispatch()[1] | {"candidate_index": index})
    ledger._start_backtest_attempt(0, 0)
    ledger._backtest_boundary_queue.put((1, 0))

    def fail(**attempt):
        raise OSError("disk full")

    context._tracker.create_simulation_attempt = fail
    with pytest.raises(OSError, match="disk full"):
        ledger.finalize_all_open("end")
    assert context._tracker.calls == [*BEGUN, ("backtest_failed", "end")]


def test_an_attempt_whose_beginning_was_interrupted_is_closed():
    context = make_context()
    ledger = genetic._ProcessAttemptLedger(context, [(0, GRAPH)])
    ledger.pre_dispatch(dispatch()[1])

    def create_and_interrupt(**attempt):
        signal.raise_signal(signal.SIGINT)
        return "attempt"

    context._tracker.create_simulation_attempt = create_and_interrupt
    with pytest.raises(KeyboardInterrupt):
        ledger._start_backtest_attempt(0, 0)
    ledger.finalize_all_open("end")
    assert context._tracker.calls[-1] == ("backtest_failed", "end")


@pytest.mark.parametrize("step", ["create", "finalize"])
def test_who_presses_again_gets_out_of_a_tracker_that_hangs(step, hang):
    context = make_context()
    setattr(context._tracker, f"{step}_simulation_attempt", hang)
    ledger = genetic._ProcessAttemptLedger(context, [(0, GRAPH)])
    ledger.pre_dispatch(dispatch()[1])

    def begin_and_end(_):
        ledger._start_backtest_attempt(0, 0)
        ledger.finalize_all_open("end")

    with pytest.raises(TimeoutError):  # also where an ordinary error would only be a verdict
        genetic._graph_passes_validator(GRAPH, begin_and_end)


def test_an_alarm_is_no_failure_of_a_download(alarm):
    request = partial(signal.raise_signal, signal.SIGALRM)
    context = SimpleNamespace(_sync_mgr=SimpleNamespace(request_for_sync=request))
    with pytest.raises(TimeoutError):
        genetic._prefetch_found_pnl_files(context)


def test_an_interrupt_keeps_no_lock_of_the_ledger():
    ledger = genetic._ProcessAttemptLedger(make_context(), [(0, GRAPH)])
    ledger.prepare_for_processes()
    ledger.pre_dispatch(dispatch()[1])

    class InterruptedLock:
        taken = False

        def __enter__(self):
            assert not self.taken, "nobody lets go of it any more"
            self.taken = True
            signal.raise_signal(signal.SIGINT)

        def __exit__(self, *_):
            self.taken = False

    requests = ledger._backtest_boundary_queue
    requests._rlock = InterruptedLock()
    for _ in range(2):
        requests.put((0, 0))
        with pytest.raises(KeyboardInterrupt):
            ledger.poll_backtest_boundaries()


class SmallQueue:
    __slots__ = ("get", "put")


@pytest.mark.parametrize("queues", [None, {}, {0: SmallQueue()}, {0: MagicMock()}, MagicMock()])
def test_a_queue_may_be_anything_with_put_and_get(queues, monkeypatch):
    context = SimpleNamespace(SimpleQueue=SmallQueue)
    monkeypatch.setattr(tarnwick, "_fork_context", lambda: context)
    ledger = genetic._ProcessAttemptLedger(make_context(), [(0, GRAPH)])
    ledger.prepare_for_processes()
    ledger._backtest_acknowledgement_queues = queues
    for attempt in (0, 1):
        ledger.pre_dispatch(dispatch(attempt)[1])
    ledger.poll_backtest_boundaries()


def test_a_marker_stands_as_long_as_its_evaluation(monkeypatch):
    markers = []
    monkeypatch.setattr(
        _engine, "_write_evaluation_attempt_marker", lambda *_: markers.append(1) or 7
    )
    monkeypatch.setattr(_engine, "_clear_evaluation_attempt_marker", lambda *_: markers.pop())
    ledger = genetic._ProcessAttemptLedger(make_context(), [(0, GRAPH)])
    ledger.pre_dispatch(dispatch()[1])
    ledger.progress(event("started", candidate=SimpleNamespace(graph=GRAPH))[1])
    assert markers == [1]
    ledger.progress(event("ok")[1])
    ledger.finalize_all_open("end")
    assert markers == []


ACCEPTED = (0, 1, True, None, "attempt")
# The parent's answer → what the worker makes of it.
ANSWERS = {
    "accepted": (ACCEPTED, "attempt"),
    "of another attempt": (
        (0, 0, True, None, "attempt"),
        "genetic child received a mismatched parent backtest acknowledgement",
    ),
    "refused": (
        (0, 1, False, "OSError: disk full", None),
        "genetic parent failed to persist the backtest attempt: OSError: disk full",
    ),
    "nameless": (
        (0, 1, True, None, None),
        "genetic parent acknowledgement is missing the backtest attempt identity",
    ),
}


@pytest.mark.parametrize(("answer", "expected"), ANSWERS.values(), ids=ANSWERS)
def test_a_worker_asks_before_its_backtest(answer, expected):
    requests, answers = get_context("fork").SimpleQueue(), get_context("fork").SimpleQueue()
    answers.put(answer)
    state = SimpleNamespace(attempt_id=None)

    def signal(*arguments, **keywords):
        genetic._signal_child_backtest_boundary(
            requests, {0: answers}, "0", "1", state, *arguments, **keywords
        )

    signal("tracker", "evaluate_expression")
    signal("run_backtest", phase="evaluate_expression")
    signal()
    assert requests.empty()
    if answer is ACCEPTED:
        signal("tracker", "run_backtest")
        assert state.attempt_id == expected
    else:
        with pytest.raises(RuntimeError) as raised:
            signal(phase="run_backtest")
        assert str(raised.value) == expected
    assert requests.get() == (0, 1)


class Owner:
    def operation(self):
        return "of the type"


class Slotted:
    __slots__ = ()
    operation = "of the type"


class WithSlot:
    __slots__ = ("operation",)


class WithProperty:
    operation = property(lambda self: self.kept, lambda self, value: setattr(self, "kept", value))


def test_members_are_replaced_and_put_back():
    def replace(owner, name="operation"):
        return genetic._replace_child_parent_operation(owner, name, "replaced")

    for owner, own in ((Owner(), None), (Owner(), "own"), (types.ModuleType("owner"), "own")):
        if own:
            owner.operation = own
        before = dict(vars(owner))
        state = replace(owner)
        assert owner.operation == "replaced"
        genetic._restore_child_parent_operation(owner, state)
        assert vars(owner) == before
    assert Owner().operation() == "of the type"
    for owner in (WithSlot(), WithProperty()):
        owner.operation = "own"
        genetic._restore_child_parent_operation(owner, replace(owner))
        assert owner.operation == "own"

    assert replace(Owner(), "missing") is None
    genetic._restore_child_parent_operation(Owner(), None)
    with pytest.raises(
        RuntimeError, match="^cannot disable parent-only operation operation in child process$"
    ):
        replace(Slotted())


def test_a_worker_keeps_its_hands_off_what_belongs_to_the_parent(monkeypatch):
    manager = SimpleNamespace(
        request_for_sync=lambda: ["a"], get_manifest=lambda: {"era_number": 2}
    )
    seen = {}

    class Context:
        _sync_mgr = manager
        _template_evaluation_state = SimpleNamespace()

        def _evaluate_for_template(self, graph):
            seen["paths"] = self._sync_mgr.request_for_sync()
            seen["manifest"] = self._sync_mgr.get_manifest()
            self._safe_record(graph, 1, "reason", stats="stats", backtest_timing={})
            seen["record"] = self._last_evaluation_record
            with pytest.raises(RuntimeError, match="^child process cannot call parent-only"):
                self._enqueue_deferred_submission_payload({})
            raise LookupError

        def _safe_record(self, *arguments, **evidence):
            raise AssertionError("only the parent records")

        def _enqueue_deferred_submission_payload(self, payload):
            raise AssertionError("only the parent submits")

        def _current_attempt_evidence(self):
            return {}

    note = genetic._child_safe_record

    def note_by_name(context, graph, passed, **named):
        note(context, graph, passed, **named)

    monkeypatch.setattr(genetic, "_child_safe_record", note_by_name)
    context = Context()
    assert genetic._prefetch_found_pnl_files(context) == ("a",)
    manager.request_for_sync = None
    assert genetic._prefetch_found_pnl_files(context) == ()
    write_marker = _engine._write_evaluation_attempt_marker
    candidate = SimpleNamespace(candidate_index=0, graph=GRAPH, metadata={"process_attempt": 0})
    result = genetic._process_simulate_candidate(context, candidate, ("a", "b"))
    assert seen["paths"] == ["a", "b"] and seen["manifest"] == {"era_number": 2}
    assert list(seen["record"])[:4] == ["graph", "passed", "stats", "rejection_reason"]
    assert seen["record"]["passed"] is True and seen["record"]["rejection_reason"] == "reason"
    assert list(result["failures"]) == ["reason"]
    assert set(vars(context)) == {"_last_evaluation_record"}
    assert _engine._write_evaluation_attempt_marker is write_marker
    assert vars(context._template_evaluation_state) == {
        "attempt_id": None,
        "parent_owned_attempt": False,
    }


@pytest.mark.parametrize(
    ("given", "number"), [({}, None), ({"n": None}, None), ({"n": "x"}, None), ({"n": "4"}, 4)]
)
def test_settings_of_the_workers(given, number):
    usual = tarnwick.DEFAULT_WORKER_MEMORY_LIMIT_BYTES
    named = {"_n_jobs": given["n"], "_worker_memory_limit_bytes": given["n"]} if given else {}
    context = SimpleNamespace(**named)
    assert genetic._parallel_evaluation_requested_jobs(context) == (number or 1)
    assert genetic._context_worker_memory_limit_bytes(context) == (number or usual)
    assert genetic._parent_prefetch_chunk_size(context, 2) == min(number or 1, 2, os.cpu_count())
