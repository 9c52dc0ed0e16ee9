"""A batch whose workers die, overrun or grow: every candidate is charged for its own faults only."""

import gc
import multiprocessing
import os
import random
import resource
import signal
import threading
import time
from queue import Empty
from types import SimpleNamespace

import pytest
from processes import in_child, live_members, read_stat, wait_until

from quillmere.search_templates import tarnwick
from quillmere.search_templates.tarnwick import ProcessEvaluationError


def errors(events):
    return [(e["position"], e["attempt"]) for e in events if e["event"] == "error"]


def test_half_an_answer_is_cleared_away(evaluate, first_time, tmp_path):
    """A worker is killed while the parent has read only a part of its large answer."""

    def simulate(candidate):
        if candidate.graph == 2 and first_time("large"):
            (tmp_path / "draft").write_text(str(os.getpid()))
            (tmp_path / "draft").rename(tmp_path / "pid")
            while not (tmp_path / "answer").exists():
                pass
            return bytes(50_000_000)
        return candidate.graph

    killed = []

    def poll():
        if not killed and (tmp_path / "pid").exists():
            killed.append(int((tmp_path / "pid").read_text()))
            (tmp_path / "answer").touch()
            wait_until(lambda: read_stat(killed[0])[0] == "S")  # until somebody reads on
            os.kill(killed[0], signal.SIGKILL)

    results = evaluate(range(8), simulate, n_jobs=2, parent_poll_callback=poll)
    assert [(r.payload, r.attempt) for r in results] == [(i, int(i == 2)) for i in range(8)]


@pytest.mark.parametrize("deed", ["write", "write and die"])
def test_what_a_candidate_writes_among_the_answers_is_its_own_failure(evaluate, first_time, deed):
    """Here the length of a message that nobody could hold."""

    def simulate(candidate):
        if candidate.graph and first_time(deed):
            for queue in gc.get_objects():
                if isinstance(queue, tarnwick._AnswerQueue):
                    os.write(queue._writer.fileno(), b"\xff" * 12)
            if deed == "write and die":
                os._exit(0)

    results = evaluate([0, 1, 0], simulate, n_jobs=1)
    assert [result.attempt for result in results] == [0, 1, 0]


def test_workers_leave_by_themselves(evaluate, monkeypatch):
    monkeypatch.setattr(tarnwick, "_TARNWICK_CLEANUP_TIMEOUT_SECONDS", 30.0)
    workers, seen = [], []
    evaluate(
        range(4),
        id,
        n_jobs=4,
        worker_processes=workers,
        completed_result_callback=lambda _: seen.extend(workers),
    )
    assert len(seen) == 16 and {worker.exitcode for worker in seen} == {0}


def test_a_late_worker_that_cannot_be_ended_is_told_with_its_candidate(
    evaluate, monkeypatch, caplog
):
    def fail(process, timeout_seconds):
        raise tarnwick.ProcessCleanupError(())

    monkeypatch.setattr(tarnwick, "_start_worker_watchdog", lambda timeout_seconds: None)
    monkeypatch.setattr(tarnwick, "_terminate_one_for_timeout", fail)
    with pytest.raises(tarnwick.ProcessCleanupError):
        evaluate([0], lambda _: time.sleep(60), timeout_seconds=0.3)
    assert "candidate timed out: exit_context=active_candidate; candidate_index=100" in caplog.text


def test_killed_workers_cost_no_result(evaluate):
    """They are killed at any moment: idle, at work, and while they take a job or answer."""
    workers, killed = [], []
    over = threading.Event()

    def kill():
        while len(killed) < 25 and not over.wait(0.005):
            for worker in random.sample(workers, min(1, len(workers))):
                if worker.pid is not None and worker.exitcode is None:
                    worker.kill()
                    killed.append(worker.pid)

    killer = threading.Thread(target=kill)
    killer.start()
    try:
        results = evaluate(
            range(300),
            lambda candidate: bytes(candidate.graph * 1000),
            n_jobs=2,
            max_retries=25,
            worker_processes=workers,
            completed_result_callback=lambda r: time.sleep(0.05 * (r.candidate_index % 30 == 0)),
        )
    finally:
        over.set()
        killer.join()
    assert [len(r.payload) for r in results] == [1000 * i for i in range(300)]
    assert len(killed) > 5 and not any(map(live_members, killed))


