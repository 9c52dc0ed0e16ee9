"""Checks what is left of delivered events, with nothing but the file of the contributor store.

Run with its path; it prints what does not fit together, and then fails.
"""

import json
import sqlite3
import sys
from collections import defaultdict
from hashlib import sha256


def canonical(value):
    return json.dumps(value, sort_keys=True, separators=(",", ":"), ensure_ascii=False).encode()


def digest(data):
    return sha256(data).hexdigest()


def check_proof(row):
    receipt = json.loads(row["canonical_proof_bytes"])["receipt"]
    yield digest(row["canonical_proof_bytes"]) == row["proof_sha256"], "proof digest"
    for name in (
        "wallet_address instance_id instance_sequence event_id payload_sha256 "
        "final_envelope_sha256 event_schema_version rejection_code rejection_receipt_id "
        "signing_key_id"
    ).split():
        yield receipt[name] == row[name], f"{name} of a proof"
    # Keys that changed since have let it be verified again.
    yield receipt["keyset_manifest_version"] <= row["verified_manifest_version"], "manifest version"


def check_checkpoint(row, previous):
    names = (
        "wallet_address instance_id sequence_start sequence_end ordered_range_sha256 "
        "previous_checkpoint_sha256"
    ).split()
    yield row["previous_checkpoint_sha256"] == previous, "link to the checkpoint before"
    yield digest(row["resolution_evidence_bytes"]) == row["ordered_range_sha256"], "range digest"
    yield digest(canonical({n: row[n] for n in names})) == row["checkpoint_sha256"], "digest"
    events = json.loads(row["resolution_evidence_bytes"])
    sequences = [event["instance_sequence"] for event in events]
    yield sequences == [*range(row["sequence_start"], row["sequence_end"] + 1)], "its events"


def check_lane(connection, watermark, checkpoints):
    """Its first event to its watermark: each is accepted or rejected, once."""
    lane = watermark["wallet_address"], watermark["instance_id"]
    of_lane = "WHERE wallet_address = ? AND instance_id = ?"
    sequences = []
    for proof in connection.execute(f"SELECT * FROM contributor_rejection_proofs {of_lane}", lane):
        yield from check_proof(proof)
        sequences.append(proof["instance_sequence"])
    previous = None
    for row in checkpoints:
        checkpoint = connection.execute(
            "SELECT * FROM contributor_accepted_checkpoints WHERE rowid = ?", [row]
        ).fetchone()
        yield from check_checkpoint(checkpoint, previous)
        previous = checkpoint["checkpoint_sha256"]
        sequences += range(checkpoint["sequence_start"], checkpoint["sequence_end"] + 1)
    yield previous == watermark["last_checkpoint_sha256"], "head of the chain"
    yield sorted(sequences) == [*range(1, watermark["confirmed_sequence"] + 1)], "sequences"


def find_faults(path):
    connection = sqlite3.connect(path)
    connection.row_factory = sqlite3.Row
    connection.execute("BEGIN")  # a delivery may go on meanwhile
    checkpoints = defaultdict(list)  # of each lane: no index leads to them
    for *lane, row in connection.execute(
        "SELECT wallet_address, instance_id, rowid FROM contributor_accepted_checkpoints"
        " ORDER BY sequence_start"
    ):
        checkpoints[*lane].append(row)
    faults = []
    for watermark in connection.execute("SELECT * FROM contributor_compaction_watermarks"):
        lane = checkpoints[watermark["wallet_address"], watermark["instance_id"]]
        try:
            for sound, what in check_lane(connection, watermark, lane):
                if not sound:
                    faults.append(f"lane {watermark['instance_id']}: {what}")
        except (ValueError, KeyError, TypeError) as error:
            faults.append(f"lane {watermark['instance_id']}: {error!r}")
    connection.close()
    return faults


if __name__ == "__main__":
    found = find_faults(sys.argv[1])
    print(*found, sep="\n")
    sys.exit(bool(found))
