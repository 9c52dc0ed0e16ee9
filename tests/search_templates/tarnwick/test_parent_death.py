"""Whoever evaluates candidates may be killed; what it has started goes with it."""

import os
import signal
import subprocess
import time
from contextlib import suppress

import pytest
from processes import alive, live_members, wait_until

from quillmere.search_templates import tarnwick


def ignore_being_asked():
    signal.signal(signal.SIGTERM, signal.SIG_IGN)


@pytest.mark.parametrize("has_asked", [False, True])
def test_nothing_survives_the_parent(start_worker, has_asked):
    """It may also be killed while it ends its workers."""
    read_end, write_end = os.pipe()

    def simulate(candidate):
        subprocess.Popen(["sleep", "60"], preexec_fn=ignore_being_asked)
        os.write(write_end, b"%d " % os.getpid())
        time.sleep(60)

    parent = os.fork()
    if parent == 0:
        try:
            for _ in range(3):
                worker = start_worker(simulate, owned=True)
                worker.jobs.put((0, 0, (0, "graph", {})))
            signal.pause()
        finally:
            os._exit(1)
    os.close(write_end)
    try:
        groups = []
        while len(groups) < 3:
            running = os.read(read_end, 100).split()
            assert running, "the parent ended early"
            groups += map(int, running)
        # Each group has a worker, its anchor and the candidate's program.
        assert [len(live_members(group)) for group in groups] == [3, 3, 3]
    finally:
        os.close(read_end)
        if has_asked:
            for group in groups:
                os.killpg(group, signal.SIGTERM)
        os.kill(parent, signal.SIGKILL)
        os.waitpid(parent, 0)
    wait_until(lambda: not any(map(live_members, groups)))


def test_a_worker_that_has_lost_its_parent_before_it_begins_ends(start_worker, monkeypatch):
    read_end, write_end = os.pipe()
    parent = os.fork()
    if parent == 0:
        try:
            maker = os.getpid()

            def begin_late():
                os.write(write_end, b"%d" % os.getpid())
                wait_until(lambda: os.getppid() != maker)

            monkeypatch.setattr(tarnwick, "_restore_worker_signal_defaults", begin_late)
            start_worker(id)
            signal.pause()
        finally:
            os._exit(1)
    os.close(write_end)
    worker = int(os.read(read_end, 20))
    os.close(read_end)
    os.kill(parent, signal.SIGKILL)
    os.waitpid(parent, 0)
    try:
        wait_until(lambda: not alive(worker))
    finally:
        with suppress(ProcessLookupError):
            os.kill(worker, signal.SIGKILL)


def test_nothing_survives_parents_that_are_killed_while_they_start_pools(evaluate):
    tarnwick._verify_process_group_anchor_capability()
    parents = []
    for moment in range(20):
        parents.append(os.fork())
        if parents[-1] == 0:
            try:
                os.setsid()
                while True:
                    evaluate(range(4), id, n_jobs=4)
            finally:
                os._exit(1)
        time.sleep(0.003 * moment)
        os.kill(parents[-1], signal.SIGKILL)
        os.waitpid(parents[-1], 0)

    def survivors():
        return [pid for parent in parents for pid in live_members(parent, os.getsid)]

    try:
        wait_until(lambda: not survivors())
    finally:
        for pid in survivors():
            os.kill(pid, signal.SIGKILL)
