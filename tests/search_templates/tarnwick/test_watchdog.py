"""A candidate that overruns its budget is killed with all that it has started."""

import logging
import os
import signal
import subprocess
from types import SimpleNamespace

import pytest
from processes import alive, children, in_child, wait_until

from quillmere.search_templates import tarnwick


@pytest.fixture(params=["timers", "forked"])
def work(request, monkeypatch):
    """Evaluate candidates in a worker of their own; return how it ended."""
    if request.param == "forked":  # a replaced ``os.fork`` has to be called
        fork = os.fork
        monkeypatch.setattr(os, "fork", lambda: fork())

    def run(simulate, *, budget=60, count=1):
        jobs = iter([*((i, 0, (i, None, {})) for i in range(count)), None])
        queue = SimpleNamespace(get=lambda: next(jobs), put=lambda message: None)
        return in_child(lambda: tarnwick._worker_main(queue, queue, simulate, budget))

    return run


@pytest.mark.parametrize("leads_group", [True, False])
def test_an_overrun_ends_the_worker_and_the_group_it_leads(work, leads_group):
    read_end, write_end = os.pipe()

    def overrun(candidate):
        helper = subprocess.Popen(["sleep", "60"], process_group=None if leads_group else 0)
        if not leads_group:
            os.setpgid(0, helper.pid)
        os.write(write_end, b"%d" % helper.pid)
        while True:
            pass

    assert work(overrun, budget="0.5") == -signal.SIGKILL
    helper = int(os.read(read_end, 20))
    os.close(read_end)
    os.close(write_end)
    if leads_group:
        wait_until(lambda: not alive(helper))
    else:
        assert alive(helper)
        os.kill(helper, signal.SIGKILL)


def test_a_started_watchdog_is_a_child_and_a_stopped_one_is_gone_even_if_it_does_not_obey():
    def stop_it():
        for freeze in (False, True):
            watchdog = tarnwick._start_worker_watchdog(60)
            assert os.waitpid(watchdog, os.WNOHANG) == (0, 0)
            if freeze:
                os.kill(watchdog, signal.SIGSTOP)
            tarnwick._stop_worker_watchdog(watchdog)
            assert not os.path.exists(f"/proc/{watchdog}")
        tarnwick._stop_worker_watchdog(watchdog)  # collected already: nothing to do

    assert in_child(stop_it) == 0


def test_what_a_candidate_does_to_signals_and_watchdogs_does_not_reach_the_next(work):
    def simulate(candidate):
        signal.signal(signal.SIGTERM, lambda *_: os._exit(9))
        for watchdog in children():
            os.kill(watchdog, signal.SIGSTOP)

    assert work(simulate, count=5) == 0


@pytest.mark.parametrize("work", ["timers"], indirect=True)
def test_a_candidate_cannot_get_rid_of_its_limit(work):
    def simulate(candidate):
        for child in children():
            os.kill(child, signal.SIGKILL)
        signal.pthread_sigmask(signal.SIG_BLOCK, signal.valid_signals())
        os.kill(os.getpid(), signal.SIGSTOP)

    assert work(simulate, budget=0.2) == -signal.SIGKILL


def test_without_a_usable_budget_there_is_no_watchdog():
    assert [tarnwick._start_worker_watchdog(budget) for budget in (None, "soon", 10**400)] == [
        None
    ] * 3
    tarnwick._stop_worker_watchdog(None)


@pytest.mark.parametrize("work", ["forked"], indirect=True)
def test_a_watchdog_does_not_outlive_its_worker(work):
    read_end, write_end = os.pipe()

    def die_at_once(candidate):
        os.write(write_end, b"%d " % children()[0])
        os.kill(os.getpid(), signal.SIGKILL)

    for _ in range(20):
        assert work(die_at_once) == -signal.SIGKILL
    watchdogs = os.read(read_end, 1000).split()
    os.close(read_end)
    os.close(write_end)
    assert len(watchdogs) == 20
    wait_until(lambda: not any(alive(int(pid)) for pid in watchdogs))


def test_a_parent_death_signal_that_cannot_be_set_is_logged(caplog, monkeypatch):
    monkeypatch.setattr(os, "getppid", lambda: 2)  # in a container it may be 0 or 1
    assert in_child(lambda: tarnwick._set_parent_death_signal() or os._exit(2)) == 0
    with caplog.at_level(logging.WARNING):
        assert tarnwick._set_parent_death_signal(4096) is False
        monkeypatch.setattr(tarnwick.ctypes, "CDLL", lambda *_, **__: object())
        assert tarnwick._set_parent_death_signal() is False
    assert [record.getMessage() for record in caplog.records] == [
        "Could not configure parent-death signal: errno=22",
        "Could not configure parent-death signal: 'object' object has no attribute 'prctl'",
    ]
