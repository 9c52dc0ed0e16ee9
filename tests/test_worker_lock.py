import os

import pytest

from quillmere import worker_lock


@pytest.mark.parametrize(
    "take", [worker_lock.hold, lambda folder: worker_lock.take_seat(folder, "search")]
)
def test_an_alarm_passes_for_no_missing_directory(tmp_path, monkeypatch, take):
    def ring(path):
        raise TimeoutError

    with monkeypatch.context() as patch, pytest.raises(TimeoutError):
        patch.setattr(os, "lstat", ring)
        take(tmp_path)
