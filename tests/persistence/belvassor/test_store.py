"""The Store reports as stored what is stored, whatever happens in between."""

import os
import sqlite3
import sys
import threading
import time
from concurrent.futures import ThreadPoolExecutor
from contextlib import closing, suppress
from itertools import count
from multiprocessing import get_context
from pathlib import Path

import pytest
from contributor_store import capture, event, open_store, rows
from processes import in_child

from quillmere.persistence import belvassor


def count_events(store):
    return rows(store, "SELECT COUNT(*) FROM contributor_events")[0][0]


def bundle(record, mutation=lambda cursor: None):
    return belvassor.ContributorCaptureBundle(mutation, (event(record),), 1)


def set_author(cursor):
    cursor.execute("INSERT INTO authors (id, wallet_address) VALUES ('a', 'w')")


def test_processes_may_open_a_new_store_at_once(place):
    context = get_context("fork")
    ready = context.Barrier(8)

    def open_and_capture(number):
        ready.wait(60)
        store = open_store(*place.arguments)
        capture(store, event(number))
        store.close()

    processes = [context.Process(target=open_and_capture, args=(number,)) for number in range(8)]
    for process in processes:
        process.start()
    for process in processes:
        process.join(60)
    assert [process.exitcode for process in processes] == [0] * 8
    assert count_events(place.open()) == 8


def test_processes_may_capture_the_same_records_at_once(place):
    context = get_context("fork")
    ready = context.Barrier(2)

    def capture_all(number):
        store = open_store(*place.arguments)
        lanes = ["a", "b", "c", "d"][:: 1 if number else -1]
        ready.wait(60)
        for record in range(50):
            capture(store, *(event(record, instance=lane) for lane in lanes))
        store.close()

    processes = [context.Process(target=capture_all, args=(number,)) for number in range(2)]
    for process in processes:
        process.start()
    for process in processes:
        process.join(60)
    assert [process.exitcode for process in processes] == [0, 0]
    assert count_events(place.open()) == 200


def test_an_operation_leaves_all_or_nothing(store):
    error = KeyboardInterrupt()

    def fail(cursor, dialect):
        set_author(cursor)
        raise error

    with pytest.raises(KeyboardInterrupt) as caught:
        store._run_contributor_transaction(fail)
    assert caught.value is error
    assert rows(store, "SELECT id FROM authors") == []
    assert store._run_contributor_transaction(lambda cursor, dialect: set_author(cursor)) is None
    assert rows(store, "SELECT id FROM authors") == [("a",)]


def interrupt(number, action):
    """Presses Ctrl-C as `action` begins its nth call of a Python function; returns its error."""
    calls = count(1)

    def trace(frame, event, argument):
        if frame.f_code is threading.Condition.__exit__.__code__:
            return  # which would stay locked: a gap of the host's own
        if next(calls) == number:
            sys.settrace(None)
            raise KeyboardInterrupt

    sys.settrace(trace)
    try:
        action()
    except BaseException as error:
        return error
    finally:
        sys.settrace(None)


@pytest.mark.filterwarnings("ignore::pytest.PytestUnraisableExceptionWarning")  # in a __del__
def test_an_interrupt_at_any_moment_leaves_a_sound_store(place):
    store = place.open()

    def fail(cursor, dialect):
        set_author(cursor)
        raise LookupError

    for number in count(1):
        error = interrupt(number, lambda: store._run_contributor_transaction(fail))
        assert rows(store, "SELECT id FROM authors") == []  # while the error is being handled
        if isinstance(error, LookupError):
            break
    for number in count(1):
        error = interrupt(number, store.close)
        store.close()
        if error is None:
            break
        store = place.open()


def test_an_interrupted_capture_holds_up_no_other(store):
    """Also where one comes as the host's own functions return, with a lock taken."""
    capture(store, event("first"))

    def press_at(number):
        returns = count(1)

        def profile(frame, event, argument):
            if event == "return" and next(returns) == number:
                sys.setprofile(None)
                raise KeyboardInterrupt

        return profile

    for number in count(1):
        sys.setprofile(press_at(number))
        try:
            capture(store, event(f"interrupted {number}"))
            break
        except KeyboardInterrupt:
            other = threading.Thread(target=capture, args=[store, event(f"{number}")], daemon=True)
            other.start()
            other.join(30)
            assert not other.is_alive()
        finally:
            sys.setprofile(None)


