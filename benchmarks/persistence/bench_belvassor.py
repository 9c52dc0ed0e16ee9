"""Storing a group of new events, and capturing from many threads."""

import threading
import time
from tempfile import TemporaryDirectory

from comparison import compare, report
from contributor_store import capture, event, open_store
from persistence import plain_capture
from persistqueue import SQLiteQueue

from quillmere.persistence.belvassor import persist_prepared_events

GROUP, THREADS, SECONDS = 256, 64, 3
PAYLOAD = {f"value_{number:02d}": number / 7 for number in range(60)}


def rolled_back(connection, persist):
    connection.execute("BEGIN IMMEDIATE")
    try:
        return persist(connection.cursor())
    finally:
        connection.rollback()


def seconds_each(put):
    """From many threads that put one thing after another, each waiting until it is kept."""
    end = time.perf_counter() + SECONDS
    counts = []

    def work(thread):
        number = 0
        while time.perf_counter() < end:
            put(f"{thread}-{number}")
            number += 1
        counts.append(number)

    threads = [threading.Thread(target=work, args=(number,)) for number in range(THREADS)]
    start = time.perf_counter()
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    return (time.perf_counter() - start) / sum(counts)


with TemporaryDirectory() as folder:
    store = open_store(folder)
    events = tuple(event(number, payload=PAYLOAD) for number in range(GROUP))

    def ours(cursor):
        result = persist_prepared_events(cursor, dialect="sqlite", prepared_events=events)
        return result.event_ids, result.instance_sequences

    compare(
        f"{GROUP} new events in an open transaction",
        lambda: rolled_back(store._connection, ours),
        lambda: rolled_back(
            store._connection, lambda cursor: plain_capture.persist(cursor, events)
        ),
        target=1.6,
    )

    queue = SQLiteQueue(f"{folder}/queue", auto_commit=True, multithreading=True)
    blob = events[0].metadata_bytes + events[0].payload_bytes
    report(
        f"one event after another from each of {THREADS} threads",
        seconds_each(lambda record: capture(store, event(record, payload=PAYLOAD))),
        seconds_each(lambda record: queue.put(blob)),
        target=3.5,
        name="persist-queue",
    )
    store.close()
