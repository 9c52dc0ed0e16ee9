"""The search tracker: simulation attempts in one SQLite file of the data directory."""

import sqlite3
from collections.abc import Iterator, Sequence
from contextlib import closing, contextmanager, suppress
from datetime import UTC, datetime
from pathlib import Path
from typing import Any
from uuid import uuid4

from quillmere import private_files, worker_lock
from quillmere.persistence import forks
from quillmere.simulation import calderun

TRACKER_FILE = "search_tracking.sqlite3"
PAGE_BYTES = 16 * 1024  # of a new file; an attempt fills most of a smaller page
SCHEMA = """
CREATE TABLE IF NOT EXISTS simulation_attempts (
    attempt_id TEXT PRIMARY KEY,
    product_run_id TEXT,
    ordinal INTEGER NOT NULL,
    source_path TEXT,
    eval_type TEXT,
    algorithm TEXT,
    rotation_identifier TEXT,
    graph_json TEXT,
    expression_identity TEXT NOT NULL,
    era_number INTEGER,
    market_id TEXT,
    data_shape_json TEXT,
    lifecycle_state TEXT NOT NULL,
    created_at TEXT NOT NULL,
    dispatched_at TEXT,
    backtest_started_at TEXT,
    finalized_at TEXT,
    terminal_disposition TEXT,
    backtest_completed INTEGER NOT NULL DEFAULT 0,
    generated_stats_json TEXT,
    candidate_stats_json TEXT,
    stats_construction_blocker_json TEXT,
    expected_columns_json TEXT,
    per_column_inventory_json TEXT,
    inventory_version TEXT,
    threshold_gate_json TEXT,
    failure_category TEXT,
    failure_reason TEXT,
    failure_detail_json TEXT,
    classification_source TEXT,
    classification_version TEXT,
    eval_id TEXT,
    sim_id TEXT,
    prepared_submission_payload_json TEXT,
    submission_id TEXT,
    submission_disposition TEXT
);
CREATE INDEX IF NOT EXISTS attempts_by_run ON simulation_attempts (product_run_id, ordinal);
CREATE INDEX IF NOT EXISTS attempts_by_end
    ON simulation_attempts (terminal_disposition, finalized_at);
CREATE TABLE IF NOT EXISTS search_runs (
    product_run_id TEXT PRIMARY KEY,
    seat INTEGER NOT NULL  -- taken while it is recorded
);
CREATE TABLE IF NOT EXISTS simulation_attempt_transmissions (
    attempt_id TEXT NOT NULL REFERENCES simulation_attempts (attempt_id),
    transmission_ordinal INTEGER NOT NULL,
    method TEXT NOT NULL,
    url TEXT NOT NULL,
    body_text TEXT,
    transmitted_at TEXT NOT NULL,
    PRIMARY KEY (attempt_id, transmission_ordinal)
);
CREATE TABLE IF NOT EXISTS submissions (
    submission_id TEXT PRIMARY KEY,
    status TEXT NOT NULL,
    updated_at TEXT NOT NULL,
    is_stats_json TEXT,
    payment_json TEXT,
    rejection_reason TEXT,
    payment_usdc REAL,
    useful_flag INTEGER,
    signal_pool_name TEXT,
    agent_is_correlation REAL,
    is_correlation REAL,
    is_pnl_mi REAL,
    agent_is_pnl_mi REAL,
    failure_reason TEXT,
    failure_detail TEXT
);
"""


def _now() -> str:
    return datetime.now(UTC).isoformat().replace("+00:00", "Z")


