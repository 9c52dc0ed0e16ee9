"""A candidate that overruns its budget is killed with all that it has started."""

import logging
import os
import signal
import subprocess

import pytest
from processes import alive, in_child, wait_until

from quillmere.search_templates import tarnwick


@pytest.fixture(autouse=True, params=["own kind of process", "forked"])
def kind_of_watchdog(request, monkeypatch):
    """A replaced ``os.fork`` has to be called, so it keeps the watchdog an ordinary process."""
    if request.param == "forked":
        fork = os.fork
        monkeypatch.setattr(os, "fork", lambda: fork())


@pytest.mark.parametrize("leads_group", [True, False])
def test_an_overrun_ends_the_worker_and_the_group_it_leads(leads_group):
    read_end, write_end = os.pipe()

    def overrun():
        if leads_group:
            tarnwick._start_owned_process_group()
        helper = subprocess.Popen(["sleep", "60"])
        os.write(write_end, b"%d" % helper.pid)
        tarnwick._start_worker_watchdog("0.05")
        while True:
            pass

    assert in_child(overrun) == -signal.SIGKILL
    helper = int(os.read(read_end, 20))
    os.close(read_end)
    os.close(write_end)
    if leads_group:
        wait_until(lambda: not alive(helper))
    else:
        assert alive(helper)
        os.kill(helper, signal.SIGKILL)


def test_a_stopped_watchdog_is_gone_even_if_it_does_not_obey():
    def stop_it():
        for freeze in (False, True):
            watchdog = tarnwick._start_worker_watchdog(60)
            if freeze:
                os.kill(watchdog, signal.SIGSTOP)
            tarnwick._stop_worker_watchdog(watchdog)
            assert not os.path.exists(f"/proc/{watchdog}")
        tarnwick._stop_worker_watchdog(watchdog)  # collected already: nothing to do

    assert in_child(stop_it) == 0


def test_signal_handlers_of_a_candidate_do_not_run_for_its_watchdog():
    def stop_it():
        signal.signal(signal.SIGTERM, lambda *_: os._exit(9))
        for _ in range(5):
            watchdog = tarnwick._start_worker_watchdog(60)
            tarnwick._stop_worker_watchdog(watchdog)

    assert in_child(stop_it) == 0


def test_without_a_usable_budget_there_is_no_watchdog():
    assert [tarnwick._start_worker_watchdog(budget) for budget in (None, "soon", 10**400)] == [
        None
    ] * 3
    tarnwick._stop_worker_watchdog(None)


def test_a_watchdog_does_not_outlive_its_worker():
    read_end, write_end = os.pipe()

    def die_at_once():
        os.write(write_end, b"%d " % tarnwick._start_worker_watchdog(60))
        os.kill(os.getpid(), signal.SIGKILL)

    for _ in range(20):
        assert in_child(die_at_once) == -signal.SIGKILL
    watchdogs = os.read(read_end, 1000).split()
    os.close(read_end)
    os.close(write_end)
    wait_until(lambda: not any(alive(int(pid)) for pid in watchdogs))


def test_a_parent_death_signal_that_cannot_be_set_is_logged(caplog, monkeypatch):
    assert in_child(lambda: tarnwick._set_parent_death_signal() or os._exit(2)) == 0
    with caplog.at_level(logging.WARNING):
        assert tarnwick._set_parent_death_signal(4096) is False
        monkeypatch.setattr(tarnwick.ctypes, "CDLL", lambda *_, **__: object())
        assert tarnwick._set_parent_death_signal() is False
    assert [record.getMessage() for record in caplog.records] == [
        "Could not configure parent-death signal: errno=22",
        "Could not configure parent-death signal: 'object' object has no attribute 'prctl'",
    ]
