"""Brings to the service what the searches of a data directory have left."""

import json
import sqlite3
import threading
from collections.abc import Callable
from contextlib import closing
from datetime import UTC, datetime
from pathlib import Path

from connection import Connection, pause
from local_search.backtester import Backtester
from local_search.events import agree, alone, capture_evaluations, owner_of
from local_search.genetic_search import GATES
from local_search.leftovers import settle
from local_search.market import make_market
from local_search.recording import RecordingContext
from submitter import submit_signals
from uploader import Uploader

from quillmere import private_files
from quillmere.persistence import belvassor
from quillmere.persistence.contributor_events import prepare_contributor_event
from quillmere.persistence.doskavel import build_default_contributor_backfill_runners
from quillmere.persistence.store import Store

PAUSE_SECONDS = 0.05
LEFT = """
SELECT (SELECT COUNT(*) FROM contributor_events)
    + (SELECT COUNT(*) FROM contributor_rejection_proofs WHERE trust_state = 'quarantined'),
    (SELECT COUNT(*) FROM contributor_upload_attempts WHERE state = 'status_polling')
"""
LEFT_TO_REPLAY = """
SELECT COUNT(*) FROM signal_evaluations WHERE contributor_source_id > (
    SELECT COALESCE(MAX(last_source_sort_key), '') FROM contributor_backfill_checkpoints
    WHERE source_family = 'signal_evaluations'
)
"""
OF_LANE = "wallet_address = :wallet AND instance_id = :instance"
TAKEN = f"{OF_LANE} AND instance_sequence >= :number"
FORGET_TAKEN = (
    f"""
    DELETE FROM contributor_event_outbox
    WHERE event_id IN (SELECT event_id FROM contributor_events WHERE {TAKEN})
    """,
    f"DELETE FROM contributor_events WHERE {TAKEN}",
    f"DELETE FROM contributor_quarantined_rejections WHERE {TAKEN}",
    f"""
    UPDATE contributor_upload_attempts SET sequence_end = :number - 1
    WHERE {OF_LANE} AND sequence_end >= :number
    """,
    f"UPDATE contributor_event_sequences SET next_sequence = :number WHERE {OF_LANE}",
)


def deliver(
    data_dir: str | Path, service: str, stop: threading.Event, show: Callable[[str], None]
) -> bool:
    """Goes on until nothing waits or `stop` is set; returns whether nothing waits.

    It may also be killed: the next one goes on. `service` is an address, best with https. What it
    rejects is believed if its root key is the one that the package was built with.
    """
    if not service.startswith(("https://", "http://")):
        raise ValueError(f"{service} does not begin with https:// or http://")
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
        return submit_signals(data_dir, way_of_signals)

    consent_gate = agree(data_dir)
    any_market = make_market(1, days=1, assets=1)  # nothing is evaluated
    settle(RecordingContext(Backtester(any_market, thresholds=GATES), data_dir))
    ask_about_signals()  # they earn something, and what follows may take long
    while not stop.is_set() and (left := capture_evaluations(data_dir)):
        show(f"{left:,} evaluations are still to be taken over")
        ask_about_signals()
    with closing(Store(data_dir)) as store:
        uploader = Uploader(store, "local", service, now)
        uploader.max_events = 100
        # What was evaluated before the contributor agreed. Nothing may be uploaded before that is
        # through: an event that is delivered and forgotten would be made once more.
        together = _Together(store)
        for runner in build_default_contributor_backfill_runners(
            repository=together, consent_gate=consent_gate
        ):
            while not stop.is_set():
                with alone(data_dir):  # what a search captures meanwhile might be passed over
                    is_done = runner.run_batch().completed
                    together.commit()
                if is_done:
                    break
                ((left,),) = uploader.read(LEFT_TO_REPLAY)
                show(f"{left:,} earlier evaluations are still to become events")
                ask_about_signals()
        uploader.end_former_lease()
        copies = 0
        while not stop.is_set():
            signals = ask_about_signals()
            if uploader.epoch is None or not uploader.holds_lease():
                uploader.acquire_lease()
            try:
                uploader.run_cycle()
            except RuntimeError:
                if uploader.holds_lease():
                    raise
                stop.wait(PAUSE_SECONDS)  # another one holds it, or this machine was asleep
                continue
            if uploader.taken:
                _renumber(store, data_dir, *uploader.taken)
                copies += 1
                stop.wait(pause(copies))  # ever longer: the service may say so without end
            ((events, attempts),) = uploader.read(LEFT)
            if not signals and not events and not attempts:
                return True
            show(f"{signals:,} signals and {events:,} events wait for an answer")
            stop.wait(PAUSE_SECONDS)
    return False


class _Together:
    """The Store, but what a batch captures is committed at once: each by itself would wait for the
    disk, and for others that might join it.
    """

    def __init__(self, store: Store) -> None:
        self._store = store
        self._captures = []
        self.dialect = store.dialect
        self._run_contributor_read = store._run_contributor_read

    def capture_contributor_events(self, **capture) -> None:
        self._captures.append(capture)

    def _run_contributor_transaction(self, operation) -> None:
        self.commit()
        self._store._run_contributor_transaction(operation)

    def commit(self) -> None:
        captures, self._captures = self._captures, []
        if captures:
            self._store.capture_contributor_events(
                source_mutation=lambda cursor: [one["source_mutation"](cursor) for one in captures],
                prepared_events=tuple(
                    event for one in captures for event in one["prepared_events"]
                ),
            )


def _renumber(store: Store, data_dir: Path, wallet: str, lost: str, number: int) -> None:
    """The directory was copied or restored, and another one has used the numbers from this one on. What
    has them here gets new ones, of an instance that nobody else has.
    """
    lane = {"wallet": wallet, "instance": lost, "number": number}

    def renumber(cursor: sqlite3.Cursor, dialect: str) -> None:
        for row in cursor.connection.execute(
            "SELECT event_type, event_schema_version, wallet_address, occurred_at_utc,"
            " source_record_type, source_record_id, final_envelope_bytes"
            f" FROM contributor_events WHERE {TAKEN} ORDER BY instance_sequence",
            lane,
        ):
            event = dict(row)
            payload = json.loads(event.pop("final_envelope_bytes"))["payload"]
            event = prepare_contributor_event(**event, instance_id=instance, payload=payload)
            belvassor.persist_prepared_events(cursor, dialect=dialect, prepared_events=(event,))
        for statement in FORGET_TAKEN:
            cursor.execute(statement, lane)

    with alone(data_dir):  # what is captured from now on has the new instance, too
        instance = owner_of(data_dir, lost)["instance"]
        store._run_contributor_transaction(renumber)
