"""Workers are ended with proof that nothing of them is left, and nothing else is ever signalled."""

import copy
import ctypes
import dataclasses
import multiprocessing
import os
import random
import re
import signal
import subprocess
import sys
import time
from multiprocessing.connection import wait
from pathlib import Path
from types import SimpleNamespace

import pytest
from processes import children, in_child, live_members, wait_until

from quillmere.search_templates import tarnwick
from quillmere.search_templates.tarnwick import CandidateEvaluation, ProcessCleanupError


def test_nothing_survives_a_cleanup(start_worker, monkeypatch):
    stubborn, tell = os.pipe()

    def simulate(candidate):
        match candidate.graph:
            case "value":
                # The kernel cuts a long name after 15 bytes, here within a character.
                Path("/proc/self/comm").write_text("fourteen bytesé")
            case "raise":
                raise ValueError("password=hunter2")
            case "loop":
                subprocess.Popen(["sleep", "60"])
                re.match(r"(a+)+$", "a" * 60 + "b")
            case "resist":
                signal.signal(signal.SIGTERM, signal.SIG_IGN)  # the child inherits it
                subprocess.Popen(["sleep", "60"])
                os.write(tell, b"1")
                time.sleep(60)
        return candidate.graph

    budgets = {"value": 30.0, "raise": 30.0, "loop": 0.2, "resist": 60.0}
    workers = {
        graph: start_worker(simulate, timeout=budget, owned=True)
        for graph, budget in budgets.items()
    }
    for index, (graph, worker) in enumerate(workers.items()):
        worker.jobs.put((0, 0, CandidateEvaluation(index, graph).for_child()))
    assert workers["value"].answers.get()[6] == "value"
    detail = workers["raise"].answers.get()[6]
    assert detail.startswith("ValueError") and "hunter2" not in detail
    processes = [worker.process for worker in workers.values()]
    wait_until(lambda: live_members(workers["loop"].process.pid) == [])
    assert os.read(stubborn, 1) == b"1"
    assert len(live_members(workers["resist"].process.pid)) == 3  # with its anchor

    result = tarnwick.terminate_process_workers(processes, join_timeout=0.5)
    assert result.complete and [worker.complete for worker in result.workers] == [True] * 4
    assert [live_members(process.pid) for process in processes] == [[]] * 4
    assert [process.exitcode for process in processes] == [-15, -15, -9, -9]

    monkeypatch.setattr(os, "killpg", lambda *_: pytest.fail("signalled once more"))
    assert tarnwick.terminate_process_workers(processes) == result


@pytest.mark.parametrize(
    "proof", ["_terminal_owned_process_groups_for_warning", "_linux_proc_terminal_process_groups"]
)
def test_a_proof_of_the_callers_own_is_asked(own_worker, monkeypatch, proof):
    original, asked = getattr(tarnwick, proof), []

    def ask(*arguments, **settings):
        asked.append(arguments)
        return original(*arguments, **settings)

    monkeypatch.setattr(tarnwick, proof, ask)
    worker = own_worker(time.sleep, 60)
    worker.start()
    tarnwick.terminate_process_workers([worker])
    assert asked


def test_a_process_may_be_stopped_while_it_proves_that_nothing_is_left(
    own_worker, monkeypatch, first_time
):
    prove = tarnwick._linux_proc_terminal_process_groups

    def prove_after_a_stop(groups, *, deadline, **options):
        if first_time("stop"):
            wait_until(lambda: time.monotonic() > deadline)
        return prove(groups, deadline=deadline, **options)

    monkeypatch.setattr(tarnwick, "_linux_proc_terminal_process_groups", prove_after_a_stop)
    ready, tell = os.pipe()

    def resist():
        signal.signal(signal.SIGTERM, signal.SIG_IGN)
        os.write(tell, b"1")
        time.sleep(60)

    worker = own_worker(resist)
    worker.start()
    assert os.read(ready, 1) == b"1"
    assert tarnwick.terminate_process_workers([worker], join_timeout=0.1).complete


def test_a_process_that_adopts_orphans_keeps_none_of_its_workers(start_worker):
    """As the first process of a container does."""

    def simulate(candidate):
        subprocess.Popen(["sleep", "60"])
        os.kill(os.getpid(), signal.SIGKILL)

    def end_workers():
        adopt_orphans = 36
        assert ctypes.CDLL(None).prctl(adopt_orphans, 1, 0, 0, 0) == 0
        own_child = subprocess.Popen(["true"], process_group=0)
        workers = [start_worker(simulate, owned=True) for _ in range(3)]
        for worker in workers:
            worker.jobs.put((0, 0, (0, "graph", {})))
            wait([worker.process.sentinel])
        tarnwick.terminate_process_workers([worker.process for worker in workers])
        assert children() == [own_child.pid]
        assert own_child.wait() == 0

    assert in_child(end_workers) == 0


