"""A worker takes jobs from a queue, answers each, and outlives whatever a candidate raises."""

import os
import pty
import signal
import subprocess
import sys
import threading

import pytest

from quillmere.search_templates.tarnwick import CandidateEvaluation


def job(position, graph, attempt=0):
    return position, attempt, CandidateEvaluation(100 + position, graph).for_child()


def test_each_job_is_announced_and_answered(start_worker):
    def simulate(candidate):
        if candidate.graph == "raise":
            raise ValueError("password=hunter2")
        if candidate.graph == "unpicklable":
            return threading.Lock()
        return candidate.graph, candidate.metadata, candidate.parent_only_operations

    worker = start_worker(simulate)
    for position, graph in enumerate(["value", "raise", "unpicklable", "again"]):
        worker.jobs.put(job(position, graph, attempt=position))
    worker.jobs.put(None)
    answers = [worker.answers.get() for _ in range(4)]
    starts = [worker.starts.get() for _ in range(4)]
    worker.process.join(10)

    pid = worker.process.pid
    hidden = "<child exception detail suppressed>"
    assert [answer[:5] + answer[6:] for answer in answers] == [
        ("ok", 0, 0, 100, pid, ("value", {}, None)),
        ("error", 1, 1, 101, pid, f"ValueError: {hidden}"),
        ("error", 2, 2, 102, pid, f"TypeError: {hidden}; the result cannot be pickled"),
        ("ok", 3, 3, 103, pid, ("again", {}, None)),
    ]
    assert all(answer[5] > 0.0 for answer in answers)
    assert starts == [("started", i, i, 100 + i, pid, 0.0, None) for i in range(4)]
    assert worker.process.exitcode == 0


def test_a_priority_that_cannot_be_applied_ends_the_worker(start_worker):
    worker = start_worker(lambda candidate: None, priority="token=abc")
    worker.jobs.put(job(0, "graph"))
    status, position, attempt, index, _, _, detail = worker.answers.get()
    worker.process.join(10)

    assert (status, position, attempt, index) == ("priority_failed", 0, 0, None)
    assert detail.startswith("ProcessPriorityError: ") and "abc" not in detail
    assert worker.process.exitcode == 0
    assert worker.starts.empty()


@pytest.mark.parametrize(
    ("message", "exit_code"),
    [(job(0, "exit"), 3), (("position", "attempt"), 1)],
    ids=["the candidate exits", "a job that is not a triple"],
)
def test_what_ends_a_worker_leaves_no_answer(start_worker, message, exit_code):
    worker = start_worker(lambda candidate: sys.exit(3))
    worker.jobs.put(message)
    worker.process.join(10)
    assert worker.process.exitcode == exit_code
    assert worker.answers.empty()


def test_a_candidate_that_waits_for_its_children_sees_no_others(start_worker):
    def simulate(candidate):
        child = os.fork()
        if child == 0:
            os._exit(0)
        return os.wait()[0] == child

    worker = start_worker(simulate)
    for position in range(50):
        worker.jobs.put(job(position, "graph"))
    assert all(worker.answers.get()[6] for _ in range(50))


@pytest.mark.parametrize("fail", [False, True])
def test_a_copy_that_a_candidate_forks_does_not_pass_for_the_worker(start_worker, fail):
    def simulate(candidate):
        child = os.fork()
        if child == 0:
            return 1 / 0 if fail else "copy"
        return os.waitstatus_to_exitcode(os.waitpid(child, 0)[1])

    worker = start_worker(simulate)
    worker.jobs.put(job(0, "graph"))
    assert worker.answers.get()[6] == 1


def test_a_candidate_may_use_the_terminal(evaluate):
    """Its worker is a background job, which a terminal would stop."""
    use = "stty tostop && echo written && ! read line"

    def simulate(candidate):
        with open("/dev/tty", "r+b", buffering=0) as terminal:
            return subprocess.run(use, shell=True, stdin=terminal, stdout=terminal).returncode

    pid, terminal = pty.fork()
    if pid == 0:
        try:
            (result,) = evaluate(["graph"], simulate, timeout_seconds=5, max_retries=0)
            os._exit(result.payload)
        finally:
            os._exit(100)
    ended = os.waitpid(pid, 0)[1]
    os.close(terminal)
    assert os.waitstatus_to_exitcode(ended) == 0


def test_workers_may_share_a_queue_for_their_answers(start_worker):
    first = start_worker(lambda candidate: bytes(1_000_000))
    start_worker(lambda candidate: bytes(1_000_000), jobs=first.jobs, answers=first.answers)
    for position in range(20):
        first.jobs.put(job(position, "graph"))
    answers = [first.answers.get() for _ in range(20)]
    assert sorted(answer[1] for answer in answers) == list(range(20))


def test_a_candidate_that_kills_its_worker_leaves_earlier_answers(start_worker):
    def simulate(candidate):
        if candidate.graph == "die":
            os.kill(os.getpid(), signal.SIGKILL)
        return candidate.graph

    for _ in range(50):
        worker = start_worker(simulate)
        for position, graph in enumerate(["first", "second", "die"]):
            worker.jobs.put(job(position, graph))
        assert [worker.answers.get()[6] for _ in range(2)] == ["first", "second"]
        worker.process.join(10)
        assert worker.process.exitcode == -signal.SIGKILL
