"""Several threads and processes record in one file."""

import multiprocessing
import os
import subprocess
import sys
import threading
from itertools import count

import pytest
from processes import in_child

from quillmere.search_tracking import SearchTracker


def test_a_forked_process_writes_while_its_parent_closes(tmp_path):
    """Each needs locks of its own, or one deletes the log that the other writes into."""
    tracker = SearchTracker(tmp_path)
    tracker.update_submission_status("parent", "found")
    processes = multiprocessing.get_context("fork")
    begun, closed = processes.Event(), processes.Event()

    def record():
        with tracker.transaction():
            begun.set()
            assert closed.wait(10)
            tracker.update_submission_status("child", "found")

    child = processes.Process(target=record)
    child.start()
    assert begun.wait(10)
    tracker.close()
    closed.set()
    child.join()
    with tracker.transaction() as connection:
        assert connection.execute("SELECT COUNT(*) FROM submissions").fetchone()[0] == 2


def test_threads_record_while_their_process_forks(tmp_path):
    """Each fork closes the connections that all threads use."""
    trackers = [SearchTracker(tmp_path), SearchTracker(tmp_path)]
    recorded, failures, stop = [], [], threading.Event()

    def record(number):
        try:
            for ordinal in count():
                if stop.is_set():
                    break
                name = f"{number} {ordinal}"
                trackers[number % 2].update_submission_status(name, "found")
                recorded.append(name)
        except BaseException as error:
            failures.append(error)

    threads = [threading.Thread(target=record, args=(number,)) for number in range(4)]
    for thread in threads:
        thread.start()
    for number in range(100):
        name = f"child {number}"
        assert in_child(lambda name=name: trackers[0].update_submission_status(name, "found")) == 0
        recorded.append(name)
    stop.set()
    for thread in threads:
        thread.join()
    assert failures == []
    with trackers[0].transaction() as connection:
        stored = connection.execute("SELECT submission_id FROM submissions").fetchall()
        assert connection.execute("PRAGMA integrity_check").fetchone()[0] == "ok"
    assert sorted(row[0] for row in stored) == sorted(recorded)


def test_a_process_forked_within_a_transaction_leaves_the_record_alone(tmp_path):
    tracker = SearchTracker(tmp_path)

    def record():
        for use in tracker, SearchTracker(tmp_path):
            with pytest.raises(RuntimeError, match="forked in the middle of a transaction"):
                use.update_submission_status("child", "found")

    with tracker.transaction() as connection:
        tracker.update_submission_status("parent", "found")
        assert in_child(record) == 0
    assert in_child(lambda: tracker.update_submission_status("child", "found")) == 0
    with tracker.transaction() as connection:
        assert connection.execute("SELECT COUNT(*) FROM submissions").fetchone()[0] == 2


def test_a_forked_process_leaves_a_transaction_while_its_parent_writes_the_next(tmp_path):
    tracker, parent, (told, tell) = SearchTracker(tmp_path), os.getpid(), os.pipe()
    try:
        with tracker.transaction() as connection:
            connection.execute("CREATE TABLE large (text)")
            if (child := os.fork()) == 0:
                os.read(told, 1)
    finally:
        if os.getpid() != parent:
            os._exit(0)
    with tracker.transaction() as connection:
        rows = [["x" * 3000]] * 2000  # more than SQLite keeps in memory
        connection.executemany("INSERT INTO large VALUES (?)", rows)
        os.write(tell, b" ")
        os.waitpid(child, 0)
    with tracker.transaction() as connection:
        assert connection.execute("SELECT COUNT(*) FROM large").fetchone()[0] == len(rows)
        assert connection.execute("PRAGMA integrity_check").fetchone()[0] == "ok"


# Each child leaves the transaction, and ends like any program.
FORKS_WITHIN_TRANSACTIONS = """
import os, sys, time
from quillmere.search_tracking import SearchTracker

tracker = SearchTracker(sys.argv[1])
for number in range(60):
    with tracker.transaction():
        tracker.update_submission_status(f"{number}", "found")
        if os.fork() == 0:
            time.sleep(0.003 * (number % 10))
            sys.exit()
    for more in range(8):
        tracker.update_submission_status(f"{number} {more}", "found")
        if more % 3 == 0 and os.fork() == 0:
            os._exit(0)
"""
RESETS_SIGNALS_IN_CHILDREN = """
import os, signal

signal.signal(signal.SIGTERM, print)
os.register_at_fork(after_in_child=lambda: signal.signal(signal.SIGTERM, signal.SIG_DFL))
from quillmere.persistence import forks

if (pid := os.fork()) == 0:
    os._exit(signal.getsignal(signal.SIGTERM) != signal.SIG_DFL)
assert os.waitpid(pid, 0)[1] == 0 and signal.getsignal(signal.SIGTERM) is print
"""
# A signal comes in each call that a fork makes, one after the other.
INTERRUPTS_FORKS = """
import os, signal, sys, threading
from itertools import count
from quillmere.search_tracking import SearchTracker

def fork():
    if (pid := os.fork()) == 0:
        os._exit(0)
    os.waitpid(pid, 0)

def stop(number, frame):
    if comes_now:  # and not later
        raise TimeoutError

def ring(number, frame):
    os._exit(14)  # nobody has set an alarm

signal.signal(signal.SIGUSR1, stop)
signal.signal(signal.SIGALRM, ring)
tracker, comes_now = SearchTracker(sys.argv[1]), False
for last in range(1, 100):
    def trace(*_, calls=count(1)):
        global comes_now
        if next(calls) == last:
            comes_now = True
            try:
                signal.raise_signal(signal.SIGUSR1)
            finally:
                comes_now = False
    tracker.update_submission_status("a", "found")
    sys.settrace(trace)
    try:
        fork()
    except TimeoutError:
        pass
    sys.settrace(None)
    fork()
    assert signal.getsignal(signal.SIGALRM) is ring
    other = threading.Thread(target=tracker.flush, daemon=True)
    other.start()
    other.join(20)
    assert not other.is_alive()
"""


def test_processes_forked_within_transactions_take_nothing_back(tmp_path):
    subprocess.run([sys.executable, "-c", FORKS_WITHIN_TRANSACTIONS, tmp_path], check=True)
    with SearchTracker(tmp_path).transaction() as connection:
        assert connection.execute("SELECT COUNT(*) FROM submissions").fetchone()[0] == 60 * 9
        assert connection.execute("PRAGMA integrity_check").fetchone()[0] == "ok"


def test_a_program_may_change_its_signals_in_forked_processes():
    subprocess.run([sys.executable, "-c", RESETS_SIGNALS_IN_CHILDREN], check=True)


def test_a_signal_within_a_fork_leaves_nothing_in_disorder(tmp_path):
    program = [sys.executable, "-c", INTERRUPTS_FORKS, tmp_path]
    assert subprocess.run(program, stderr=subprocess.DEVNULL).returncode == 0
