"""Several threads and processes record in one file."""

import multiprocessing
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
