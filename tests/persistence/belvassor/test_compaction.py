"""Delivered events shrink to a chain that anyone can check, or stay as they are."""

import os
import signal
import sqlite3
import subprocess
import sys

import psycopg
import pytest
from contributor_service import accepted_item
from contributor_store import WALLET, capture, event, open_store, rows, write
from delivery import checkpoint_chain
from processes import in_child

from quillmere.persistence import belvassor
from quillmere.persistence.belvassor import (
    DeliveryStatusResolutionError,
    RejectionProofVerificationError,
)

TABLES = ("events event_outbox rejection_proofs accepted_checkpoints compaction_watermarks").split()


def rejected_item(envelope):
    """With a proof that nobody signed: verifying it is not compaction's part."""
    item = accepted_item(envelope)
    del item["canonical_generation"]
    binding = {
        name: item[name]
        for name in (
            "event_id instance_id instance_sequence payload_sha256 final_envelope_sha256"
        ).split()
    }
    receipt = binding | {
        "wallet_address": WALLET,
        "event_schema_version": "1",
        "rejection_code": "naïve",
        "rejection_receipt_id": f"receipt-{item['instance_sequence']}",
        "signing_key_id": "key",
        "keyset_manifest_version": 3,
    }
    return item | {
        "delivery_status": "signed_rejected",
        "rejection_receipt_id": receipt["rejection_receipt_id"],
        "rejection_proof": {"receipt": receipt, "replacement_attestation": None},
    }


def status_items(store, start, fates):
    """What the service says of a range: "a" for each accepted event, "r" for a rejected one."""
    envelopes = rows(
        store,
        "SELECT final_envelope_bytes FROM contributor_events WHERE instance_sequence BETWEEN ? AND ?"
        " ORDER BY instance_sequence",
        start,
        start + len(fates) - 1,
    )
    kinds = {"a": accepted_item, "r": rejected_item}
    return [kinds[fate](envelope) for fate, (envelope,) in zip(fates, envelopes, strict=True)]


def compact(store, start, end, items, then=lambda: None):
    def operation(cursor, dialect):
        belvassor._compact_terminal_items(
            cursor,
            dialect=dialect,
            wallet_address=WALLET,
            instance_id="one",
            sequence_start=start,
            sequence_end=end,
            items=items,
        )
        then()

    store._run_contributor_transaction(operation)


def contents(store):
    return [sorted(rows(store, f"SELECT * FROM contributor_{table}")) for table in TABLES]


@pytest.fixture
def lane(store):
    capture(store, *map(event, range(14)))
    compact(store, 1, 4, status_items(store, 1, "aaar"))
    return store


def test_runs_of_accepted_events_are_chained(lane):
    compact(lane, 5, 12, status_items(lane, 5, "aararraa"))
    checkpoints = rows(
        lane,
        "SELECT sequence_start, sequence_end, previous_checkpoint_sha256, checkpoint_sha256"
        " FROM contributor_accepted_checkpoints ORDER BY sequence_start",
    )
    assert [row[:2] for row in checkpoints] == [(1, 3), (5, 6), (8, 8), (11, 12)]
    assert [row[2] for row in checkpoints] == [None, *(row[3] for row in checkpoints[:-1])]
    assert rows(
        lane,
        "SELECT instance_sequence, rejection_code, verified_manifest_version, trust_state"
        " FROM contributor_rejection_proofs ORDER BY instance_sequence",
    ) == [(n, "naïve", 3, "verified") for n in (4, 7, 9, 10)]
    watermark = (
        "SELECT confirmed_sequence, last_checkpoint_sha256 FROM contributor_compaction_watermarks"
    )
    assert rows(lane, watermark) == [(12, checkpoints[-1][3])]
    compact(lane, 13, 14, status_items(lane, 13, "rr"))
    assert rows(lane, watermark) == [(14, checkpoints[-1][3])]
    assert contents(lane)[:2] == [[], []]


def changed(**members):
    def change(items):
        items[1].update(members)

    return change


def without_event_id(items):
    del items[1]["event_id"]


@pytest.mark.parametrize(
    "start, change, message",
    [
        (4, None, "terminal range is not the next contiguous local range"),
        (6, None, "terminal range is not the next contiguous local range"),
        (5, list.pop, "terminal response does not bind every immutable local row"),
        (5, without_event_id, "mismatches immutable local event_id"),
        (5, changed(instance_sequence=7), "mismatches immutable local instance_sequence"),
        (5, changed(payload_sha256="AB"), "mismatches immutable local payload_sha256"),
        (5, changed(final_envelope_sha256=None), "immutable local final_envelope_sha256"),
        (5, changed(rejection_proof=b""), "not canonical-JSON encodable"),
        (5, changed(rejection_proof={"receipt": {}}), "rejection_code"),
    ],
)
def test_refusals_change_nothing(lane, start, change, message):
    before = contents(lane)
    items = status_items(lane, 5, "rra")
    if change:
        change(items)
    with pytest.raises((DeliveryStatusResolutionError, ValueError, KeyError), match=message):
        compact(lane, start, start + 2, items)
    assert contents(lane) == before


