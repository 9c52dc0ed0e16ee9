"""A child's end can be waited for on every system, with or without the kernel's process descriptors."""

import logging
import multiprocessing
import os
import signal
import subprocess
import sys
from multiprocessing.connection import wait

import pytest

from quillmere.search_templates import tarnwick


@pytest.fixture
def child():
    process = subprocess.Popen([sys.executable, "-c", "input()"], stdin=subprocess.PIPE)
    yield process
    process.kill()
    process.communicate()


def without_pidfd_open(monkeypatch):
    monkeypatch.delattr(os, "pidfd_open")


def without_kernel_support(monkeypatch):
    without_pidfd_open(monkeypatch)
    monkeypatch.setattr(tarnwick, "_SYS_PIDFD_OPEN", -1)  # the kernel answers: no such call


@pytest.mark.parametrize(
    ("hide", "kind", "reasons"),
    [
        (lambda monkeypatch: None, "pidfd", []),
        (
            without_pidfd_open,
            "pidfd-syscall",
            ["os.pidfd_open is absent on this interpreter build"],
        ),
        (
            without_kernel_support,
            "pid-watcher",
            [
                "os.pidfd_open is absent on this interpreter build; pidfd_open syscall failed (errno=38)"
            ],
        ),
    ],
    ids=["pidfd", "pidfd-syscall", "pid-watcher"],
)
def test_sentinel_becomes_ready_when_the_child_ends(
    child, monkeypatch, caplog, hide, kind, reasons
):
    monkeypatch.setattr(tarnwick, "_DEGRADED_SENTINEL_WARNED", False)
    hide(monkeypatch)

    with caplog.at_level(logging.WARNING):
        sentinel, used = tarnwick._open_process_exit_sentinel(child)
        os.close(tarnwick._open_process_exit_sentinel(child)[0])
    # A process forked meanwhile holds copies of all descriptors, and must not delay the news.
    bystander = multiprocessing.get_context("fork").Process(target=signal.pause)
    bystander.start()
    try:
        assert used == kind
        assert [record.args for record in caplog.records] == [(kind, reason) for reason in reasons]
        assert wait([sentinel], timeout=0) == []
        child.kill()
        assert wait([sentinel], timeout=10) == [sentinel]
        assert child.wait() == -9
    finally:
        bystander.kill()
        bystander.join()
        os.close(sentinel)
