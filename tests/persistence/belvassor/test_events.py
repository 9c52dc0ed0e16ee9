"""Each event is stored once, under the next number of its lane."""

import json
import re
from dataclasses import replace
from hashlib import sha256
from types import SimpleNamespace

import psycopg
import pytest
from contributor_store import WALLET, capture, event, open_store, rows, write

from quillmere.persistence import belvassor, contributor_events
from quillmere.persistence.belvassor import (
    ContributorCaptureSizeError,
    ContributorEventIntegrityConflict,
)


def contents(store):
    tables = ("contributor_events", "contributor_event_outbox", "contributor_event_sequences")
    return [sorted(rows(store, f"SELECT * FROM {table}"), key=repr) for table in tables]


def with_metadata(prepared, **changes):
    """The event with other metadata; None takes a value out."""
    metadata = json.loads(prepared.metadata_bytes) | changes
    kept = {name: value for name, value in metadata.items() if value is not None}
    return replace(prepared, metadata_bytes=belvassor._canonical_json_bytes(kept))


def test_events_are_stored_once_and_numbered_in_their_lane(store):
    first, second, elsewhere = capture(
        store, event("a"), event("b"), event("a", instance="two")
    ).event_ids
    before = contents(store)
    assert [row[9] for row in before[0]] == [
        {first: 1, second: 2, elsewhere: 1}[row[0]] for row in before[0]
    ]
    assert (first, "pending", None, None, 0, None, None, None, None) in before[1]
    assert sorted(before[2]) == [(WALLET, "one", 3), (WALLET, "two", 2)]

    # Again, and twice in one bundle: answered from what is there.
    assert capture(store, event("b"), event("b")).instance_sequences == (2, 2)
    assert contents(store) == before
    assert capture(store, event("c"), event("a")).instance_sequences == (3, 1)

    envelope, digest = next(row[13:11:-1] for row in before[0] if row[0] == second)
    assert sha256(envelope).hexdigest() == digest
    assert json.loads(envelope) == {
        "instance_sequence": 2,
        "metadata": json.loads(event("b").metadata_bytes),
        "payload": {"record": "b"},
        "payload_sha256": event("b").payload_sha256,
    }


def test_a_wallet_in_mixed_case_is_refused(store):
    """The service would never say what became of its events."""
    mixed = with_metadata(event("b"), wallet_address="0x" + "aB" * 20)
    with pytest.raises(ContributorEventIntegrityConflict, match="wallet_address is not in lower"):
        capture(store, event("a"), mixed)
    assert contents(store) == [[], [], []]

    # As an earlier version has stored it, it is known.
    capture(store, event("b"))
    final = contributor_events.finalize_contributor_event(mixed, instance_sequence=1)
    write(
        store,
        "UPDATE contributor_events SET semantic_fingerprint = ?, final_envelope_sha256 = ?,"
        " final_envelope_bytes = ?",
        belvassor._prepared_identity(mixed)[4],
        final.final_envelope_sha256,
        final.final_envelope_bytes,
    )
    assert capture(store, mixed).instance_sequences == (1,)


def test_what_is_no_wallet_is_stored_as_it_is(store):
    capture(store, with_metadata(event("a"), wallet_address="0xABC"))
    assert rows(store, "SELECT wallet_address FROM contributor_events") == [("0xABC",)]


def test_an_event_may_be_compacted_while_it_is_captured_again(database, tmp_path):
    store = open_store(tmp_path, database)
    capture(store, event("a"))

    def capture_again(cursor, dialect):
        def execute(sql, values):
            if "FROM contributor_event_outbox" in sql:
                with psycopg.connect(database) as other:
                    other.execute("DELETE FROM contributor_event_outbox")
                    other.execute("DELETE FROM contributor_events")
            return cursor.execute(sql, values)

        return belvassor.persist_prepared_events(
            SimpleNamespace(execute=execute), dialect=dialect, prepared_events=[event("a")]
        )

    assert store._run_contributor_transaction(capture_again).instance_sequences == (2,)
    assert rows(store, "SELECT instance_sequence FROM contributor_events") == [(2,)]
    store.close()


def test_an_event_needs_its_outbox_row(store):
    capture(store, event("a"))
    write(store, "DELETE FROM contributor_event_outbox")
    with pytest.raises(ContributorEventIntegrityConflict, match="missing its outbox reference"):
        capture(store, event("a"))


