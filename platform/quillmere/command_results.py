"""What the commands that only read have to show, taken from a data directory."""

import os
import sqlite3
from collections.abc import Iterator
from contextlib import closing, contextmanager, suppress
from datetime import UTC, datetime
from importlib import metadata
from pathlib import Path
from typing import Any

from quillmere import worker_lock
from quillmere.auth_onboarding.identity import resolve_identity_for_data_dir
from quillmere.search_tracking import SCHEMA, TRACKER_FILE

_FAILED = "('validation_failed', 'backtest_failed', 'resource_blocked', 'submission_failed')"


@contextmanager
def open_record(data_dir: Path) -> Iterator[sqlite3.Connection]:
    """One state of all that was tracked; nothing is created where nothing was."""
    file = data_dir / TRACKER_FILE
    if file.exists():
        # Open for writing, or a crashed writer's last transaction could not be rolled back.
        options = "mode=rw"
        if not os.access(data_dir, os.W_OK) and not Path(f"{file}-wal").exists():
            options = "immutable=1"  # a backup, say: SQLite could not make the log that it reads
        connection = sqlite3.connect(f"{file.absolute().as_uri()}?{options}", uri=True, timeout=30)
    else:
        connection = sqlite3.connect(":memory:")
    with closing(connection):
        connection.executescript(SCHEMA)  # a search that has just begun may not have come to it
        connection.row_factory = sqlite3.Row
        connection.execute("BEGIN")
        yield connection


def _value(connection: sqlite3.Connection, query: str) -> Any:
    """The first value of the first row, or None."""
    return next(iter(connection.execute(query).fetchone() or ()), None)


def _age(time: str | None) -> float | None:
    """Seconds since then."""
    return time and (datetime.now(UTC) - datetime.fromisoformat(time)).total_seconds()


def _library_version() -> str | None:
    with suppress(metadata.PackageNotFoundError):
        return metadata.version("quillmere")
    return None


def status(data_dir: Path) -> dict[str, Any]:
    pid = worker_lock.holder(data_dir)
    result = {
        "running": pid is not None,
        "pid": pid,
        "library_version": _library_version(),
        "earnings": earnings(data_dir),
    }
    with open_record(data_dir) as tracked:
        if result["running"]:
            newest_write = _value(
                tracked,
                "SELECT MAX(time) FROM (SELECT MAX(finalized_at) AS time FROM simulation_attempts"
                " UNION ALL SELECT MAX(created_at, COALESCE(dispatched_at, ''),"
                " COALESCE(backtest_started_at, '')) FROM simulation_attempts"
                " WHERE terminal_disposition IS NULL)",
            )
            result["process_health"] = {"heartbeat_age_seconds": _age(newest_write)}
        result["algorithm"] = _value(
            tracked, "SELECT algorithm FROM simulation_attempts ORDER BY rowid DESC LIMIT 1"
        )
        result["signals_found"] = _value(
            tracked,
            "SELECT COUNT(*) FROM simulation_attempts"
            " WHERE terminal_disposition IN ('accepted', 'pending')",
        )
        result["signals_submitted"] = _value(tracked, "SELECT COUNT(*) FROM submissions")
        failures = tracked.execute(
            "SELECT failure_reason FROM simulation_attempts"
            f" WHERE terminal_disposition IN {_FAILED}"
            # By an interrupt: an error would have left its text.
            " AND NOT (failure_reason = 'tarnwick_aborted' AND failure_detail_json IS '\"\"')"
            " ORDER BY finalized_at DESC LIMIT 3"
        )
        result["recent_errors"] = [reason for (reason,) in failures]
    return result


def events(data_dir: Path) -> dict[str, Any]:
    with open_record(data_dir) as tracked:
        submissions = tracked.execute(
            "SELECT submission_id AS event, status AS state, payment_usdc, failure_reason AS error,"
            " CASE WHEN failure_reason IS NOT NULL THEN 'error' END AS severity"
            " FROM submissions ORDER BY updated_at DESC LIMIT 20"
        ).fetchall()
        more = _value(tracked, "SELECT COUNT(*) FROM submissions") - len(submissions)
    events = [
        {name: row[name] for name in row.keys() if row[name] is not None}  # noqa: SIM118
        for row in submissions
    ]
    for event in events:
        if "payment_usdc" in event:
            event["payment_usdc"] = _rounded(event["payment_usdc"])
    if more:
        events.append({"event": f"and {more:,} older ones"})
    return {"events": events}


def _rounded(usdc: float) -> str:
    return f"{usdc:.2f}"


def _amount(usdc: float) -> dict[str, str]:
    return {"display": _rounded(usdc), "currency": "USDC"}


def earnings(data_dir: Path) -> dict[str, Any]:
    with open_record(data_dir) as tracked:
        latest_status = _value(tracked, "SELECT MAX(updated_at) FROM submissions")
        payments = tracked.execute(
            "SELECT submission_id, status, payment_usdc, updated_at FROM submissions"
            " WHERE payment_usdc IS NOT NULL ORDER BY updated_at DESC"
        ).fetchall()
    if not payments:
        return {"error": "no payment is recorded yet"}
    owed = [payment for payment in payments if payment["status"] != "paid"]
    result = {
        "owed": _amount(sum(payment["payment_usdc"] for payment in owed)),
        "fromCache": True,
        "ageSeconds": _age(latest_status),
        "showRecords": True,
        "perSignalAvailable": True,
        "records": [
            {
                "amount": _amount(payment["payment_usdc"]),
                "occurredAtUtc": payment["updated_at"][:19] + "Z",
                "signalId": payment["submission_id"],
            }
            for payment in owed
        ],
    }
    with suppress(OSError, ValueError):
        result["walletAddress"] = resolve_identity_for_data_dir(data_dir)["wallet_address"]
    return result
