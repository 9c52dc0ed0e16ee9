"""What a caller gets from a batch, however it ends."""

import errno
import multiprocessing
import os
import signal
import subprocess
import sys
import threading
import time

import pytest
from processes import children, open_files, wait_until

from quillmere.search_templates import tarnwick
from quillmere.search_templates.tarnwick import ProcessEvaluationError


def moments(events):
    """What the lifecycle events say, without the times and the workers."""
    return [(event["event"], event["position"], event["attempt"]) for event in events]


def test_results_come_in_the_order_of_the_candidates(evaluate, first_time):
    def simulate(candidate):
        if candidate.graph % 7 == 0 and first_time(candidate.graph):
            raise ValueError
        return candidate.graph**2

    events, completed = [], []
    results = evaluate(
        range(40),
        simulate,
        n_jobs=3,
        lifecycle_callback=events.append,
        completed_result_callback=completed.append,
    )

    assert [(r.candidate_index, r.payload) for r in results] == [(100 + i, i**2) for i in range(40)]
    assert [r.attempt for r in results] == [int(i % 7 == 0) for i in range(40)]
    assert sorted(completed, key=lambda r: r.candidate_index) == results
    told = moments(events)
    ends = [event for event in told if event[0] != "started"]
    assert sorted(ends) == sorted(
        [("ok", i, int(i % 7 == 0)) for i in range(40)] + [("error", i, 0) for i in range(0, 40, 7)]
    )
    assert all(told.index(("started", *end[1:])) < told.index(end) for end in ends)
    assert len(told) == 2 * len(ends)


class Refusal(Exception):
    pass


def refuse(*_):
    raise Refusal


@pytest.mark.parametrize(
    "callback",
    [
        "stop_requested",
        "parent_poll_callback",
        "pre_dispatch_callback",
        "lifecycle_callback",
        "completed_result_callback",
    ],
)
def test_an_error_of_a_callback_ends_the_batch(evaluate, callback):
    workers = []
    with pytest.raises(Refusal):
        evaluate(range(3), id, n_jobs=1, worker_processes=workers, **{callback: refuse})
    assert workers == []


def test_an_error_of_the_progress_callback_is_only_logged(evaluate, caplog):
    caplog.set_level("DEBUG")
    assert len(evaluate(range(3), id, n_jobs=1, progress_callback=refuse)) == 3
    assert "progress callback failed" in caplog.text and "Refusal" in caplog.text


def test_a_stop_returns_what_is_complete(evaluate):
    stopped = []
    results = evaluate(
        range(100),
        lambda candidate: candidate.graph,
        n_jobs=2,
        completed_result_callback=stopped.append,
        stop_requested=lambda: len(stopped) >= 5,
    )
    assert 5 <= len(results) < 100
    assert sorted(stopped, key=lambda result: result.candidate_index) == results


@pytest.mark.parametrize("late", [1, 3])
def test_late_candidates_are_reported_when_the_others_are_done(evaluate, late):
    completed = []

    def simulate(candidate):
        time.sleep(30 * (candidate.graph < late))

    with pytest.raises(ProcessEvaluationError) as failure:
        evaluate(
            range(6),
            simulate,
            n_jobs=3,
            max_retries=0,
            timeout_seconds=2.0,
            drain_terminal_timeouts=True,
            completed_result_callback=completed.append,
        )
    error = failure.value
    assert len(completed) == 6 - late
    assert (error.terminal_reason, error.failure_count) == ("worker_timeout", late)
    assert error.detail.endswith("; additional_terminal_errors=2") == (late == 3)
    assert {e.candidate_index for e in error.terminal_errors} == (
        {100, 101, 102} if late == 3 else set()
    )


def test_a_worker_that_cannot_start_is_replaced_once(evaluate, monkeypatch):
    start = multiprocessing.get_context("fork").Process.start
    refused = []

    def fail(process):
        if len(refused) < refusals:
            refused.append(process.name)
            raise OSError("no more processes")
        start(process)

    monkeypatch.setattr(multiprocessing.get_context("fork").Process, "start", fail)
    refusals = 1
    assert len(evaluate(range(3), id, n_jobs=1)) == 3
    refusals = 3
    with pytest.raises(
        ProcessEvaluationError, match="failed to start worker quillmere-process-eval-1"
    ) as failure:
        evaluate(range(3), id, n_jobs=1)
    assert (failure.value.terminal_reason, failure.value.failure_count) == ("worker_failed", 2)
    assert failure.value.candidate_index is None


