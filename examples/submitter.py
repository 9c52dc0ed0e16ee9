"""A submitter: takes the signals that a search has queued to the service, and asks what became of
them. Each answer goes into the record of the search.
"""

import json
import sqlite3
from collections.abc import Callable
from contextlib import closing
from http.client import HTTPException
from pathlib import Path

from quillmere.search_tracking import TRACKER_FILE
from quillmere.submissions.prestoval import notify_submission_status

WAITING = """
SELECT DISTINCT submission_queue.eval_id, payload_json
FROM submission_queue LEFT JOIN submissions ON submission_id = submission_queue.eval_id
WHERE status IS NULL OR status = 'signal_is_validating'
"""


def submit_signals(data_dir: Path, request: Callable[[str, bytes], dict]) -> int:
    """Asks once for each signal that the service has not decided on; returns how many are left.

    It knows a signal by its id, so that one whose answer was lost can be sent again.
    """
    with closing(sqlite3.connect(data_dir / TRACKER_FILE, timeout=30)) as record:
        waiting = record.execute(WAITING).fetchall()
    left = 0
    for eval_id, payload_json in waiting:
        payload = json.loads(payload_json)
        signal = {name: value for name, value in payload.items() if not name.startswith("_")}
        try:
            answer = request("submit", json.dumps(signal).encode())
            notify_submission_status(
                eval_id,
                answer["status"],
                data_dir=str(data_dir),
                payment=answer.get("payment"),
                rejection_reason=answer.get("rejection_reason"),
                require_tracker=True,
            )
        except (OSError, HTTPException, ValueError, LookupError, TypeError):
            left += 1  # no answer, or none that means anything
            continue
        left += answer["status"] == "signal_is_validating"
    return left
