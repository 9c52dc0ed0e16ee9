import os
import shutil

import pytest
from processes import in_child

from quillmere import worker_lock


def test_a_program_asks_while_it_searches(tmp_path):
    """Closing the file would end its own search for all others."""
    seat = worker_lock.take_seat(tmp_path, "search")
    assert worker_lock.holder(tmp_path) == os.getpid()

    def look():
        assert worker_lock.is_taken(tmp_path, seat)

    assert in_child(look) == 0
    worker_lock.leave_seat(tmp_path, "search")
    assert worker_lock.holder(tmp_path) is None


def test_others_see_a_search_in_a_directory_that_was_made_anew(tmp_path):
    record = tmp_path / "record"
    record.mkdir()
    worker_lock.take_seat(record, "former")
    shutil.rmtree(record)
    record.mkdir()
    worker_lock.take_seat(record, "search")

    def look():
        assert worker_lock.holder(record) == os.getppid()

    assert in_child(look) == 0


def test_whoever_asks_may_meet_a_link(tmp_path):
    """No search takes its lock through one, so there is none."""
    (tmp_path / "file").touch()
    (tmp_path / "searches.lock").symlink_to("file")
    assert worker_lock.holder(tmp_path) is None


def test_an_alarm_passes_for_no_missing_directory(tmp_path, monkeypatch):
    def ring(path):
        raise TimeoutError

    with monkeypatch.context() as patch, pytest.raises(TimeoutError):
        patch.setattr(os, "lstat", ring)
        worker_lock.take_seat(tmp_path, "search")