def test_a_worker_takes_no_job_before_it_is_owned(evaluate, first_time, monkeypatch):
    """The replacement for a worker that a candidate has killed does not get ready either."""

    class Unready(tarnwick._OwnedWorkerProcess):
        def start(self):
            super().start()
            if self.name.endswith("-1"):
                time.sleep(0.1)
                self.kill()
                raise OSError("no anchor")

    def simulate(candidate):
        if first_time("die"):
            os.killpg(0, signal.SIGKILL)
        time.sleep(0.3)
        return "done"

    monkeypatch.setattr(tarnwick, "_OwnedWorkerProcess", Unready)
    results = evaluate([0], simulate, n_jobs=1)
    assert [(r.payload, r.attempt) for r in results] == [("done", 1)]


def test_a_class_of_workers_may_have_neither_start_nor_sentinel(evaluate, monkeypatch):
    own = tarnwick._OwnedWorkerProcess

    class Forwarding:
        sentinel = "none"

        def __init__(self, *process):
            self._worker = own(*process)

        def __getattr__(self, name):
            return getattr(self._worker, name)

    monkeypatch.setattr(tarnwick, "_OwnedWorkerProcess", Forwarding)
    results = evaluate(range(3), lambda candidate: candidate.graph, n_jobs=2)
    assert [r.payload for r in results] == [0, 1, 2]


@pytest.mark.parametrize("jobs", [1, 8])
def test_a_worker_that_leaves_at_once_is_charged_to_a_candidate(evaluate, monkeypatch, jobs):
    monkeypatch.setattr(tarnwick, "_worker_main", lambda *arguments, **options: os._exit(9))
    with pytest.raises(ProcessEvaluationError, match="before the worker start signal") as error:
        evaluate(range(jobs), id, n_jobs=jobs, max_retries=0)
    assert error.value.candidate_index == 100


def test_the_queue_of_jobs_may_be_asked_after_the_batch(evaluate, monkeypatch):
    context = tarnwick._fork_context()
    made = []

    def make(**options):
        made.append(options["args"][0])
        return context.Process(**options)

    stand_in = SimpleNamespace(Process=make, Queue=context.Queue, SimpleQueue=context.SimpleQueue)
    monkeypatch.setattr(tarnwick, "_fork_context", lambda: stand_in)
    evaluate(range(3), id, n_jobs=2)
    for jobs in made:
        assert jobs.empty()
        with pytest.raises(Empty):
            jobs.get(timeout=0.01)


def test_an_answer_leaves_the_next_job_of_its_worker_alone(evaluate):
    """The parent is slow to take an answer, and its worker begins the next job meanwhile."""
    begun = multiprocessing.Value("i")

    def simulate(candidate):
        begun.value += 1

    events, completed = [], []

    def complete(result):
        completed.append(result)
        wait_until(lambda: begun.value >= min(8, len(completed) + 1))

    evaluate(
        range(8),
        simulate,
        n_jobs=1,
        completed_result_callback=complete,
        lifecycle_callback=events.append,
    )
    for position in range(8):
        assert [e["event"] for e in events if e["position"] == position] == ["started", "ok"]


def test_idle_workers_cost_no_candidate_its_attempts(evaluate, first_time):
    def simulate(candidate):
        if candidate.graph == 0 and (first_time("once") or first_time("twice")):
            time.sleep(30)
        return os.getpid()

    events = []
    results = evaluate(
        range(4),
        simulate,
        n_jobs=4,
        timeout_seconds=3.0,
        max_retries=2,
        lifecycle_callback=events.append,
    )
    assert [r.attempt for r in results] == [2, 0, 0, 0]
    assert errors(events) == [(0, 0), (0, 1)]


