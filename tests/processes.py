"""What tests ask of the processes that they start."""

import gc
import os
import subprocess
import sys
import time
import traceback
from contextlib import contextmanager, suppress


def read_stat(pid):
    """State and process group of a process."""
    with open(f"/proc/{pid}/stat") as file:
        state, _, group = file.read().rpartition(")")[2].split()[:3]
    return state, int(group)


def alive(pid):
    """Whether a process exists and does not only wait to be reaped."""
    with suppress(OSError):
        return read_stat(pid)[0] not in "ZXx"
    return False


def live_members(group, group_of=os.getpgid):
    """The processes in a group that are alive; with `os.getsid`, those in a session."""
    members = []
    for pid in map(int, filter(str.isdecimal, os.listdir("/proc"))):
        with suppress(OSError):
            if group_of(pid) == group and alive(pid):
                members.append(pid)
    return members


def children():
    """The children of this process, also those that have ended and are not collected."""
    with open(f"/proc/self/task/{os.getpid()}/children") as file:
        return list(map(int, file.read().split()))


def wait_until(condition, seconds=10):
    deadline = time.monotonic() + seconds
    while not condition():
        assert time.monotonic() < deadline, "waited in vain"
        time.sleep(0.005)


@contextmanager
def programs():
    """Starts Python programs, each by its arguments, and ends those that are left."""
    processes = []

    def start(*arguments, **options):
        process = subprocess.Popen(
            [sys.executable, *map(str, arguments)],
            env=os.environ | {"PYTHONPATH": os.pathsep.join(sys.path)},
            stdout=subprocess.PIPE,
            stderr=subprocess.PIPE,
            text=True,
            **options,
        )
        processes.append(process)
        return process

    try:
        yield start
    finally:
        for process in processes:
            process.kill()
            process.communicate()


def in_child(action):
    """Run ``action`` in a forked process; return its exit status, which is 0 when it returned."""
    pid = os.fork()
    if pid == 0:
        status = 1
        try:
            action()
            status = 0
        except BaseException:
            traceback.print_exc()
        finally:
            os._exit(status)
    return os.waitstatus_to_exitcode(os.waitpid(pid, 0)[1])


def open_files():
    """What the descriptors of this process lead to, except the one that lists them."""
    gc.collect()  # which closes what earlier tests have left, at any moment
    found = set()
    for descriptor in os.listdir("/proc/self/fd"):
        with suppress(OSError):
            found.add(os.readlink(f"/proc/self/fd/{descriptor}"))
    return found


def leave_from_many(count, leave):
    """For a program's last line: forked processes call ``leave(number)`` and end with the program.

    Whatever threads they have then are still alive. Each must end well.
    """
    running = []
    for number in range(count):
        child = os.fork()
        if child == 0:
            leave(number)
            return
        running.append(child)
        if len(running) == 4 or number == count - 1:
            statuses = [os.waitpid(child, 0)[1] for child in running]
            assert not any(statuses), statuses
            running = []