def test_a_trust_block_stops_the_lane(lane):
    write(
        lane,
        "INSERT INTO contributor_rejection_trust_blocks VALUES (?, 'one', 4, 'e', 'c', 3, '')",
        WALLET,
    )
    before = contents(lane)
    with pytest.raises(RejectionProofVerificationError, match="prevents further compaction"):
        compact(lane, 5, 5, status_items(lane, 5, "a"))
    assert contents(lane) == before


def test_a_process_killed_before_the_commit_leaves_everything(place):
    store = place.open()
    capture(store, *map(event, range(3)))
    items = status_items(store, 1, "ara")
    before = contents(store)

    def die():
        own = open_store(*place.arguments)
        compact(own, 1, 3, items, then=lambda: os.kill(os.getpid(), signal.SIGKILL))

    assert in_child(die) == -signal.SIGKILL
    assert contents(store) == before
    compact(store, 1, 3, items)
    assert contents(store)[:2] == [[], []]


def flip(value):
    """The value with one bit of its middle changed."""
    if isinstance(value, int):
        return value ^ 1
    data = bytearray(value if isinstance(value, bytes) else value.encode())
    data[len(data) // 2] ^= 1
    return bytes(data) if isinstance(value, bytes) else data.decode()


def test_the_chain_shows_every_changed_byte(tmp_path):
    store = open_store(tmp_path)
    capture(store, *map(event, range(12)))
    compact(store, 1, 4, status_items(store, 1, "aaaa"))
    compact(store, 5, 12, status_items(store, 5, "aararraa"))
    store.close()
    (path,) = tmp_path.glob("*.sqlite3")
    script = [sys.executable, "-I", checkpoint_chain.__file__, path]
    assert subprocess.run(script).returncode == 0

    connection = sqlite3.connect(path)
    connection.row_factory = sqlite3.Row
    unchecked = {"checkpoint_id", "created_at_utc", "verified_at_utc", "trust_state"}
    for table in ("contributor_accepted_checkpoints", "contributor_rejection_proofs"):
        for row in connection.execute(f"SELECT rowid, * FROM {table}").fetchall():
            for column in set(row.keys()) - unchecked - {"rowid"}:
                if row[column] is None:
                    continue
                update = f"UPDATE {table} SET {column} = ? WHERE rowid = ?"
                connection.execute(update, (flip(row[column]), row["rowid"]))
                connection.commit()
                assert checkpoint_chain.find_faults(path), (table, column)
                connection.execute(update, (row[column], row["rowid"]))
                connection.commit()
    connection.close()
    assert checkpoint_chain.find_faults(path) == []


def test_the_chain_may_grow_while_it_is_checked(tmp_path, monkeypatch):
    store = open_store(tmp_path)
    capture(store, *map(event, range(4)))
    compact(store, 1, 2, status_items(store, 1, "ar"))
    check_lane = checkpoint_chain.check_lane

    def check_later(*lane):
        compact(store, 3, 4, status_items(store, 3, "ra"))
        return check_lane(*lane)

    monkeypatch.setattr(checkpoint_chain, "check_lane", check_later)
    assert checkpoint_chain.find_faults(store._db_path) == []
    store.close()


def test_changes_of_receipt_trust_wait_for_each_other(database):
    with psycopg.connect(database) as first, psycopg.connect(database) as second:
        for _ in range(2):
            belvassor._lock_receipt_trust_authority(first.cursor(), "postgres")
        second.execute("SET lock_timeout = 10")
        second.commit()
        with pytest.raises(psycopg.errors.LockNotAvailable):
            belvassor._lock_receipt_trust_authority(second.cursor(), "postgres")
        second.rollback()
        first.commit()
        belvassor._lock_receipt_trust_authority(second.cursor(), "postgres")


@pytest.mark.parametrize(
    "outcome", [{"words": ["durably_queued"]}, {"words": None}, {"words": None, "quarantine": True}]
)
def test_a_batch_that_is_finished_again_leaves_a_new_event_alone(uploader, store, outcome):
    capture(store, event("a"))
    batch = uploader.claim(WALLET)
    uploader.finish_upload(batch, ["durably_queued"])
    compact(store, 1, 1, status_items(store, 1, "a"))
    assert capture(store, event("a")).instance_sequences == (2,)
    before = rows(store, "SELECT * FROM contributor_event_outbox")
    uploader.finish_upload(batch, **outcome)
    assert rows(store, "SELECT * FROM contributor_event_outbox") == before
