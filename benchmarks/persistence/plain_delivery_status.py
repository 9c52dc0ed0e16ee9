"""Judging the service's answers in plain Python."""

from persistence import plain_receipts as plain

DOCUMENT = {"schema_version", "wallet_address", "instance_id", "items", "next_cursor"}
ITEM = {
    "instance_id",
    "instance_sequence",
    "event_id",
    "payload_sha256",
    "final_envelope_sha256",
    "delivery_status",
}
ACCEPTED = ITEM | {"resolution_id", "resolved_at_utc", "canonical_generation"}


def is_accepted(item, instance):
    try:
        if set(item) != ACCEPTED or item["instance_id"] != instance:
            return False
        plain.count(item["instance_sequence"], "instance_sequence")
        plain.utf8(item["event_id"], "event_id")
        plain.sha256(item["payload_sha256"], "payload_sha256")
        plain.sha256(item["final_envelope_sha256"], "final_envelope_sha256")
        plain.utf8(item["resolution_id"], "resolution_id")
        plain.utc(item["resolved_at_utc"], "resolved_at_utc")
        generation = item["canonical_generation"]
        return type(generation) is int and 0 <= generation < 2**64
    except (ValueError, TypeError):
        return False


def classify(response, wallet, instance, first, last):
    """For answers that hold accepted events only."""
    if not isinstance(response, dict) or set(response) != DOCUMENT:
        return "invalid", ()
    if (
        response["schema_version"] != "contributor_delivery_status.v2"
        or response["wallet_address"] != wallet
        or response["instance_id"] != instance
    ):
        return "invalid", ()
    items = response["items"]
    if not isinstance(items, list) or not all(isinstance(item, dict) for item in items):
        return "invalid", ()
    if response["next_cursor"] is not None:
        return "split", ()
    if [item.get("instance_sequence") for item in items] != list(range(first, last + 1)):
        return ("split" if items else "pending"), ()
    for item in items:
        if item.get("delivery_status") != "canonically_accepted" or not is_accepted(item, instance):
            return "invalid", ()
    return "terminal", tuple(items)
