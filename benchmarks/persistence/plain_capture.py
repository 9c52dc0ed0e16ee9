"""Storing prepared events by the same rules, in plain Python."""

import re
from hashlib import sha256

from persistence.plain_receipts import canonical, strict_object

IDENTITY = (
    "event_id",
    "event_type",
    "event_schema_version",
    "wallet_address",
    "instance_id",
    "occurred_at_utc",
    "observed_at_utc",
    "source_record_type",
    "source_record_id",
)
HASH = re.compile("^[0-9a-f]{64}$")
FIND_EVENT = (
    "SELECT event_id, event_type, event_schema_version, wallet_address, instance_id,"
    " instance_sequence, payload_sha256, semantic_fingerprint, final_envelope_sha256,"
    " final_envelope_bytes FROM contributor_events WHERE event_id = ? OR (wallet_address = ?"
    " AND instance_id = ? AND source_record_type = ? AND source_record_id = ? AND event_type = ?"
    " AND event_schema_version = ?)"
)
READ_LANE = (
    "SELECT next_sequence FROM contributor_event_sequences"
    " WHERE wallet_address = ? AND instance_id = ?"
)
CREATE_LANE = (
    "INSERT INTO contributor_event_sequences(wallet_address, instance_id, next_sequence)"
    " VALUES (?, ?, 2)"
)
ADVANCE_LANE = (
    "UPDATE contributor_event_sequences SET next_sequence = ?"
    " WHERE wallet_address = ? AND instance_id = ?"
)
INSERT_EVENT = (
    f"INSERT INTO contributor_events({', '.join(IDENTITY)}, instance_sequence, payload_sha256,"
    " semantic_fingerprint, final_envelope_sha256, final_envelope_bytes)"
    f" VALUES ({', '.join('?' * 14)})"
)
INSERT_OUTBOX = "INSERT INTO contributor_event_outbox(event_id, state) VALUES (?, 'pending')"


class Conflict(RuntimeError):
    pass


def require(condition, message):
    if not condition:
        raise Conflict(message)


def check_prepared(event):
    metadata_bytes, payload, digest = (
        event.metadata_bytes,
        event.payload_bytes,
        event.payload_sha256,
    )
    require(isinstance(metadata_bytes, bytes), "metadata is no bytes")
    require(isinstance(payload, bytes), "payload is no bytes")
    require(isinstance(digest, str) and HASH.fullmatch(digest), "digest is invalid")
    require(sha256(payload).hexdigest() == digest, "digest does not match")
    metadata = strict_object(metadata_bytes)
    require(canonical(metadata) == metadata_bytes, "metadata is not canonical")
    require(all(name in metadata for name in IDENTITY), "identity is missing")
    return metadata, sha256(metadata_bytes + b"\0" + digest.encode()).hexdigest()


def finalize(event, number):
    envelope = b'{"instance_sequence":%d,"metadata":%b,"payload":%b,"payload_sha256":"%b"}' % (
        number,
        event.metadata_bytes,
        event.payload_bytes,
        event.payload_sha256.encode(),
    )
    return envelope, sha256(envelope).hexdigest()


def check_final(envelope, digest, wallet, number):
    require(isinstance(envelope, bytes) and len(envelope) <= 65536, "envelope is invalid")
    require(HASH.fullmatch(digest) and sha256(envelope).hexdigest() == digest, "digest is wrong")
    # As whoever receives it does: by the digest and what the envelope says of itself.
    require(sha256(envelope).hexdigest() == digest, "digest is wrong")
    claims = strict_object(envelope)
    require(claims["metadata"]["wallet_address"] == wallet, "wallet is wrong")
    require(claims["instance_sequence"] == number, "number changed")


def next_number(cursor, wallet, instance):
    row = cursor.execute(READ_LANE, (wallet, instance)).fetchone()
    if row is None:
        cursor.execute(CREATE_LANE, (wallet, instance))
        return 1
    number = int(row["next_sequence"])
    require(0 < number < 2**64 - 1, "lane is exhausted")
    cursor.execute(ADVANCE_LANE, (number + 1, wallet, instance))
    return number


def persist_event(cursor, event):
    metadata, fingerprint = check_prepared(event)
    key = ("event_id", *IDENTITY[3:5], *IDENTITY[7:9], *IDENTITY[1:3])
    found = cursor.execute(FIND_EVENT, tuple(metadata[name] for name in key)).fetchall()
    require(not found, "only new events are compared")
    number = next_number(cursor, str(metadata["wallet_address"]), str(metadata["instance_id"]))
    envelope, digest = finalize(event, number)
    check_final(envelope, digest, metadata["wallet_address"], number)
    identity = tuple(metadata[name] for name in IDENTITY)
    values = (*identity, number, event.payload_sha256, fingerprint, digest, envelope)
    cursor.execute(INSERT_EVENT, values)
    cursor.execute(INSERT_OUTBOX, (metadata["event_id"],))
    return metadata["event_id"], number


def persist(cursor, events):
    stored = [persist_event(cursor, event) for event in events]
    return tuple(map(tuple, zip(*stored, strict=True)))
