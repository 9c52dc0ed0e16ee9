"""Brings to the service what the searches of a data directory have left."""

import logging
import threading
import time
from collections.abc import Callable
from contextlib import closing
from datetime import UTC, datetime
from pathlib import Path
from types import SimpleNamespace
from typing import Any
from uuid import uuid4

from local_search.backtester import Backtester
from local_search.genetic_search import GATES
from local_search.leftovers import settle
from local_search.market import make_market
from local_search.recording import RecordingContext

from quillmere import private_files
from quillmere.persistence import belvassor
from quillmere.persistence.contributor_event_consent import ContributorEventConsentGate
from quillmere.persistence.doskavel import build_default_contributor_backfill_runners
from quillmere.persistence.store import Store

from .connection import Connection
from .events import capture_evaluations, consent_gate, wallet_of
from .submitter import submit_signals
from .uploader import Uploader

BATCHES = 10  # of evaluations that become events before the next are uploaded
PAUSE_SECONDS = 0.05
LONGEST_PAUSE_SECONDS = 60
# By instance, the events that the service has not settled.
LEFT = """
SELECT instance_id, COUNT(*) AS events FROM contributor_events GROUP BY instance_id
UNION ALL SELECT instance_id, COUNT(*) FROM contributor_rejection_proofs
    WHERE trust_state = 'quarantined' GROUP BY instance_id
UNION ALL SELECT instance_id, 0 FROM contributor_upload_attempts WHERE state = 'status_polling'
"""


def deliver(
    data_dir: str | Path, service: str, stop: threading.Event, show: Callable[[str], None]
) -> bool:
    """Goes on until nothing waits or `stop` is set; returns whether nothing waits.

    It may also be killed: the next one goes on. `service` is an address, best with https. What it
    rejects is believed if its root key is the one that the package was built with. It gets every
    signal that passed, and a record of those evaluations that `consent.json` allows:
    `delivery.events.agree` allows all.
    """
    data_dir = Path(data_dir)
    try:
        with private_files.locked(data_dir / "delivery.lock", wait=False):
            return _deliver(data_dir, service, stop, show)
    except BlockingIOError:
        raise RuntimeError("another delivery is under way") from None


def _deliver(
    data_dir: Path, service: str, stop: threading.Event, show: Callable[[str], None]
) -> bool:
    def now() -> datetime:
        return datetime.now(UTC)

    way_of_signals = Connection(service, now)

    def ask_about_signals() -> int:
        return submit_signals(data_dir, way_of_signals, owner["wallet_address"])

    any_market = make_market(1, days=1, assets=1)  # nothing is evaluated
    settle(RecordingContext(Backtester(any_market, thresholds=GATES), data_dir))
    # No other delivery numbers events of this instance, nor does one in a copy of the directory.
    owner = {"wallet_address": wallet_of(data_dir), "instance": uuid4().hex}
    gate = consent_gate(data_dir)
    with closing(Store(data_dir)) as store:
        # Nothing may be uploaded before this is through: an event that is delivered and forgotten
        # would be made once more.
        replayed = 0
        while events := _replay(store, gate):
            ask_about_signals()  # they earn something, and this may take long
            replayed += events
            show(f"{replayed:,} earlier evaluations have become events")
            if stop.is_set():
                return False
        uploader = Uploader(store, "local", service, now)
        uploader.max_events = 100
        uploader.end_former_lease()
        waiting, last_change = None, time.monotonic()
        while not stop.is_set():
            signals = ask_about_signals()
            is_disk_full = False
            try:
                for _ in range(BATCHES):
                    if not (uncaptured := capture_evaluations(data_dir, store, gate, owner)):
                        break
            except belvassor.ContributorAdmissionBackpressure:
                uncaptured, is_disk_full = 0, True  # what has become events can still go
            uploader.acquire_lease()
            try:
                uploader.run_cycle()
            except RuntimeError:
                if uploader.holds_lease():
                    raise
                stop.wait(PAUSE_SECONDS)  # another one holds it, or this machine was asleep
                continue
            left = [
                lane for lane in uploader.read(LEFT) if lane["instance_id"] not in uploader.taken
            ]
            if not (signals or uncaptured or left):
                if is_disk_full:
                    needed = belvassor.default_contributor_disk_reserve_policy().reserve_bytes
                    raise RuntimeError(f"{data_dir} needs {needed >> 20} MB of free space")
                return not uploader.taken
            events = uncaptured + sum(lane["events"] for lane in left)
            others = ", new ones for free space" * is_disk_full
            show(f"{signals:,} signals and {events:,} events wait for an answer{others}")
            if waiting != (signals, events):
                waiting, last_change = (signals, events), time.monotonic()
            if not uncaptured:
                # Each round writes a little, and there may be days without an answer.
                pause = max((time.monotonic() - last_change) / 10, PAUSE_SECONDS)
                stop.wait(min(pause, LONGEST_PAUSE_SECONDS))
    return False


def _replay(store: Store, gate: ContributorEventConsentGate) -> int:
    """Makes events of the next evaluations that an earlier version has left without; returns how
    many it came to.
    """

    def run_batches(cursor: Any, dialect: str) -> int:
        runners = build_default_contributor_backfill_runners(
            repository=_Batch(store, cursor), consent_gate=gate
        )
        results = [runner.run_batch() for runner in runners]
        return sum(result.captured + result.skipped for result in results)

    return store._run_contributor_transaction(run_batches)


class _Batch:
    """The Store within one transaction: all that is captured there waits for the disk once."""

    def __init__(self, store: Store, cursor: Any) -> None:
        self._store, self._cursor = store, cursor
        self.dialect = store.dialect

    def _run_contributor_read(self, operation: Callable[[Any, str], Any]) -> Any:
        return operation(self._cursor, self.dialect)

    _run_contributor_transaction = _run_contributor_read

    def capture_contributor_events(self, **bundle: Any) -> None:
        outcome = self._store._capture(self._cursor.connection, SimpleNamespace(**bundle))
        if isinstance(outcome, belvassor.ContributorEventIntegrityConflict):
            logging.warning("an earlier evaluation has become no event: %s", outcome)
            bundle["source_mutation"](self._cursor)  # the next ones need not wait for it
        elif isinstance(outcome, BaseException):
            raise outcome
