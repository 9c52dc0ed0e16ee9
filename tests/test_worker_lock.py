import os

import pytest

from quillmere import worker_lock


def test_an_alarm_passes_for_no_missing_directory(tmp_path, monkeypatch):
    def ring(path):
        raise TimeoutError

    with monkeypatch.context() as patch, pytest.raises(TimeoutError):
        patch.setattr(os, "lstat", ring)
        worker_lock.take_seat(tmp_path, "search")
