"""What holds for all tests."""

import os
import signal
import threading
import time
from contextlib import suppress

import pytest

# A shell lets its background jobs ignore interrupts, and some tests wait for one.
signal.signal(signal.SIGINT, signal.default_int_handler)


def _other_threads_sleep():
    own = str(threading.get_native_id())
    for thread in os.listdir("/proc/self/task"):
        with suppress(OSError):  # it has ended meanwhile
            if thread != own:
                with open(f"/proc/self/task/{thread}/stat") as file:
                    if file.read().rpartition(")")[2].split()[0] != "S":
                        return False
    return True


def _wait_until_other_threads_sleep():
    deadline = time.monotonic() + 1.0
    # Twice, since a look lets those that wait for the interpreter go on.
    while not (_other_threads_sleep() and _other_threads_sleep()) and time.monotonic() < deadline:
        time.sleep(0.0005)


# The sanitizers' allocator does not get its locks ready for a fork. A child made while a thread
# held one, which every thread does as it ends, would wait for it for ever.
if "libasan" in os.environ.get("LD_PRELOAD", ""):
    os.register_at_fork(before=_wait_until_other_threads_sleep)


@pytest.fixture
def hang():
    """A collaborator that does not return, while somebody presses Ctrl-C again and again."""
    raised, returned = [], []

    def raise_once(*_):
        if not raised:
            raised.append(True)
            raise TimeoutError  # which an ordinary error might pass for

    def hang(*_, **__):
        signal.setitimer(signal.ITIMER_REAL, 0.1, 0.1)
        threading.Event().wait(20)
        returned.append(True)

    before = signal.signal(signal.SIGALRM, raise_once)
    yield hang
    signal.setitimer(signal.ITIMER_REAL, 0)
    signal.signal(signal.SIGALRM, before)
    assert raised and not returned


@pytest.fixture
def alarm():
    """An alarm that bounds a call: its handler raises."""

    def ring(*_):
        raise TimeoutError

    before = signal.signal(signal.SIGALRM, ring)
    yield
    signal.signal(signal.SIGALRM, before)
