"""The Store of a data directory: it owns the connection and every transaction on it.

Whatever ends a transaction early, a full disk, a lost server or the operation itself, must never
look like success: nothing is reported as stored before its COMMIT has been answered.
"""

import os
import shutil
import sqlite3
import threading
import time
from collections.abc import Callable, Sequence
from contextlib import closing, suppress
from pathlib import Path
from typing import Any

from quillmere import private_files
from quillmere.persistence import belvassor, forks
from quillmere.persistence.postgres_schema import POSTGRES_DDLS
from quillmere.persistence.search_tracking_schema import CONTRIBUTOR_STATS_SQLITE_DDLS

STORE_FILE = "contributor.sqlite3"
PAGE_BYTES = 16 * 1024  # an event fills most of a smaller page, and the rest stays empty
_LONGEST_WAIT_SECONDS = 30  # for other processes that write into the same file
_SCHEMA_LOCK_ID = int.from_bytes(b"QUILLDDL")
_CAPTURE_LOCK_ID = int.from_bytes(b"QUILLCAP")

Operation = Callable[[Any, str], Any]


class _Thread(threading.local):
    works = False  # inside a unit of work


_thread = _Thread()


class _Store:
    """What both kinds of Store do. Any thread may use one, but only of the process that made it."""

    dialect: str
    _begin: str
    _begin_group: str  # of captures
    _tables: Sequence[str]  # statements

    def __init__(
        self,
        data_dir: str | Path,
        disk_policy: Any,
        free_usable_bytes: Callable[[], int] | None,
    ) -> None:
        folder = Path(data_dir).resolve()  # the process may go to another one
        self._disk_policy = disk_policy or belvassor.default_contributor_disk_reserve_policy()
        self._free_usable_bytes = free_usable_bytes or (lambda: shutil.disk_usage(folder).free)
        self._process = os.getpid()
        self._closing = threading.RLock()
        self._closed = False
        try:
            self._when_free(lambda: self._run(self._create_tables, begin=None))
            self._runtime = belvassor.acquire_contributor_persistence_runtime(
                data_directory=str(folder), transaction_owner=self
            )
        except BaseException:
            self._drop_connection()
            raise

    def close(self) -> None:
        if self._closed:
            return
        self._check_use()
        with self._closing:
            # The writer still commits what is queued, for which it needs the lock and the
            # connection.
            self._runtime.release()
            with self._lock:
                self._closed = True
                self._drop_connection()

    def capture_contributor_events(
        self, *, source_mutation: Callable[[Any], object], prepared_events: tuple[object, ...]
    ) -> Any:
        """Returns when the events and what the mutation wrote are durably committed."""
        self._check_use()
        self._runtime.ensure_disk_pressure(
            policy=self._disk_policy, free_usable_bytes=self._free_usable_bytes
        )
        size = belvassor.capture_bundle_admission_bytes(prepared_events)
        bundle = belvassor.ContributorCaptureBundle(source_mutation, prepared_events, size)
        return self._runtime.coordinator.submit(bundle)

    # --- units of work ------------------------------------------------------------------

    def _run_contributor_transaction(self, operation: Operation) -> Any:
        return self._run(operation, self._begin)

    def _run(self, operation: Operation, begin: str | None) -> Any:
        """One unit of work; what is still open at its end is rolled back."""
        self._check_use()
        with self._lock:
            self._check_use()  # it may have been closed meanwhile
            connection, self._connection = self._connection or self._connect(), None
            _thread.works = True
            # Not a context manager of our own: an interrupt as its end begins would skip that.
            try:
                with closing(connection.cursor()) as cursor:
                    if begin:
                        self._when_free(lambda: cursor.execute(begin))
                    result = operation(cursor, self.dialect)
                    if begin:
                        self._check_process()  # it may have been forked meanwhile
                        self._require_transaction(connection)
                        connection.execute("COMMIT")
                    return result
            finally:
                _thread.works = False
                try:
                    if os.getpid() == self._process:
                        connection.rollback()
                        self._connection = connection
                    else:
                        forks.leave_open(connection)
                except BaseException as error:
                    # The next unit must not go on with what this one has begun.
                    with suppress(Exception):
                        connection.close()
                    if not isinstance(error, Exception):
                        raise

    def _create_tables(self, cursor: Any, dialect: str) -> None:
        for statement in self._tables:
            cursor.execute(statement)

    def _when_free(self, action: Callable[[], Any]) -> Any:
        return action()

    def _commit_contributor_capture_group(self, bundles: Sequence[Any]) -> list[object]:
        return self._run(
            lambda cursor, dialect: [
                self._capture(cursor.connection, bundle) for bundle in bundles
            ],
            self._begin_group,
        )

    def _capture(self, connection: Any, bundle: Any) -> object:
        """The bundle's result, or its error with all that it wrote undone."""
        connection.execute("SAVEPOINT bundle")
        try:
            with closing(connection.cursor()) as cursor:
                bundle.source_mutation(cursor)
                self._require_transaction(connection)
                result = belvassor.persist_prepared_events(
                    cursor, dialect=self.dialect, prepared_events=bundle.prepared_events
                )
            connection.execute("RELEASE SAVEPOINT bundle")
            return result
        except BaseException as error:
            try:
                connection.execute("ROLLBACK TO SAVEPOINT bundle")
                connection.execute("RELEASE SAVEPOINT bundle")
            except connection.Error as lost:
                # With the savepoint, the transaction of the whole group is gone. What this bundle
                # raised itself says nothing to the others.
                raise error if isinstance(error, connection.Error) else lost from None
            return error

    def _require_transaction(self, connection: Any) -> None:
        if not self._can_commit(connection):
            raise RuntimeError("the transaction ended before it could be committed")

    def _check_process(self) -> None:
        if os.getpid() != self._process:
            raise RuntimeError("a Store cannot be used in a process forked from its own")

    def _check_use(self) -> None:
        self._check_process()
        if _thread.works:  # what begins inside a unit of work would wait for that to end
            raise RuntimeError("a unit of work is already open on this thread")
        if self._closed:
            raise belvassor.ContributorPersistenceClosed("the Store is closed")

    def _drop_connection(self) -> None:
        connection, self._connection = self._connection, None
        if connection is not None:
            with suppress(Exception):
                connection.close()