def test_a_group_with_another_identity_is_never_signalled(own_worker):
    worker = own_worker(time.sleep, 60)
    worker.start()
    authority = worker._cleanup_authority
    group = authority.owned_process_group
    authority.owned_process_group = dataclasses.replace(
        group, anchor_start_time_ticks=group.anchor_start_time_ticks + 1
    )
    with pytest.raises(ProcessCleanupError, match=f"stale .* pgid={worker.pid}") as failure:
        tarnwick.terminate_process_workers([worker], join_timeout=0.0)
    assert [record.process_alive for record in failure.value.failures] == [True]
    assert len(live_members(worker.pid)) == 2
    assert tarnwick._should_retain_process_for_cleanup_retry(worker)

    authority.owned_process_group = group
    retained = [worker]
    tarnwick._retry_retained_worker_processes(retained)
    assert retained == []
    assert live_members(worker.pid) == []


@pytest.mark.parametrize(
    ("program", "executable", "patience", "reason"),
    [
        ("import os; os._exit(1)", sys.executable, 60.0, "failed before readiness"),
        ("import time; time.sleep(60)", sys.executable, 0.3, "did not become ready"),
        (tarnwick._PROCESS_GROUP_ANCHOR_PROGRAM, "/nowhere/python", 60.0, "could not exec-spawn"),
    ],
    ids=["exits", "stays silent", "cannot be spawned"],
)
def test_a_worker_without_an_anchor_does_not_outlive_its_start(
    own_worker, monkeypatch, program, executable, patience, reason
):
    monkeypatch.setattr(tarnwick, "_PROCESS_GROUP_ANCHOR_PROGRAM", program)
    monkeypatch.setattr(tarnwick, "_PROCESS_GROUP_ANCHOR_READY_SECONDS", patience)
    monkeypatch.setattr(sys, "executable", executable)
    worker = own_worker(time.sleep, 60)
    with pytest.raises(ProcessCleanupError, match=reason) as failure:
        worker.start()
    assert failure.value.cleanup_result.complete
    assert failure.value.__cause__.reasons == failure.value.reasons
    assert not worker.is_alive()
    assert live_members(worker.pid) == []


def test_an_interrupted_start_ends_the_worker(own_worker, monkeypatch):
    def interrupted(process, *, start_anchor):
        raise KeyboardInterrupt

    monkeypatch.setattr(tarnwick, "_capture_managed_process_group", interrupted)
    worker = own_worker(time.sleep, 60)
    with pytest.raises(KeyboardInterrupt):
        worker.start()
    assert worker.exitcode == -signal.SIGTERM


def test_a_worker_that_runs_before_its_pid_is_noted_can_be_ended(own_worker):
    worker = own_worker(time.sleep, 60)
    worker._process.start()  # an interrupt can end the worker's own start right after this
    assert tarnwick.terminate_process_workers([worker]).complete


def test_plain_processes_are_ended_too(start_worker):
    running = start_worker(lambda candidate: None).process
    unstarted = type(running)(target=time.sleep)
    result = tarnwick.terminate_process_workers([running, unstarted])
    assert [record.leader_pid for record in result.workers] == [running.pid, None]
    assert live_members(running.pid) == []


def test_what_is_no_running_worker_stops_a_cleanup_before_any_signal(own_worker):
    worker = own_worker(time.sleep, 60)
    worker.start()
    closed = multiprocessing.get_context("fork").Process(target=os.getpid)
    closed.start()
    closed.join()
    closed.close()
    for stranger, error in [(closed, ValueError), ("worker", ProcessCleanupError)]:
        retained = [worker, stranger]
        with pytest.raises(error, match="process object is closed|unsupported .* target: str"):
            tarnwick._retry_retained_worker_processes(retained)
        assert retained == [worker, stranger]
        assert len(live_members(worker.pid)) == 2


def test_a_copied_facade_stands_for_the_same_process(own_worker):
    worker = own_worker(time.sleep, 60)
    assert copy.copy(worker)._process is worker._process
    assert worker.daemon is False
    with pytest.raises(AttributeError, match="no attribute 'colour'"):
        _ = worker.colour


def test_locks_are_taken_by_pid_and_released_when_one_cannot_be():
    log = []

    def worker(pid):
        def acquire():
            if pid is None:
                raise KeyboardInterrupt
            log.append(("acquire", pid))

        lock = SimpleNamespace(acquire=acquire, release=lambda: log.append(("release", pid)))
        authority = tarnwick._ProcessCleanupAuthority(None, process_pid=pid, lock=lock)
        return SimpleNamespace(_quillmere_process_cleanup_authority=authority)

    workers = [worker(30), worker(None), worker(7)]
    with (
        pytest.raises(KeyboardInterrupt),
        tarnwick._locked_process_cleanup_authorities([*workers, *workers]),
    ):
        pytest.fail("entered without all locks")
    assert log == [("acquire", 7), ("acquire", 30), ("release", 30), ("release", 7)]


def test_a_worker_may_get_its_pid_while_locks_are_taken():
    class Starting(tarnwick._ProcessCleanupAuthority):
        process_pid = property(lambda self: random.choice([None, *range(9)]), lambda *_: None)

    workers = [SimpleNamespace(_quillmere_process_cleanup_authority=Starting(0)) for _ in range(99)]
    for _ in range(20):
        with tarnwick._locked_process_cleanup_authorities(workers) as authorities:
            assert len(set(map(id, authorities))) == 99
