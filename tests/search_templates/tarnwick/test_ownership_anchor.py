"""The anchor keeps a worker's group id taken, and never outlives the process that it belongs to."""

import multiprocessing
import os
import signal
import subprocess
import sys
from multiprocessing.connection import wait
from pathlib import Path
from types import SimpleNamespace

import pytest

from quillmere.search_templates import tarnwick

# An event queue like macOS's, as far as the anchor uses it: the parent's exit is seen on its standard input.
KQUEUE = """
import os, select, sys
select.KQ_FILTER_PROC = select.KQ_EV_ADD = select.KQ_EV_ENABLE = select.KQ_NOTE_EXIT = 0
select.kevent = lambda *event: event
class kqueue:
    def control(self, changes, max_events, timeout=None):
        return changes is None and not os.read(0, 1) and [1]
select.kqueue = kqueue
exec(sys.argv.pop(1))
"""


def program_arguments(ready_fd, parent_pid):
    return [
        str(int(number))
        for number in (ready_fd, parent_pid, 1, signal.SIGKILL, signal.SIGTERM, signal.SIGINT)
    ]


def test_program_for_each_platform(monkeypatch):
    linux, darwin = (
        tarnwick._PROCESS_GROUP_ANCHOR_PROGRAM,
        tarnwick._PROCESS_GROUP_ANCHOR_PROGRAM_DARWIN,
    )
    assert (len(linux), linux.count("\n")) == (893, 29)
    assert (len(darwin), darwin.count("\n")) == (1084, 40)

    assert tarnwick._select_process_group_anchor_program() == linux
    monkeypatch.setattr(sys, "platform", "darwin")
    assert tarnwick._select_process_group_anchor_program() == darwin


NATIVE_ANCHOR = Path(tarnwick.__file__).with_name("tarnwick_anchor")


@pytest.mark.parametrize("executable", [sys.executable, NATIVE_ANCHOR])
def test_anchor_refuses_a_parent_that_is_not_its_own(executable):
    read_end, write_end = os.pipe()
    program = tarnwick._PROCESS_GROUP_ANCHOR_PROGRAM
    command = [
        sys.executable,
        "-I",
        "-S",
        "-c",
        program,
        *program_arguments(write_end, os.getppid()),
    ]
    refused = subprocess.run(command, executable=executable, pass_fds=[write_end], timeout=30)
    assert refused.returncode == 1
    os.close(write_end)
    assert os.read(read_end, 1) == b""
    os.close(read_end)


def test_macos_anchor_ends_its_group_with_its_parent():
    read_end, write_end = os.pipe()
    program = tarnwick._PROCESS_GROUP_ANCHOR_PROGRAM_DARWIN
    anchor = subprocess.Popen(
        [sys.executable, "-c", KQUEUE, program, *program_arguments(write_end, os.getpid())],
        stdin=subprocess.PIPE,
        pass_fds=[write_end],
        process_group=0,
    )
    os.close(write_end)
    member = subprocess.Popen([sys.executable, "-c", "while True: pass"], process_group=anchor.pid)
    try:
        assert os.read(read_end, 2) == b"1"
        assert anchor.poll() is None
        anchor.stdin.close()
        assert (anchor.wait(30), member.wait(30)) == (-9, -9)
    finally:
        os.close(read_end)
        anchor.kill()
        member.kill()


@pytest.fixture
def worker():
    """A running process with what the capture asks of a worker."""
    process = multiprocessing.get_context("fork").Process(target=signal.pause, name="worker")
    process.start()
    authority = SimpleNamespace(owned_process_group=None, anchor_process=None)
    process._cleanup_authority = authority
    yield process
    if authority.anchor_process:
        authority.anchor_process.kill()
        authority.anchor_process.join()
    process.kill()
    process.join()


def choose_in_another_way(monkeypatch):
    program = tarnwick._PROCESS_GROUP_ANCHOR_PROGRAM
    monkeypatch.setattr(tarnwick, "_select_process_group_anchor_program", lambda: program)


def change_program(monkeypatch):
    program = "# mine\n" + tarnwick._PROCESS_GROUP_ANCHOR_PROGRAM
    monkeypatch.setattr(tarnwick, "_PROCESS_GROUP_ANCHOR_PROGRAM", program)


def start_in_another_way(monkeypatch):
    start = subprocess.Popen
    monkeypatch.setattr(subprocess, "Popen", lambda *command, **options: start(*command, **options))


def forbid_programs(monkeypatch):
    monkeypatch.setattr(tarnwick, "__file__", "/proc/self/status/tarnwick.so")


@pytest.mark.parametrize(
    ("prepare", "executable"),
    [
        (lambda monkeypatch: None, NATIVE_ANCHOR),
        (choose_in_another_way, Path(sys.executable)),
        (change_program, Path(sys.executable)),
        (start_in_another_way, Path(sys.executable)),
        (forbid_programs, Path(sys.executable)),
    ],
    ids=[
        "native",
        "chosen by a caller",
        "written by a caller",
        "started by a caller",
        "nothing may run there",
    ],
)
def test_captured_worker_leads_a_group_pinned_by_its_anchor(
    worker, monkeypatch, prepare, executable
):
    prepare(monkeypatch)
    group = tarnwick._capture_managed_process_group(worker, start_anchor=True)

    anchor = worker._cleanup_authority.anchor_process
    assert worker._cleanup_authority.owned_process_group is group
    assert (group.leader_pid, group.anchor_pid) == (worker.pid, anchor.pid)
    assert Path(f"/proc/{anchor.pid}/exe").samefile(executable)
    assert os.getpgid(worker.pid) == os.getpgid(anchor.pid) == worker.pid
    assert tarnwick._owned_process_group_identity_is_current(worker, group) is True
    assert tarnwick._capture_managed_process_group(worker, start_anchor=True) is group

    anchor.join(0)
    assert not anchor.terminal_observed
    with pytest.raises(ValueError, match="ownership anchor is still alive"):
        anchor.close()
    sentinel = anchor.sentinel
    anchor.kill()
    assert wait([sentinel], timeout=30) == [sentinel]
    assert os.getpgid(anchor.pid) == worker.pid  # ended, but not collected: the id stays taken
    anchor.join()
    assert anchor.terminal_observed
    anchor.close()
    with pytest.raises(ValueError, match="pidfd is closed"):
        _ = anchor.sentinel
    assert tarnwick._owned_process_group_identity_is_current(worker, group) is None


def test_preflight_proves_the_host_once(monkeypatch, caplog):
    monkeypatch.setattr(tarnwick, "_ANCHOR_CAPABILITY_VERIFIED", False)
    monkeypatch.setattr(tarnwick, "_PROCESS_GROUP_ANCHOR_PROGRAM", "import os; os._exit(1)")
    with pytest.raises(
        tarnwick.ProcessEvaluationError, match="never reached readiness on linux"
    ) as failure:
        tarnwick._verify_process_group_anchor_capability()
    assert failure.value.terminal_reason == "anchor_capability_unavailable"
    assert [record.getMessage() for record in caplog.records] == [failure.value.detail]

    monkeypatch.undo()
    monkeypatch.setattr(tarnwick, "_ANCHOR_CAPABILITY_VERIFIED", False)
    tarnwick._verify_process_group_anchor_capability()
    monkeypatch.setattr(sys, "executable", "/nowhere/python")
    tarnwick._verify_process_group_anchor_capability()
