"""What holds for all tests."""

import signal
import threading

import pytest

# A shell lets its background jobs ignore interrupts, and some tests wait for one.
signal.signal(signal.SIGINT, signal.default_int_handler)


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
