"""Brings to the service what the searches of a data directory have left."""

import json
import threading
from collections.abc import Callable
from contextlib import closing
from dataclasses import asdict
from datetime import UTC, datetime
from pathlib import Path

from connection import Connection
from local_search.backtester import Backtester
from local_search.events import CONSENT_FILE, agree, alone, capture_evaluations, former_consents
from local_search.genetic_search import GATES
from local_search.leftovers import settle
from local_search.market import make_market
from local_search.recording import RecordingContext
from submitter import submit_signals
from uploader import Uploader

from quillmere import private_files
from quillmere.auth_onboarding.identity import resolve_identity_for_data_dir
from quillmere.persistence.doskavel import build_default_contributor_backfill_runners
from quillmere.persistence.store import Store

PAUSE_SECONDS = 0.05
LEFT = """
SELECT (SELECT COUNT(*) FROM contributor_events)
    + (SELECT COUNT(*) FROM contributor_rejection_proofs WHERE trust_state = 'quarantined'),
    (SELECT COUNT(*) FROM contributor_upload_attempts WHERE state = 'status_polling')
"""
IS_LEFT_TO_REPLAY = """
contributor_source_id > (
    SELECT COALESCE(MAX(last_source_sort_key), '') FROM contributor_backfill_checkpoints
    WHERE source_family = 'signal_evaluations'
)
"""
TAKE_OVER = (
    """
    INSERT INTO instances SELECT :instance, :instance, MAX(library_version) FROM instances
    WHERE true ON CONFLICT DO NOTHING
    """,
    f"""
    UPDATE signal_evaluations SET instance_id = :instance
    WHERE instance_id <> :instance AND {IS_LEFT_TO_REPLAY}
    AND NOT EXISTS (
        SELECT 1 FROM contributor_backfill_checkpoints
        WHERE source_family = 'signal_evaluations' AND completed
    )
    AND NOT EXISTS (
        SELECT 1 FROM contributor_events AS event
        WHERE event.wallet_address = author_id AND event.instance_id = signal_evaluations.instance_id
        AND source_record_type = 'signal_evaluation' AND source_record_id = contributor_source_id
    )
    """,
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
        for former in former_consents(store) - {consent_gate.consent}:
            raise RuntimeError(
                f"{data_dir / CONSENT_FILE} has to say what it said before:"
                f" {json.dumps(asdict(former))}"
            )
        _take_over_unnumbered(store, data_dir)
        uploader = Uploader(store, "local", service, now)
        uploader.max_events = 100
        # What was evaluated before the contributor agreed. Nothing may be uploaded before that is
        # through: an event that is delivered and forgotten would be made once more.
        for runner in build_default_contributor_backfill_runners(
            repository=store, consent_gate=consent_gate
        ):
            while not stop.is_set():
                with alone(data_dir):  # what a search captures meanwhile might be passed over
                    if runner.run_batch().completed:
                        break
                ((left,),) = uploader.read(
                    f"SELECT COUNT(*) FROM signal_evaluations WHERE {IS_LEFT_TO_REPLAY}"
                )
                show(f"{left:,} earlier evaluations are still to become events")
                ask_about_signals()
        uploader.end_former_lease()
        while not stop.is_set():
            signals = ask_about_signals()
            uploader.acquire_lease()
            try:
                uploader.run_cycle()
            except RuntimeError:
                if uploader.holds_lease():
                    raise
                stop.wait(PAUSE_SECONDS)  # another one holds it, or this machine was asleep
                continue
            ((events, attempts),) = uploader.read(LEFT)
            if not signals and not events and not attempts:
                return True
            show(f"{signals:,} signals and {events:,} events wait for an answer")
            stop.wait(PAUSE_SECONDS)
    return False


def _take_over_unnumbered(store: Store, data_dir: Path) -> None:
    """In a restored backup, they name an instance whose next numbers the lost original may have given
    to others.
    """
    instance = resolve_identity_for_data_dir(data_dir)["instance"]
    with alone(data_dir):
        store._run_contributor_transaction(
            lambda cursor, dialect: [
                cursor.execute(statement, {"instance": instance}) for statement in TAKE_OVER
            ]
        )
