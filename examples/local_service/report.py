"""What became of everything that was ever delivered from a data directory."""

import sqlite3
from collections import Counter
from contextlib import closing
from pathlib import Path

from checkpoint_chain import find_faults

from quillmere.persistence.store import STORE_FILE
from quillmere.search_tracking import TRACKER_FILE


def print_report(data_dir: Path) -> bool:
    """Returns whether the chain of checkpoints is sound."""
    with closing(sqlite3.connect(data_dir / TRACKER_FILE, timeout=30)) as record:
        submissions = record.execute("SELECT status, rejection_reason FROM submissions").fetchall()
    outcomes = Counter(_outcome(*submission) for submission in submissions)
    print(f"{len(submissions):,} signals submitted{_list(outcomes)}.")

    with closing(sqlite3.connect(data_dir / STORE_FILE, timeout=30)) as store:
        ((confirmed, checkpoints),) = store.execute(
            "SELECT (SELECT SUM(confirmed_sequence) FROM contributor_compaction_watermarks),"
            " (SELECT COUNT(*) FROM contributor_accepted_checkpoints)"
        )
        receipts = store.execute("SELECT trust_state FROM contributor_rejection_proofs").fetchall()
    confirmed = confirmed or 0
    outcomes = Counter(
        "rejected with a receipt in doubt"
        if state == "quarantined"
        else "rejected with a sound receipt"
        for (state,) in receipts
    )
    outcomes["accepted"] = confirmed - len(receipts)
    print(f"{confirmed:,} events delivered{_list(outcomes)}.")

    faults = find_faults(data_dir / STORE_FILE)
    print(*faults, sep="\n", end="\n" if faults else "")
    print(f"The chain of {checkpoints:,} checkpoints is {'broken' if faults else 'sound'}.")
    return not faults


def _outcome(status: str, rejection_reason: str | None) -> str:
    if status == "signal_is_rejected":
        return f"refused ({rejection_reason})"
    return {"signal_useful": "accepted"}.get(status, "undecided")


def _list(outcomes: Counter) -> str:
    counts = [f"{count:,} {outcome}" for outcome, count in sorted(outcomes.items()) if count]
    return f": {', '.join(counts)}" if counts else ""