def test_workers_whose_anchors_fail_do_not_outlive_the_batch(evaluate, monkeypatch):
    tarnwick._verify_process_group_anchor_capability()
    monkeypatch.setattr(tarnwick, "_PROCESS_GROUP_ANCHOR_PROGRAM", "raise SystemExit")
    before = children()
    with pytest.raises(ProcessEvaluationError, match="anchor failed before readiness") as failure:
        evaluate(range(3), id, n_jobs=3, max_retries=4)
    assert failure.value.failure_count == 5
    assert children() == before


def test_a_passing_lack_of_descriptors_does_not_end_evaluation_for_good(evaluate, monkeypatch):
    """Neither can a worker get its anchor then, nor can anyone see that nothing is left of it."""

    def fail(*_, **__):
        raise OSError(errno.EMFILE, "too many open files")

    workers = []
    evaluate([0], id)
    with monkeypatch.context() as patch, pytest.raises(tarnwick.ProcessCleanupError):
        patch.setattr(os, "posix_spawnp", fail)
        patch.setattr(os, "scandir", fail)
        evaluate(range(3), id, n_jobs=1, worker_processes=workers)
    assert len(workers) == 1
    assert len(evaluate(range(3), id, n_jobs=1, worker_processes=workers)) == 3


def test_a_priority_that_workers_cannot_take_ends_the_batch(evaluate, monkeypatch):
    def apply(priority):
        raise tarnwick.ProcessPriorityError(f"no {priority} for you")

    monkeypatch.setattr(tarnwick, "apply_process_priority", apply)
    with pytest.raises(ProcessEvaluationError, match="ProcessPriorityError: no low") as failure:
        evaluate(range(3), id, n_jobs=2, process_priority="low")
    assert failure.value.terminal_reason == "process_priority_failed"


def test_workers_that_are_not_proven_gone_are_left_to_the_next_batch(evaluate, monkeypatch):
    def fail(*_):
        raise tarnwick.ProcessCleanupError((), reasons=("unproven",))

    workers = []
    with monkeypatch.context() as patch:
        patch.setattr(tarnwick, "_join_cleanly", fail)
        with pytest.raises(tarnwick.ProcessCleanupError) as failure:
            evaluate(range(3), id, n_jobs=2, worker_processes=workers, stop_requested=refuse)
        assert workers == [] and isinstance(failure.value.__context__, Refusal)
        with pytest.raises(tarnwick.ProcessCleanupError):
            evaluate(range(3), id, n_jobs=2, worker_processes=workers)
    retained = list(workers)
    assert len(retained) == 2

    assert len(evaluate(range(3), id, n_jobs=2, worker_processes=workers)) == 3
    assert workers == []
    assert [worker.exitcode is not None for worker in retained] == [True, True]


@pytest.mark.parametrize("interruption", [KeyboardInterrupt, TimeoutError])
def test_an_interrupted_end_leaves_no_worker(evaluate, monkeypatch, interruption):
    def interrupt(*_):
        raise interruption

    monkeypatch.setattr(tarnwick, "_join_cleanly", interrupt)
    workers = []
    with pytest.raises(interruption):
        evaluate(range(3), id, n_jobs=2, worker_processes=workers)
    assert workers == []


def test_an_interrupt_right_after_a_fork_leaves_no_worker(evaluate, monkeypatch):
    """The host does not know such a worker's pid."""
    fork = os.fork
    forked = []

    def interrupted_fork():
        if pid := fork():
            forked.append(pid)
            raise KeyboardInterrupt
        return pid

    with monkeypatch.context() as patch, pytest.raises(KeyboardInterrupt):
        patch.setattr(os, "fork", interrupted_fork)
        evaluate(range(3), id, n_jobs=2)
    (worker,) = forked
    wait_until(lambda: os.waitpid(worker, os.WNOHANG)[0] == worker)


def test_an_interrupt_waits_until_a_start_is_complete(evaluate, monkeypatch):
    fork = os.fork

    def fork_and_interrupt():
        if pid := fork():
            # A fork hook of the program has held interrupts, too.
            signal.signal(signal.SIGINT, signal.getsignal(signal.SIGINT))
            os.kill(os.getpid(), signal.SIGINT)
        return pid

    evaluate([0], id)
    before = children(), open_files()
    with monkeypatch.context() as patch, pytest.raises(KeyboardInterrupt):
        patch.setattr(os, "fork", fork_and_interrupt)
        evaluate(range(3), id, n_jobs=2)
    assert (children(), open_files()) == before