def test_a_pool_may_take_longer_to_start_than_a_candidate_has(evaluate, monkeypatch):
    class SlowToStart(tarnwick._OwnedWorkerProcess):
        def start(self):
            time.sleep(1.2)
            super().start()

    monkeypatch.setattr(tarnwick, "_OwnedWorkerProcess", SlowToStart)
    # Nor does a worker announce its first job at once.
    monkeypatch.setattr(tarnwick, "apply_process_priority", lambda _: time.sleep(0.3))
    results = evaluate(range(3), lambda _: None, n_jobs=3, timeout_seconds=3.0, max_retries=0)
    assert len(results) == 3


@pytest.mark.parametrize("size", [0, 1_000_000])
def test_a_busy_parent_does_not_make_finished_work_late(evaluate, size):
    """Long answers cannot even be sent while the parent reads none."""

    def simulate(candidate):
        time.sleep(0.5 * (candidate.graph > 0))
        return bytes(size * (candidate.graph > 0))

    def complete(result):
        if result.candidate_index == 100:
            time.sleep(3.5)

    results = evaluate(
        range(4),
        simulate,
        n_jobs=4,
        timeout_seconds=3.0,
        max_retries=0,
        completed_result_callback=complete,
    )
    assert len(results) == 4


def test_a_death_before_the_parent_listens_is_no_timeout(evaluate, first_time):
    hold, release = os.pipe()

    def simulate(candidate):
        if candidate.graph == 0 and first_time("die"):
            os.write(release, b"1")
            os.kill(os.getpid(), signal.SIGKILL)

    def dispatch(event):
        if event["position"] == 1:
            os.read(hold, 1)

    events = []
    evaluate(
        range(2),
        simulate,
        n_jobs=1,
        pre_dispatch_callback=dispatch,
        lifecycle_callback=events.append,
    )
    assert errors(events) == []


def test_a_retry_after_a_long_callback_has_its_full_time(evaluate, first_time):
    def report(event):
        time.sleep(3.2 * (event["event"] == "error"))

    results = evaluate(
        [1],
        lambda candidate: 1 / 0 if first_time("fail") else "done",
        n_jobs=1,
        timeout_seconds=3.0,
        lifecycle_callback=report,
    )
    assert [r.attempt for r in results] == [1]


def test_a_candidate_has_its_full_time_after_its_job_was_written(evaluate):
    """The process may be stopped before that."""

    class SlowToWrite:
        def __reduce__(self):
            time.sleep(3.2)
            return int, ()

    assert evaluate([SlowToWrite()], id, timeout_seconds=3.0, max_retries=0)


def test_a_death_is_noticed_while_others_answer(evaluate, first_time, monkeypatch):
    def simulate(candidate):
        if candidate.graph == 20 and first_time("die"):
            os.kill(os.getpid(), signal.SIGKILL)
        time.sleep(0.005)

    completed, seen_after = [], []
    monkeypatch.setattr(
        tarnwick, "_log_worker_exit", lambda *_, **__: seen_after.append(len(completed))
    )
    evaluate(range(400), simulate, n_jobs=4, completed_result_callback=completed.append)
    assert len(seen_after) == 1 and seen_after[0] < 350


def test_a_death_is_noticed_at_once(evaluate, first_time, monkeypatch):
    def simulate(candidate):
        if first_time("die"):
            os.kill(os.getpid(), signal.SIGKILL)

    monkeypatch.setattr(tarnwick, "_RESULT_QUEUE_POLL_SECONDS", 60.0)
    events = []
    results = evaluate([0], simulate, timeout_seconds=3.0, lifecycle_callback=events.append)
    assert [r.attempt for r in results] == [1]
    assert errors(events) == []  # not even a timeout