def test_a_refused_bundle_leaves_its_neighbours_alone(store):
    def fail(cursor):
        set_author(cursor)
        raise SystemExit(3)

    outcomes = store._commit_contributor_capture_group(
        (bundle("a"), bundle("b", fail), bundle("c"))
    )
    assert [type(outcome).__name__ for outcome in outcomes] == [
        "ContributorCaptureResult",
        "SystemExit",
        "ContributorCaptureResult",
    ]
    assert outcomes[2].instance_sequences == (2,)
    assert rows(store, "SELECT id FROM authors") == []


def fill_disk(cursor):
    pages = cursor.execute("PRAGMA page_count").fetchone()["page_count"]
    cursor.execute(f"PRAGMA max_page_count = {pages + 2}")
    cursor.execute("INSERT INTO authors VALUES ('a', ?)", ("x" * 100_000,))


def lose_server(cursor):
    with suppress(Exception):
        cursor.execute("SELECT pg_terminate_backend(pg_backend_pid())")


@pytest.mark.parametrize("end", ["fault", "hidden fault", "COMMIT", "ROLLBACK"])
def test_nothing_is_called_stored_when_the_transaction_is_gone(store, end):
    fault = {"sqlite": fill_disk, "postgres": lose_server}[store.dialect]

    def hide_fault(cursor):
        with suppress(Exception):
            fault(cursor)
        raise KeyError("of one bundle")

    faults = {"fault": fault, "hidden fault": hide_fault}
    act = faults.get(end, lambda cursor: cursor.execute(end))
    with pytest.raises(store._connection.Error, match="disk is full|(?i:savepoint)|closed"):
        store._commit_contributor_capture_group((bundle("a"), bundle("b", act), bundle("c")))
    stored = rows(store, "SELECT source_record_id FROM contributor_events")
    assert stored == ([("a",)] if end == "COMMIT" else [])
    # The next unit of work goes on, on a new connection if need be.
    if store.dialect == "sqlite":
        store._connection.execute("PRAGMA max_page_count = 100000")
    outcomes = store._commit_contributor_capture_group((bundle("a"), bundle("c")))
    assert [outcome.instance_sequences for outcome in outcomes] == [(1,), (2,)]


def test_a_hidden_error_is_no_commit(store):
    def hide(cursor, dialect):
        set_author(cursor)
        with suppress(Exception):
            cursor.execute("SELECT 1 FROM nothing")

    if store.dialect == "postgres":  # which then refuses everything up to the rollback
        with pytest.raises(RuntimeError, match="ended before it could be committed"):
            store._run_contributor_transaction(hide)
        assert rows(store, "SELECT id FROM authors") == []
    else:
        store._run_contributor_transaction(hide)
        assert rows(store, "SELECT id FROM authors") == [("a",)]


def test_a_read_may_update_after_another_store_has_written(place):
    store, other = place.open(), place.open()

    def read(cursor, dialect):
        cursor.execute("SELECT id FROM authors").fetchall()
        commit = other._commit_contributor_capture_group
        writer = threading.Thread(target=commit, args=((bundle("a"),),))
        writer.start()
        writer.join(60)
        set_author(cursor)

    store._run_contributor_read(read)
    assert rows(other, "SELECT id FROM authors") == [("a",)]
    assert count_events(store) == 1


@pytest.mark.parametrize("inner", ["transaction", "read", "capture", "close"])
@pytest.mark.parametrize("outer", ["transaction", "read", "mutation"])
def test_units_of_work_do_not_nest(place, outer, inner):
    """They would wait for themselves for ever."""
    store, other = place.open(), place.open()
    begin = {
        "transaction": lambda: other._run_contributor_transaction(print),
        "read": lambda: store._run_contributor_read(print),
        "capture": lambda: other.capture_contributor_events(
            source_mutation=print, prepared_events=(event("b"),)
        ),
        "close": store.close,
    }[inner]
    with pytest.raises(RuntimeError, match="already open on this thread"):
        if outer == "mutation":
            capture(store, event("a"), mutation=lambda cursor: begin())
        else:
            getattr(store, f"_run_contributor_{outer}")(lambda cursor, dialect: begin())
    assert capture(store, event("a")).instance_sequences == (1,)


def test_a_forked_process_opens_a_store_of_its_own(place):
    store = place.open()
    capture(store, event("a"))

    def work():
        for use in (lambda: capture(store, event("b")), lambda: count_events(store), store.close):
            with pytest.raises(RuntimeError, match="forked"):
                use()
        own = open_store(*place.arguments)
        assert capture(own, event("b")).instance_sequences == (2,)
        own.close()

    assert in_child(work) == 0
    assert capture(store, event("c")).instance_sequences == (3,)


