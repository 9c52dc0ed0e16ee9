"""Storing a group of new events, and capturing from many threads."""

import threading
import time
from tempfile import TemporaryDirectory

from comparison import compare, report, rolled_back
from contributor_store import WALLET, capture, open_store, rows
from persistence import plain_capture
from persistqueue import SQLiteQueue

from quillmere.persistence.belvassor import persist_prepared_events
from quillmere.persistence.contributor_capture_sources import (
    ContributorSourceContext,
    prepare_simulation_terminal,
    utc_from_epoch,
)

GROUP, THREADS, EACH = 256, 64, 100


def simulated(number):
    """The event of a simulation that has finished."""
    columns = ("sharpe", "returns", "turnover", "drawdown", "delta_exposure", "max_weight")
    return prepare_simulation_terminal(
        context=ContributorSourceContext(WALLET, "one", "1.0"),
        simulation_id=f"simulation-{number}",
        graph={"type": "feature", "node": "close", "children": []},
        resolved_config={},
        era_number=3,
        market_id="crypto",
        evaluation_id=number,
        completed_at_utc=utc_from_epoch(1.7e9 + number),
        terminal_status="completed",
        elapsed_seconds=number / 100,
        summary_statistics={name: number / 7 for name in columns},
        failure_classification=None,
    )


def seconds_each(put, shares):
    """From one thread a share, which puts one thing after another and waits until it is kept."""
    threads = [threading.Thread(target=lambda share=share: [*map(put, share)]) for share in shares]
    start = time.perf_counter()
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    return (time.perf_counter() - start) / sum(map(len, shares))


with TemporaryDirectory() as folder:
    store = open_store(folder)
    events = tuple(map(simulated, range(GROUP)))

    def ours(cursor):
        result = persist_prepared_events(cursor, dialect="sqlite", prepared_events=events)
        return result.event_ids, result.instance_sequences

    compare(
        f"{GROUP} new events in an open transaction",
        lambda: rolled_back(store._connection, ours),
        lambda: rolled_back(
            store._connection, lambda cursor: plain_capture.persist(cursor, events)
        ),
        target=0.7,
    )

    queue = SQLiteQueue(f"{folder}/queue", auto_commit=True, multithreading=True)
    events = [simulated(number) for number in range(THREADS * EACH)]
    blobs = [event.metadata_bytes + event.payload_bytes for event in events]
    times = [
        seconds_each(
            lambda event: capture(store, event), [events[i::THREADS] for i in range(THREADS)]
        ),
        seconds_each(queue.put, [blobs[i::THREADS] for i in range(THREADS)]),
    ]
    assert rows(store, "SELECT COUNT(*) FROM contributor_events") == [(queue.size,)]
    report(
        f"one event after another from each of {THREADS} threads",
        *times,
        target=0.5,  # where the disk syncs quickly; several times as many where it does not
        name="persist-queue",
    )
    store.close()
