"""A submitter: takes the signals that a search has queued to the service, and asks what became of
them. Each answer goes into the record of the search.

An answer carries no signature, so it may have been altered on its way. The last word on a signal
counts when it has come twice, and each answer replaces the one before.
"""

import json
import time
from contextlib import suppress
from functools import partial
from pathlib import Path

from quillmere.search_tracking import SearchTracker
from quillmere.submissions import prestoval

from .connection import NO_SENSE, Connection

LAST_WORDS = {
    *("signal_is_rejected", "signal_os_failed", "signal_useful", "signal_not_useful"),
    *("paid", "rejected"),
}
LONGEST_REASON = 1000  # characters
QUESTIONS = """
CREATE TABLE IF NOT EXISTS submission_questions (
    eval_id TEXT PRIMARY KEY,
    tries INTEGER NOT NULL,  -- since there was news
    ask_again_at REAL  -- NULL when all is said
)
"""
OPEN = """
FROM submission_queue LEFT JOIN submission_questions AS question USING (eval_id)
WHERE (question.eval_id IS NULL OR ask_again_at IS NOT NULL)
"""
# Some at a time, so that whoever also delivers events comes to it.
DUE = f"""
SELECT eval_id, payload_json, COALESCE(tries, 0) AS tries {OPEN}
AND COALESCE(ask_again_at, 0) <= ? ORDER BY ask_again_at LIMIT 100
"""
SAID = "SELECT status, payment_usdc, rejection_reason FROM submissions WHERE submission_id = ?"


def submit_signals(data_dir: Path, service: Connection, wallet: str) -> int:
    """Asks once for each signal that is due; returns how many the service has not decided on.

    It knows a signal by its id, so that one whose answer was lost can be sent again.
    """
    tracker = SearchTracker(data_dir)
    with tracker.transaction() as record:
        record.execute(QUESTIONS)
        due = record.execute(DUE, [time.time()]).fetchall()
    if due:
        tracker.flush()  # or a power failure could make us forget what the service has
    for eval_id, payload_json, tries in due:
        if service.is_resting("submit"):
            break
        payload = json.loads(payload_json)
        signal = {name: value for name, value in payload.items() if not name.startswith("_")}
        signal["wallet_address"] = wallet  # that of whoever is to be paid
        news, is_decided = False, False
        with suppress(*NO_SENSE):
            news, is_decided = service.request(
                "submit", json.dumps(signal).encode(), partial(take_over, tracker, eval_id)
            )
        tries = 1 if news else tries + 1
        ask_again_at = None if is_decided else time.time() + service.pause("submit", tries)
        with tracker.transaction() as record:
            record.execute(
                "INSERT OR REPLACE INTO submission_questions VALUES (?, ?, ?)",
                [eval_id, tries, ask_again_at],
            )
    with tracker.transaction() as record:
        return record.execute(f"SELECT COUNT(*) {OPEN}").fetchone()[0]


def take_over(tracker: SearchTracker, eval_id: str, answer: dict) -> tuple[bool, bool]:
    """Returns whether it says something else than the one before, and whether all is said."""
    status, reason = answer["status"], answer.get("rejection_reason")
    if not isinstance(reason, str | None):
        raise TypeError("a reason is a text")
    if status not in prestoval._TRACKER_VALID_STATUSES:
        raise ValueError(f"{status!r} is no status of a signal")
    with tracker.transaction() as record:
        before = record.execute(SAID, [eval_id]).fetchone()
        # Or what this answer leaves out would stay as an altered one has put it.
        record.execute("DELETE FROM submissions WHERE submission_id = ?", [eval_id])
        prestoval.notify_submission_status(
            eval_id,
            status,
            tracker=tracker,
            payment=answer.get("payment"),
            rejection_reason=reason and reason[:LONGEST_REASON],
            require_tracker=True,
        )
        news = record.execute(SAID, [eval_id]).fetchone() != before
    return news, not news and status in LAST_WORDS
