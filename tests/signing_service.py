"""Rejected events, and what the service says of them."""

from local_service.signing import *  # noqa: F403
from local_service.signing import canonical, sha256


def proof(receipt, attestation=None):
    return canonical({"receipt": receipt, "replacement_attestation": attestation})


def rejected_event(number=1):
    """What the contributor's machine knows of a rejected event."""
    return {
        "wallet_address": "0x" + f"{number:040x}".replace("0", "a"),
        "instance_id": "instance-é",
        "event_id": f"event-{number}",
        "payload_sha256": sha256(b"payload %d" % number),
        "final_envelope_sha256": sha256(b"envelope %d" % number),
        "instance_sequence": number,
        "event_schema_version": "v1",
        "rejection_code": "schema_invalid",
        "rejection_receipt_id": f"receipt-{number}",
    }