def test_a_caller_with_something_to_read_is_called_at_once(evaluate, monkeypatch):
    """The candidate waits for the caller, who would otherwise look after it when it is late."""

    class Desk:
        def __init__(self):
            self._wake_reader, self.question = multiprocessing.Pipe(duplex=False)
            self.reader, self.answer = multiprocessing.Pipe(duplex=False)

        def ask(self, candidate):
            self.question.send(candidate.graph)
            return self.reader.recv()

        def serve(self):
            if self._wake_reader.poll():
                self.answer.send(-self._wake_reader.recv())

    monkeypatch.setattr(tarnwick, "_RESULT_QUEUE_POLL_SECONDS", 60.0)
    desk = Desk()
    results = evaluate(
        [1, 2],
        desk.ask,
        n_jobs=1,
        max_retries=0,
        timeout_seconds=5.0,
        parent_poll_callback=desk.serve,
    )
    assert [r.payload for r in results] == [-1, -2]


class Unpicklable:
    def __reduce__(self):
        raise Refusal


class Unreadable:
    def __reduce__(self):
        return refuse, ()


def test_what_cannot_cross_between_the_processes(evaluate, first_time):
    with pytest.raises(Refusal):
        evaluate([1, Unpicklable(), 3], id, n_jobs=1)
    with pytest.raises(ValueError, match="candidate_index must be an integer"):
        tarnwick.evaluate_candidate_batch([tarnwick.CandidateEvaluation("x", 1)], id)

    def simulate(candidate):
        return Unreadable() if candidate.graph == 1 and first_time(1) else candidate.graph

    results = evaluate(range(3), simulate, n_jobs=1)
    assert [(r.payload, r.attempt) for r in results] == [(0, 0), (1, 1), (2, 0)]
    with pytest.raises(ProcessEvaluationError, match="Refusal: .*the result cannot be unpickled"):
        evaluate([1], lambda candidate: Unreadable(), n_jobs=1)


def test_a_hardened_system_may_refuse_files_in_memory(evaluate, monkeypatch):
    def refuse(*_):
        raise PermissionError(errno.EACCES, "vm.memfd_noexec")

    monkeypatch.setattr(os, "memfd_create", refuse)
    assert [r.payload for r in evaluate(range(3), lambda c: c.graph)] == [0, 1, 2]


def test_jobs_that_nobody_takes_leave_nothing_open(evaluate):
    files, threads = len(os.listdir("/proc/self/fd")), threading.active_count()
    with pytest.raises(ProcessEvaluationError):
        evaluate(["x" * 100_000] * 9, lambda candidate: 1 / 0, n_jobs=2, max_retries=0)
    wait_until(lambda: len(os.listdir("/proc/self/fd")) <= files)
    wait_until(lambda: threading.active_count() <= threads)


def test_a_process_can_end_in_the_middle_of_a_batch():
    script = """if True:
        import threading, time
        from quillmere.search_templates import tarnwick

        completed = threading.Event()
        config = tarnwick.ProcessEvaluationConfig(
            n_jobs=2, completed_result_callback=lambda _: completed.set()
        )
        candidates = [tarnwick.CandidateEvaluation(i, None) for i in range(10_000)]
        threading.Thread(
            target=tarnwick.evaluate_candidate_batch,
            args=(candidates, lambda _: time.sleep(0.01)),
            kwargs={"config": config},
            daemon=True,
        ).start()
        completed.wait()
    """
    subprocess.run([sys.executable, "-c", script], check=True, timeout=20, capture_output=True)


@pytest.mark.parametrize("failing", [[0], [0, 1]])
def test_a_batch_in_the_calling_process_agrees_with_one_in_workers(
    evaluate, monkeypatch, caplog, tmp_path, failing
):
    """A batch with a retry, and one with a candidate that fails for good."""

    def run(platform):
        def simulate(candidate):
            attempts = tmp_path / f"{platform}{candidate.graph}"
            attempts.open("a").write("x")
            if candidate.graph == 2 and len(attempts.read_text()) - 1 in failing:
                raise ValueError("secret")
            return candidate.graph, candidate.parent_only_operations

        monkeypatch.setattr(sys, "platform", platform)
        events, dispatched = [], []
        try:
            outcome = [
                (r.candidate_index, r.payload, r.attempt)
                for r in evaluate(
                    range(3),
                    simulate,
                    n_jobs=1,
                    lifecycle_callback=events.append,
                    pre_dispatch_callback=dispatched.append,
                )
            ]
        except ProcessEvaluationError as error:
            outcome = vars(error)
        for event in events:
            for own in ("worker_pid", "pending_count", "elapsed_simulation_seconds"):
                event.pop(own, None)

        def order(event):
            return event["position"], event["attempt"], event["event"] != "started"

        return outcome, sorted(events, key=order), sorted(dispatched, key=order)

    monkeypatch.setattr(tarnwick, "_WINDOWS_INLINE_WARNED", False)
    assert run("win32") == run("linux")
    assert "Windows inline fallback" in caplog.text
