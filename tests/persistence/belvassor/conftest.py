"""Uploaders that tests drive call by call, at times of their choice."""

import signal
import threading
from datetime import UTC, datetime, timedelta

import pytest
from contributor_service import ContributorService
from delivery.uploader import Uploader

from quillmere.persistence import ambrecott, belvassor


class Clock:
    seconds = 0

    def __call__(self):
        return datetime(2026, 2, 1, tzinfo=UTC) + timedelta(seconds=self.seconds)


@pytest.fixture
def service(monkeypatch):
    service = ContributorService()
    root = service.signing.root_text
    monkeypatch.setattr(ambrecott, "RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL", root)
    yield service
    service.close()


@pytest.fixture
def raise_by_signal():
    """Sends a signal whose handler raises a TimeoutError, as alarms do that bound a program."""

    def handle(number, frame):
        raise TimeoutError

    former = signal.signal(signal.SIGUSR1, handle)
    yield lambda: signal.raise_signal(signal.SIGUSR1)
    signal.signal(signal.SIGUSR1, former)


@pytest.fixture
def before_statement(monkeypatch):
    """Lets another process do a whole step before the next statement with that number, from 1."""
    execute = belvassor._execute

    def arrange(number, step):
        asking = threading.current_thread()
        asked = []

        def watched(*call):
            if threading.current_thread() is asking:
                asked.append(call)
                if len(asked) == number:
                    other = threading.Thread(target=step)
                    other.start()
                    other.join(60)
            return execute(*call)

        monkeypatch.setattr(belvassor, "_execute", watched)

    return arrange


@pytest.fixture
def clock():
    return Clock()


@pytest.fixture
def uploader(store, service, clock):
    """One that holds the lease."""
    uploader = Uploader(store, "directory", service.address, clock)
    uploader.acquire_lease()
    return uploader