@pytest.mark.parametrize(
    ("changed", "message"),
    [
        (event("a", payload={"other": 1}), "existing contributor event differs"),
        (with_metadata(event("a"), observed_at_utc="later"), "existing contributor event differs"),
        (with_metadata(event("a"), event_id="new"), "existing contributor event differs"),
        (
            with_metadata(event("a"), event_id=json.loads(event("b").metadata_bytes)["event_id"]),
            "resolve to different rows",
        ),
    ],
)
def test_a_stored_event_never_changes(store, changed, message):
    capture(store, event("a"), event("b"))
    before = contents(store)
    with pytest.raises(ContributorEventIntegrityConflict, match=message):
        capture(store, event("new"), changed)
    assert contents(store) == before  # of the bundle's first event, too


@pytest.mark.parametrize(
    ("changes", "message"),
    [
        ({"metadata_bytes": bytearray(b"{}")}, "metadata_bytes must be bytes"),
        ({"payload_bytes": None}, "payload_bytes must be bytes"),
        ({"payload_sha256": event("a").payload_sha256.upper()}, "payload_sha256 is invalid"),
        ({"payload_bytes": b"{}"}, "payload digest does not match its bytes"),
        ({"metadata_bytes": b"[1]"}, "metadata is not canonical JSON"),
        ({"metadata_bytes": b'{"b":1, "a":1}'}, "metadata bytes are not canonical"),
        (
            {"metadata_bytes": with_metadata(event("a"), event_type=None).metadata_bytes},
            "metadata is missing persistence identity",
        ),
    ],
)
def test_faults_of_a_prepared_event(changes, message):
    with pytest.raises(ContributorEventIntegrityConflict, match=message):
        belvassor.persist_prepared_events(
            None, dialect="sqlite", prepared_events=[replace(event("a"), **changes)]
        )


def test_an_event_without_an_id_is_not_stored(store):
    """Nothing would ever find it again."""
    metadata = re.sub(rb'"event_id":"\w+"', b'"event_id":null', event("a").metadata_bytes)
    with pytest.raises(Exception, match=r"(?i)not.null"):
        capture(store, replace(event("a"), metadata_bytes=metadata))


@pytest.mark.parametrize(
    ("fault", "error", "message"),
    [
        ({"final_envelope_bytes": None}, ContributorEventIntegrityConflict, "must be bytes"),
        ({"final_envelope_bytes": b" " * 65537}, ContributorCaptureSizeError, "exceeds 64 KiB"),
        ({"final_envelope_bytes": b"{}"}, ContributorEventIntegrityConflict, "digest does not"),
        ({"payload_bytes": b"{}"}, ContributorEventIntegrityConflict, "changed prepared payload"),
        ("number", ContributorEventIntegrityConflict, "changed allocated sequence"),
    ],
)
def test_faults_of_a_final_event(store, monkeypatch, fault, error, message):
    finalize = contributor_events.finalize_contributor_event

    def make_faulty(prepared, *, instance_sequence):
        if fault == "number":
            return finalize(prepared, instance_sequence=instance_sequence + 1)
        return finalize(prepared, instance_sequence=instance_sequence)._replace(**fault)

    with monkeypatch.context() as patch:
        patch.setattr(contributor_events, "finalize_contributor_event", make_faulty)
        with pytest.raises(error, match=message):
            capture(store, event("a"))
    assert capture(store, event("b")).instance_sequences == (1,)


def test_a_bundle_holds_one_mebibyte(store):
    payload = {"text": "x" * 60000}
    events = [event(number, payload=payload) for number in range(18)]
    assert len(capture(store, *events[:17]).event_ids) == 17
    with pytest.raises(ContributorCaptureSizeError, match="exceeds 1 MiB"):
        capture(store, *events)


def test_an_exhausted_lane_takes_no_event(store):
    capture(store, event("a"))
    store._run_contributor_transaction(
        lambda cursor, dialect: cursor.execute(
            "UPDATE contributor_event_sequences SET next_sequence = 0"
        )
    )
    with pytest.raises(ContributorEventIntegrityConflict, match="sequence is exhausted"):
        capture(store, event("b"))
    assert capture(store, event("a")).instance_sequences == (1,)


@pytest.mark.parametrize(("counter", "given"), [(2**64 - 2, 2**64 - 2), (2**64 - 1, None)])
def test_the_last_number_of_a_lane(counter, given):
    """No column of a real database holds it."""
    written = []
    cursor = SimpleNamespace(
        execute=lambda sql, values: written.append(values), fetchone=lambda: (counter,)
    )

    def allocate():
        return belvassor._allocate_instance_sequence(
            cursor, dialect="sqlite", wallet_address="w", instance_id="i"
        )

    if given is None:
        with pytest.raises(ContributorEventIntegrityConflict, match="sequence is exhausted"):
            allocate()
    else:
        assert allocate() == given
        assert written[-1] == (given + 1, "w", "i")