class SearchTracker:
    """Keeps its connection for the next call, and serves one thread at a time."""

    def __init__(self, data_dir: str | Path, identity: Any = None) -> None:
        forks.add_user(self)
        private_files.make_folder(data_dir)
        private_files.make_database(Path(data_dir) / TRACKER_FILE)
        self._data_dir = data_dir
        self._identity = identity

    def close(self) -> None:
        """The next call opens what it needs."""
        with self._lock:
            connection, self._connection = self._connection, None
            if connection is not None:
                with closing(connection):
                    connection.rollback()

    __del__ = close  # by itself, a connection stays open until the collector comes, also in forks

    def _connect(self) -> sqlite3.Connection:
        forks.check()
        # By itself, `sqlite3` begins no transaction before an INSERT in a Turkish locale, whose small
        # letter for I is another one.
        connection = sqlite3.connect(
            Path(self._data_dir) / TRACKER_FILE,
            timeout=30,
            isolation_level=None,
            check_same_thread=False,
        )
        connection.row_factory = sqlite3.Row
        try:
            connection.execute(f"PRAGMA page_size = {PAGE_BYTES}")  # of a new file
            with suppress(sqlite3.OperationalError):  # somebody reads an older file
                connection.execute("PRAGMA journal_mode = WAL")
            connection.executescript(
                "PRAGMA synchronous = NORMAL; PRAGMA temp_store = MEMORY;"
                # Whoever opens the record first reads the whole log.
                f"PRAGMA wal_autocheckpoint = 200; {SCHEMA}"
            )
        except BaseException:
            connection.close()
            raise
        return connection

    def flush(self) -> None:
        """What is on record until now outlives a power failure, too."""
        with self._lock, closing(self._connect()) as connection:
            connection.execute("PRAGMA synchronous = FULL")
            connection.execute("PRAGMA user_version = 1")  # waits for the disk, with all before it

    @contextmanager
    def transaction(self, begin: str = "BEGIN IMMEDIATE") -> Iterator[sqlite3.Connection]:
        """What it writes survives the end of this process, however it ends. A power failure may undo
        the last ones: waiting for the disk takes longer than most backtests. Within another
        transaction of the same thread, it is a part of that one.

        What it reads stays true until it writes. One that only reads keeps no other process from
        writing if it begins with "BEGIN".
        """
        with self._lock:
            connection = self._connection = self._connection or self._connect()
            if connection.in_transaction:
                yield connection
                return
            try:
                connection.execute(begin)
                yield connection
                forks.check()
                connection.commit()
            except BaseException:
                self.close()
                raise

    def create_simulation_attempt(
        self,
        *,
        product_run_id: str,
        source_path: str,
        graph: Any,
        algorithm: str,
        rotation_identifier: str,
        era_number: int,
        market_id: str,
        data_shape: Any,
        expected_columns: Sequence[str],
        eval_type: str,
    ) -> str:
        attempt = {
            "attempt_id": uuid4().hex,
            "product_run_id": product_run_id,
            "source_path": source_path,
            "eval_type": eval_type,
            "algorithm": algorithm,
            "rotation_identifier": rotation_identifier,
            "graph_json": calderun.json_text(graph),
            "expression_identity": calderun.graph_identity(graph),
            "era_number": era_number,
            "market_id": market_id,
            "data_shape_json": calderun.json_text(data_shape),
            "expected_columns_json": calderun.json_text(expected_columns),
            "lifecycle_state": "created",
            "created_at": _now(),
        }
        names = ", ".join(attempt)
        values = ", ".join(f":{name}" for name in attempt)
        with self.transaction() as connection:
            connection.execute(
                f"INSERT INTO simulation_attempts (ordinal, {names}) SELECT"
                f" COALESCE(MAX(ordinal), 0) + 1, {values} FROM simulation_attempts"
                " WHERE product_run_id IS :product_run_id",
                attempt,
            )
            connection.execute(
                "INSERT OR REPLACE INTO search_runs VALUES (?, ?)",
                (product_run_id, worker_lock.take_seat(self._data_dir, product_run_id)),
            )
        return attempt["attempt_id"]

    def is_running(self, product_run_id: str) -> bool:
        """Whether somebody still records this run."""
        with self.transaction() as connection:
            run = connection.execute(
                "SELECT seat FROM search_runs WHERE product_run_id = ?", (product_run_id,)
            ).fetchone()
        return run is not None and worker_lock.is_taken(self._data_dir, run["seat"])

    def end_run(self, product_run_id: str) -> None:
        """What it has left is for others to finish. Nothing is written: the disk may be full."""
        worker_lock.leave_seat(self._data_dir, product_run_id)

    def mark_simulation_attempt_dispatched(self, attempt_id: str) -> None:
        self._update_open_attempt(
            attempt_id, {"lifecycle_state": "dispatched", "dispatched_at": _now()}
        )

    def mark_simulation_attempt_backtest_started(self, attempt_id: str) -> None:
        self._update_open_attempt(
            attempt_id, {"lifecycle_state": "backtest_started", "backtest_started_at": _now()}
        )

    def finalize_simulation_attempt(self, attempt_id: str, **evidence: Any) -> None:
        """Finalizes the attempt once, and only with complete and coherent evidence."""
        calderun.validate_finalization(**evidence)
        inventory = evidence["per_column_inventory"]
        self._update_open_attempt(
            attempt_id,
            {
                "lifecycle_state": "finalized",
                "finalized_at": _now(),
                "terminal_disposition": evidence["terminal_disposition"],
                "backtest_completed": evidence["backtest_completed"],
                "generated_stats_json": calderun.json_text(evidence["generated_stats"]),
                "candidate_stats_json": calderun.json_text(evidence["candidate_stats"]),
                "stats_construction_blocker_json": calderun.json_text(
                    evidence["stats_construction_blocker"]
                ),
                "expected_columns_json": calderun.json_text(evidence["expected_columns"]),
                "per_column_inventory_json": calderun.json_text(inventory),
                "inventory_version": inventory["version"],
                "threshold_gate_json": calderun.json_text(evidence["threshold_gate"]),
                "failure_category": evidence["failure_category"],
                "failure_reason": evidence["failure_reason"],
                "failure_detail_json": calderun.json_text(evidence.get("failure_detail")),
                "classification_source": evidence["classification_source"],
                "classification_version": calderun.ATTEMPT_CLASSIFICATION_VERSION,
            },
        )

    def _update_open_attempt(self, attempt_id: str, values: dict[str, Any]) -> None:
        assignments = ", ".join(f"{name} = :{name}" for name in values)
        with self.transaction() as connection:
            changed = connection.execute(
                f"UPDATE simulation_attempts SET {assignments}"
                " WHERE attempt_id = :attempt_id AND finalized_at IS NULL",
                values | {"attempt_id": attempt_id},
            ).rowcount
        if changed != 1:
            raise RuntimeError(f"simulation attempt is unknown or finalized: {attempt_id}")

    def simulation_attempts(self, limit: int) -> list[dict[str, Any]]:
        """The latest attempts, newest first, each with its transmissions."""
        limit = calderun.validate_attempt_read_limit(limit)
        latest = "FROM simulation_attempts ORDER BY rowid DESC LIMIT ?"
        with self.transaction() as connection:
            rows = connection.execute(
                f"SELECT {', '.join(calderun.ATTEMPT_READ_COLUMNS)} {latest}", (limit,)
            ).fetchall()
            transmissions = connection.execute(
                f"SELECT {', '.join(calderun.ATTEMPT_TRANSMISSION_READ_COLUMNS)}"
                " FROM simulation_attempt_transmissions"
                f" WHERE attempt_id IN (SELECT attempt_id {latest})"
                " ORDER BY attempt_id, transmission_ordinal",
                (limit,),
            ).fetchall()
        attempts = [calderun.public_attempt_row(row) for row in rows]
        calderun.attach_attempt_transmissions(attempts, transmissions)
        return attempts

    def update_submission_status(self, submission_id: str, status: str, **evidence: Any) -> bool:
        """Keeps the latest status, and of all evidence the latest that was given."""
        values = {
            "submission_id": submission_id,
            "status": status,
            "updated_at": _now(),
            **evidence,
        }
        updates = ", ".join(f"{name} = COALESCE(excluded.{name}, {name})" for name in values)
        with self.transaction() as connection:
            connection.execute(
                f"INSERT INTO submissions ({', '.join(values)})"
                f" VALUES ({', '.join(f':{name}' for name in values)})"
                f" ON CONFLICT (submission_id) DO UPDATE SET {updates}",
                values,
            )
        return True
