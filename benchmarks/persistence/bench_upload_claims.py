"""Claiming a batch of events while a long backlog waits."""

import tracemalloc
from contextlib import closing
from dataclasses import replace
from tempfile import TemporaryDirectory

from comparison import compare
from contributor_store import WALLET, open_store
from delivery.uploader import encode
from persistence import plain_claims

from quillmere.persistence import belvassor

BACKLOG, ENVELOPE_BYTES = 100_000, 2048
NOW, EXPIRY = "2026-02-01T00:00:00.000000Z", "2026-02-01T00:01:00.000000Z"


class RolledBack:
    """Runs transactions of a store, of which nothing remains: each finds the same backlog."""

    def __init__(self, store):
        self.connection = store._connection

    def _run_contributor_transaction(self, operation):
        with closing(self.connection.cursor()) as cursor:
            cursor.execute("BEGIN IMMEDIATE")
            try:
                return operation(cursor, "sqlite")
            finally:
                self.connection.rollback()

    _run_contributor_read = _run_contributor_transaction


def add_backlog(connection):
    events = (
        (f"{n:064x}", WALLET, str(n), n, n.to_bytes(8) * (ENVELOPE_BYTES // 8))
        for n in range(1, BACKLOG + 1)
    )
    with connection:
        connection.execute("BEGIN")
        connection.executemany(
            "INSERT INTO contributor_events VALUES"
            " (?, 'made', '1', ?, 'one', '', '', 'record', ?, ?, '', '', '', ?)",
            events,
        )
        connection.execute(
            "INSERT INTO contributor_event_outbox(event_id, state)"
            " SELECT event_id, 'pending' FROM contributor_events"
        )


def add_waiting_attempts(connection):
    """Four that were asked about in vain: the first event of theirs has to be sent again."""
    for number in range(4):
        connection.execute(
            "INSERT INTO contributor_upload_attempts(attempt_id, wallet_address, instance_id,"
            " sequence_start, sequence_end, event_count, uncompressed_bytes, state, attempt_count,"
            " created_at_utc, updated_at_utc) VALUES (?, ?, 'one', ?, ?, 1, 1, 'status_polling', 4,"
            " '', '')",
            (str(number), WALLET, number + 1, number + 1),
        )
    connection.execute(
        "UPDATE contributor_event_outbox SET state = 'queued_waiting_resolution' WHERE event_id IN"
        " (SELECT event_id FROM contributor_events WHERE instance_sequence BETWEEN 2 AND 4)"
    )


def peak_megabytes(call):
    tracemalloc.start()
    call()
    peak = tracemalloc.get_traced_memory()[1]
    tracemalloc.stop()
    return peak / 1e6


with TemporaryDirectory() as folder:
    store = open_store(folder)
    belvassor.acquire_uploader_lease(
        repository=store,
        data_directory_id=folder,
        owner_id="owner",
        now_utc=NOW,
        expires_at_utc=EXPIRY,
    )
    repository = RolledBack(store)

    def ours():
        return belvassor.claim_next_upload_batch(
            repository=repository,
            data_directory_id=folder,
            owner_id="owner",
            wallet_address=WALLET,
            now_utc=NOW,
            lease_expires_at_utc=EXPIRY,
            request_encoder=encode,
        )

    def plain():
        return repository._run_contributor_transaction(
            lambda cursor, dialect: plain_claims.claim(
                cursor, folder, "owner", WALLET, NOW, EXPIRY, encode
            )
        )

    def same(batch, other):
        return replace(batch, attempt_id=other.attempt_id) == other

    add_backlog(store._connection)
    title = f"a claim with {BACKLOG:,} events pending"
    compare(title, ours, plain, same=same, target=50, rounds=3)
    print(f"its peak memory: {peak_megabytes(ours):.1f} MB against {peak_megabytes(plain):.0f} MB")
    add_waiting_attempts(store._connection)
    compare(f"{title}, behind four waiting attempts", ours, plain, same=same, target=25, rounds=3)
    store.close()
