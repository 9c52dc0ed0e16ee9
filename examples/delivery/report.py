"""What a delivery has brought on."""

import json
import sqlite3
from collections import Counter
from contextlib import closing
from datetime import UTC, datetime
from pathlib import Path

from local_search.report import outcome
from local_search.signals import formula

from quillmere.__main__ import visible
from quillmere.persistence.store import STORE_FILE, Store
from quillmere.search_tracking import TRACKER_FILE

from .checkpoint_chain import find_faults

SHOWN = 10
ANSWERS = """
SELECT submission_id, status, submissions.rejection_reason, payment_usdc, graph_json
FROM submissions JOIN evaluations ON eval_id = submission_id
WHERE updated_at >= ? ORDER BY payment_usdc DESC, sharpe DESC
"""
EVENTS = (
    "SELECT SUM(confirmed_sequence) FROM contributor_compaction_watermarks",
    "SELECT trust_state FROM contributor_rejection_proofs",
)


class Report:
    """Begins before the delivery, and says what has changed since."""

    def __init__(self, data_dir: Path):
        self._data_dir = data_dir
        self._start = datetime.now(UTC).isoformat().replace("+00:00", "Z")
        self._events = self._count_events()

    def print(self) -> bool:
        """Returns whether the chain of checkpoints is sound."""
        with closing(sqlite3.connect(self._data_dir / TRACKER_FILE, timeout=30)) as record:
            answers = record.execute(ANSWERS, [self._start]).fetchall()
        outcomes = Counter(outcome(status, reason) for _, status, reason, *_ in answers)
        print(visible(_sum("signals submitted", outcomes)))
        for eval_id, status, reason, payment, graph in answers[:SHOWN]:
            earned = f"{payment:.2f} USDC" if payment else ""
            signal = formula(json.loads(graph))
            print(visible(f"  {eval_id}  {outcome(status, reason)}  {earned:9}  {signal}"))
        if len(answers) > SHOWN:
            print(f"  and {len(answers) - SHOWN:,} more")
        print(_sum("events delivered", self._count_events() - self._events))

        faults = find_faults(self._data_dir / STORE_FILE)
        for fault in faults:
            print(visible(fault))
        print(f"The chain of checkpoints is {'broken' if faults else 'sound'}.")
        return not faults

    def _count_events(self) -> Counter:
        """Those that were ever delivered, by what became of them."""
        with closing(Store(self._data_dir)) as store:
            ((confirmed,),), receipts = store._run_contributor_read(
                lambda cursor, dialect: [cursor.execute(query).fetchall() for query in EVENTS]
            )
        outcomes = Counter(
            "rejected with a receipt in doubt"
            if state == "quarantined"
            else "rejected with a sound receipt"
            for (state,) in receipts
        )
        outcomes["accepted"] = (confirmed or 0) - len(receipts)
        return outcomes


def _sum(what: str, outcomes: Counter) -> str:
    counts = [f"{count:,} {outcome}" for outcome, count in sorted(outcomes.items()) if count]
    return f"{outcomes.total():,} {what}{': ' * bool(counts)}{', '.join(counts)}."
