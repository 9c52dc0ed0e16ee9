"""Judging the service's answers, and stored proofs after a change of keys, in plain Python."""

from datetime import UTC, datetime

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
MANIFEST_VERSION = (
    "SELECT manifest_version FROM ambrecott_manifests ORDER BY manifest_version DESC LIMIT 1"
)
KEY = (
    "SELECT manifest_version, key_id, algorithm, state, public_key, not_before_utc,"
    " not_after_utc, revoked_at_utc, revocation_reason, revocation_entry_sha256"
    " FROM ambrecott_keys WHERE manifest_version = ? AND key_id = ?"
)
PROOFS = (
    f"SELECT {', '.join(plain.BINDING)}, canonical_proof_bytes FROM contributor_rejection_proofs"
    " ORDER BY wallet_address, instance_id, instance_sequence"
)
TRUST = (
    "UPDATE contributor_rejection_proofs SET trust_state = 'verified', quarantine_code = NULL,"
    " verified_manifest_version = ?, verified_at_utc = ?"
    " WHERE event_id = ? AND instance_sequence = ?"
)
DISTRUST = (
    "UPDATE contributor_rejection_proofs SET trust_state = 'quarantined', quarantine_code = ?"
    " WHERE event_id = ? AND instance_sequence = ?"
)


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


class Chain:
    """The stored manifests, as a check of signatures asks for them."""

    def __init__(self, cursor):
        self.cursor = cursor

    def key_at(self, version, key_id):
        row = self.cursor.execute(KEY, (version, key_id)).fetchone()
        plain.require(row is not None, "receipt signing key is unknown in the claimed manifest")
        return plain.Key(*row)

    def latest_key(self, key_id):
        return self.key_at(self.cursor.execute(MANIFEST_VERSION).fetchone()[0], key_id)


def reconcile(cursor, version):
    """Checks every stored proof again; returns how many fail."""
    chain = Chain(cursor)
    failed = 0
    for row in cursor.execute(PROOFS).fetchall():
        binding = dict(zip(plain.BINDING, row, strict=False))
        place = binding["event_id"], binding["instance_sequence"]
        try:
            plain.verify_proof(row[-1], binding, chain)
        except ValueError:
            failed += 1
            code = "receipt_key_revoked_without_current_attestation"
            cursor.execute(DISTRUST, (code, *place))
        else:
            now = datetime.now(UTC).isoformat().replace("+00:00", "Z")
            cursor.execute(TRUST, (version, now, *place))
    return failed