def test_a_process_forked_within_a_unit_of_work_leaves_it_to_its_parent(place):
    store, parent = place.open(), os.getpid()

    def write(cursor, dialect):
        set_author(cursor)
        if (child := os.fork()) == 0:
            raise SystemExit  # which rolls back
        os.waitpid(child, 0)

    try:
        store._run_contributor_transaction(write)
    finally:
        if os.getpid() != parent:
            os._exit(0)
    assert rows(store, "SELECT id FROM authors") == [("a",)]


def test_a_forked_store_outlives_its_parents(place):
    """It must hold locks of its own, whatever its parent was doing at the fork."""
    context = get_context("fork")
    opened, closed = context.Event(), context.Event()
    busy = threading.Event()

    def work():
        own = open_store(*place.arguments)
        capture(own, event("b"))
        opened.set()
        assert closed.wait(60)
        capture(own, event("c"))

    def write(cursor, dialect):
        set_author(cursor)
        busy.set()
        time.sleep(0.05)  # for the fork to begin meanwhile

    store = place.open()
    writer = threading.Thread(target=store._run_contributor_transaction, args=(write,))
    writer.start()
    assert busy.wait(60)
    process = context.Process(target=work)
    process.start()
    writer.join(60)
    assert opened.wait(60)
    store.close()
    closed.set()
    process.join(60)
    assert process.exitcode == 0
    assert count_events(place.open()) == 2


def test_a_closed_store_takes_nothing(store):
    store.close()
    store.close()
    with pytest.raises(belvassor.ContributorPersistenceClosed):
        capture(store, event("a"))


def test_threads_may_close_a_store_at_once(store):
    capture(store, event("a"))
    with ThreadPoolExecutor(4) as pool:
        for closed in [pool.submit(store.close) for _ in range(4)]:
            closed.result(60)


def test_a_process_may_leave_the_folder_in_which_it_opened_a_store(tmp_path, monkeypatch):
    monkeypatch.chdir(tmp_path)
    store = open_store("store")
    monkeypatch.chdir("/")
    assert capture(store, event("a")).instance_sequences == (1,)
    store.close()


def test_a_new_folder_is_its_owners_alone(place):
    place.open()
    assert Path(place.arguments[0]).stat().st_mode & 0o777 == 0o700


def test_a_store_of_an_older_version_goes_on(tmp_path):
    store = open_store(tmp_path)
    capture(store, event("a"))
    store.close()
    with closing(sqlite3.connect(store._db_path)) as file:
        file.executescript(
            "DROP INDEX contributor_event_outbox_by_due_time;"
            "CREATE INDEX contributor_event_outbox_by_attempt_time"
            " ON contributor_event_outbox (next_attempt_at_utc) WHERE state = 'pending';"
            "PRAGMA journal_mode = DELETE; PRAGMA page_size = 4096; VACUUM"
        )
    store = open_store(tmp_path)
    assert capture(store, event("a"), event("b")).instance_sequences == (1, 2)
    indexes = rows(store, "SELECT name FROM sqlite_master WHERE name LIKE '%outbox_by%'")
    assert indexes == [("contributor_event_outbox_by_due_time",)]
    assert rows(store, "PRAGMA page_size") == [(4096,)]
    store.close()


def test_a_capture_outwaits_another_process_that_writes(tmp_path, monkeypatch):
    monkeypatch.setattr(belvassor, "SQLITE_BUSY_TIMEOUT_MS", 10)
    store = open_store(tmp_path)
    with closing(sqlite3.connect(store._db_path)) as other, ThreadPoolExecutor(1) as pool:
        other.execute("BEGIN IMMEDIATE")
        captured = pool.submit(capture, store, event("a"))
        with pytest.raises(TimeoutError):
            captured.result(0.2)
        other.rollback()
        assert captured.result(60).instance_sequences == (1,)
    store.close()


def test_a_reading_that_updates_outwaits_another_process_that_writes(tmp_path, monkeypatch):
    monkeypatch.setattr(belvassor, "SQLITE_BUSY_TIMEOUT_MS", 10)
    store = open_store(tmp_path)
    readings = []
    with closing(sqlite3.connect(store._db_path)) as other:
        other.execute("BEGIN IMMEDIATE")

        def read(cursor, dialect):
            readings.append(cursor)
            if len(readings) == 3:
                other.rollback()
            set_author(cursor)
            return cursor.execute("SELECT id FROM authors").fetchall()

        assert store._run_contributor_read(read) == [{"id": "a"}]
    store.close()