def test_an_overrun_that_began_unseen_is_a_timeout(evaluate, first_time, tmp_path):
    """The overrun begins while the parent is busy with the death of another worker."""
    hold, release = os.pipe()

    def simulate(candidate):
        match candidate.graph:
            case "die" if first_time("died"):
                os.kill(os.getpid(), signal.SIGKILL)
            case "hold":
                os.read(hold, 1)
            case "overrun" if first_time("overran"):
                time.sleep(30)

    def dispatch(event):
        if event["position"] == 1 and event["attempt"] == 1:
            os.write(release, b"1")
            wait_until((tmp_path / "overran").exists)
            time.sleep(0.4)

    events = []
    results = evaluate(
        ["hold", "die", "overrun"],
        simulate,
        n_jobs=2,
        timeout_seconds=3.0,
        pre_dispatch_callback=dispatch,
        lifecycle_callback=events.append,
    )
    assert [r.attempt for r in results] == [0, 1, 1]
    assert [e["failure_reason"] for e in events if e["event"] == "error"] == ["worker_timeout"]


def test_more_workers_may_die_than_the_process_may_have_files(evaluate, first_time, monkeypatch):
    def simulate(candidate):
        if first_time(candidate.graph):
            os.kill(os.getpid(), signal.SIGKILL)

    def evaluate_with_few_files():
        limit = len(os.listdir("/proc/self/fd")) + 25
        resource.setrlimit(resource.RLIMIT_NOFILE, (limit, limit))
        evaluate(range(limit), simulate, n_jobs=1)

    monkeypatch.setattr(tarnwick, "_RESULT_QUEUE_POLL_SECONDS", 0.01)
    assert in_child(evaluate_with_few_files) == 0


def test_a_storm(evaluate, first_time):
    """Workers die, raise, hang, overrun and answer at length, and every result is right."""
    calls, call = os.pipe()

    def simulate(candidate):
        number = candidate.graph
        if first_time(number):
            if number == 150:
                time.sleep(60)
            if number % 30 == 1:
                os.write(call, os.getpid().to_bytes(4))
                time.sleep(60)
            if number % 7 == 0:
                os.kill(os.getpid(), signal.SIGKILL)
            if number % 11 == 0:
                raise ValueError
        return number, bytes(5_000_000 if number % 50 == 3 else 0)

    def kill():
        for _ in range(10):
            os.kill(int.from_bytes(os.read(calls, 4)), signal.SIGKILL)

    killer = threading.Thread(target=kill, daemon=True)
    killer.start()
    events = []
    before = len(os.listdir("/proc/self/fd"))
    results = evaluate(
        range(300),
        simulate,
        n_jobs=4,
        max_retries=10,
        timeout_seconds=2.0,
        lifecycle_callback=events.append,
    )
    killer.join()

    assert [r.payload[0] for r in results] == list(range(300))
    assert all(
        len(r.payload[1]) == (5_000_000 if i % 50 == 3 else 0) for i, r in enumerate(results)
    )
    told = [(e["event"], e["position"], e["attempt"]) for e in events]
    assert len(set(told)) == len(told)
    for event, position, attempt in told:
        if event == "ok":
            assert told.index(("started", position, attempt)) < told.index(
                (event, position, attempt)
            )
    assert not any(map(live_members, {e["worker_pid"] for e in events}))
    wait_until(lambda: len(os.listdir("/proc/self/fd")) <= before)


def test_a_worker_that_grows_too_large_ends_the_batch(evaluate):
    limit = tarnwick.process_rss_bytes(os.getpid()) + 100 * 2**20
    workers = []

    def simulate(candidate):
        ballast = bytearray(limit if candidate.graph == 1 else 0)  # enough without the rest
        ballast[::4096] = bytes(len(ballast) // 4096)
        time.sleep(30)

    with pytest.raises(ProcessEvaluationError) as failure:
        evaluate(
            range(3),
            simulate,
            n_jobs=3,
            worker_memory_limit_bytes=limit,
            drain_terminal_timeouts=True,
            lifecycle_callback=lambda event: workers.append(event["worker_pid"]),
        )
    assert failure.value.terminal_reason == "memory_budget_exceeded"
    assert failure.value.candidate_index == 101
    assert workers and not any(map(live_members, workers))
