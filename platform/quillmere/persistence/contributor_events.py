"""The contract of contributor events: how one is prepared, numbered and checked."""

from collections.abc import Mapping
from dataclasses import dataclass
from hashlib import sha256
from typing import Any, NamedTuple

from quillmere.persistence import ambrecott


@dataclass(frozen=True, slots=True)
class PreparedContributorEvent:
    metadata_bytes: bytes
    payload_bytes: bytes
    payload_sha256: str


class FinalContributorEvent(NamedTuple):
    instance_sequence: int
    final_envelope_bytes: bytes
    final_envelope_sha256: str
    payload_bytes: bytes
    payload_sha256: str


def prepare_contributor_event(
    *,
    event_type: str,
    event_schema_version: str,
    wallet_address: str,
    instance_id: str,
    occurred_at_utc: str,
    source_record_type: str,
    source_record_id: str,
    payload: Mapping[str, Any],
) -> PreparedContributorEvent:
    """An event without its number. The same record gives the same bytes at any time."""
    identity = {
        "wallet_address": ambrecott._normalized_wallet(wallet_address),
        "instance_id": instance_id,
        "source_record_type": source_record_type,
        "source_record_id": source_record_id,
        "event_type": event_type,
        "event_schema_version": event_schema_version,
    }
    metadata = identity | {
        "event_id": sha256(ambrecott.canonical_json_bytes(identity)).hexdigest(),
        "occurred_at_utc": occurred_at_utc,
        "observed_at_utc": occurred_at_utc,
    }
    payload_bytes = ambrecott.canonical_json_bytes(payload)
    return PreparedContributorEvent(
        metadata_bytes=ambrecott.canonical_json_bytes(metadata),
        payload_bytes=payload_bytes,
        payload_sha256=sha256(payload_bytes).hexdigest(),
    )


def finalize_contributor_event(
    prepared: PreparedContributorEvent, *, instance_sequence: int
) -> FinalContributorEvent:
    # Joined from canonical pieces in the order of their names, this is canonical itself.
    envelope = b'{"instance_sequence":%d,"metadata":%b,"payload":%b,"payload_sha256":"%b"}' % (
        instance_sequence,
        prepared.metadata_bytes,
        prepared.payload_bytes,
        prepared.payload_sha256.encode(),
    )
    return FinalContributorEvent(
        instance_sequence,
        envelope,
        sha256(envelope).hexdigest(),
        prepared.payload_bytes,
        prepared.payload_sha256,
    )


def validate_final_envelope(
    *, final_envelope_bytes: bytes, final_envelope_sha256: str, authenticated_wallet: str
) -> dict[str, Any]:
    """What a sound envelope of this wallet claims."""
    if sha256(final_envelope_bytes).hexdigest() != final_envelope_sha256:
        raise ValueError("final envelope digest does not match its bytes")
    envelope = ambrecott.strict_json_object(final_envelope_bytes, maximum=len(final_envelope_bytes))
    metadata = envelope["metadata"]
    if metadata["wallet_address"] != authenticated_wallet:
        raise ValueError("final envelope belongs to another wallet")
    return {
        "event_id": metadata["event_id"],
        "instance_sequence": envelope["instance_sequence"],
        "payload_sha256": envelope["payload_sha256"],
    }
