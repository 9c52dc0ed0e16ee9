"""Who may get at what a contributor keeps."""

import os
import signal
import stat

import pytest

from quillmere import private_files
from quillmere.search_tracking import TRACKER_FILE, SearchTracker


@pytest.mark.parametrize(
    "mode, others, expected",
    [
        (None, [], 0o700),
        (0o755, [], 0o700),
        (0o755, [TRACKER_FILE, f"{TRACKER_FILE}-journal", "delivery.lock", "consent.json"], 0o700),
        (0o755, [".profile", TRACKER_FILE], 0o755),  # a home
        (0o1777, [], 0o1777),  # a place for everybody's temporary files
    ],
)
def test_others_keep_out_of_a_data_directory(tmp_path, mode, others, expected):
    folder = tmp_path / "data"
    if mode is not None:
        folder.mkdir()
        folder.chmod(mode)
    for name in others:
        (folder / name).touch()
    before = os.umask(0o022)
    try:
        SearchTracker(folder)
    finally:
        os.umask(before)
    assert stat.S_IMODE(folder.stat().st_mode) == expected
    assert stat.S_IMODE((folder / TRACKER_FILE).stat().st_mode) == 0o600


def test_a_process_forked_meanwhile_does_not_keep_a_lock(tmp_path):
    """As the workers of a search do on another thread."""
    with private_files.locked(tmp_path / "a.lock"):
        forked = os.fork()
        if forked == 0:
            signal.pause()
            os._exit(0)
    try:
        with private_files.locked(tmp_path / "a.lock", wait=False):
            pass
    finally:
        os.kill(forked, signal.SIGKILL)
        os.waitpid(forked, 0)
