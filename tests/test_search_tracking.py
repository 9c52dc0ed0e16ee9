"""Several processes record in one file."""

import multiprocessing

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