class Store(_Store):
    """The contributor store in a SQLite file of the data directory."""

    dialect = "sqlite"
    _begin = _begin_group = "BEGIN IMMEDIATE"
    _tables = (_begin, *CONTRIBUTOR_STATS_SQLITE_DDLS, "COMMIT")

    def __init__(
        self,
        data_dir: str | Path,
        *,
        disk_policy: Any = None,
        free_usable_bytes: Callable[[], int] | None = None,
    ) -> None:
        private_files.make_folder(data_dir)
        private_files.make_database(Path(data_dir) / STORE_FILE)
        self._db_path = str((Path(data_dir) / STORE_FILE).resolve())
        forks.add_user(self)
        super().__init__(data_dir, disk_policy, free_usable_bytes)

    def _connect(self) -> sqlite3.Connection:
        forks.check()
        connection = sqlite3.connect(self._db_path, isolation_level=None, check_same_thread=False)
        connection.row_factory = sqlite3.Row
        connection.execute(f"PRAGMA page_size = {PAGE_BYTES}")  # of a new file
        connection.execute("PRAGMA temp_store = MEMORY")  # no other folder need be writable
        try:
            # Entering WAL mode does not wait for others that open the new file.
            self._when_free(lambda: belvassor.configure_sqlite_contributor_writer(connection))
        except BaseException:
            connection.close()
            raise
        return connection

    def _when_free(self, action: Callable[[], Any]) -> Any:
        # The longer SQLite itself waits, the more seldom it looks whether the file is free, and
        # others that have just come go first.
        deadline = time.monotonic() + _LONGEST_WAIT_SECONDS
        while True:
            try:
                return action()
            except sqlite3.OperationalError as error:
                code = getattr(error, "sqlite_errorcode", 0)  # an operation may raise its own
                busy = code & 0xFF == sqlite3.SQLITE_BUSY
                if not busy or time.monotonic() > deadline:
                    raise
            time.sleep(0.005)

    def _can_commit(self, connection: sqlite3.Connection) -> bool:
        return connection.in_transaction

    def _run_contributor_read(self, operation: Operation) -> Any:
        # Each statement by itself: an update after a read would fail at once if another
        # connection had written in between, and an early write lock would keep captures waiting.
        # A reading whose update found the file busy begins anew.
        return self._when_free(lambda: self._run(operation, begin=None))


class PostgresStore(_Store):
    """The contributor store on a PostgreSQL server."""

    dialect = "postgres"
    # Stricter levels make simultaneous first writers of a row fail instead of wait.
    _begin = "BEGIN ISOLATION LEVEL READ COMMITTED"
    # One group after the other: they lock lanes in any order, and may hold the same event.
    _begin_group = f"{_begin}; SELECT pg_advisory_xact_lock({_CAPTURE_LOCK_ID})"
    # IF NOT EXISTS does not keep two processes from creating the same table at once.
    _tables = (
        f"SELECT pg_advisory_lock({_SCHEMA_LOCK_ID})",
        *POSTGRES_DDLS,
        f"SELECT pg_advisory_unlock({_SCHEMA_LOCK_ID})",
    )

    def __init__(
        self,
        data_dir: str | Path,
        db_url: str,
        *,
        disk_policy: Any = None,
        free_usable_bytes: Callable[[], int] | None = None,
    ) -> None:
        private_files.make_folder(data_dir)
        self._db_url = db_url
        self._lock, self._connection = threading.Lock(), None
        super().__init__(data_dir, disk_policy, free_usable_bytes)

    def _connect(self) -> Any:
        import psycopg
        from psycopg.rows import dict_row

        return psycopg.connect(self._db_url, autocommit=True, row_factory=dict_row)

    def _can_commit(self, connection: Any) -> bool:
        # After an error that the operation kept to itself, the server answers COMMIT by rolling
        # back, and without a transaction by a mere warning.
        return connection.info.transaction_status.name == "INTRANS"

    _run_contributor_read = _Store._run_contributor_transaction


def _forget_runtimes() -> None:
    """Their threads and locks are the parent's."""
    belvassor._CONTRIBUTOR_RUNTIME_REGISTRY = {}
    belvassor._CONTRIBUTOR_RUNTIME_REGISTRY_LOCK = threading.RLock()


os.register_at_fork(after_in_child=_forget_runtimes)
