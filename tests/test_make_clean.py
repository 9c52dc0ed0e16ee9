"""`make clean` deletes what was built, and nothing that was earned."""

import shutil
import subprocess
from pathlib import Path

import pytest
from local_search import __main__ as local_search

from quillmere import private_files

MAKEFILE = Path(__file__).parents[1] / "Makefile"


def test_the_record_outlives_what_was_built(tmp_path, monkeypatch):
    shutil.copy(MAKEFILE, tmp_path)
    former = tmp_path / "build" / "search"
    for folder in (former, tmp_path / "build" / "release", tmp_path / ".venv"):
        folder.mkdir(parents=True)
        (folder / "file").touch()
    monkeypatch.setattr(local_search, "ROOT", tmp_path)

    def clean():
        subprocess.run(["make", "-C", tmp_path, "clean"], check=True, capture_output=True)
        return sorted(str(file.relative_to(tmp_path)) for file in tmp_path.rglob("file"))

    assert clean() == ["build/search/file"]
    assert local_search.default_data_dir() == tmp_path / "record"
    assert clean() == ["record/file"]


@pytest.mark.parametrize("use", ["link", "delivery"])
def test_a_former_record_that_is_in_use_stays_where_it_is(tmp_path, monkeypatch, use):
    former, disk = tmp_path / "build" / "search", tmp_path / "disk"
    disk.mkdir()
    former.parent.mkdir()
    monkeypatch.setattr(local_search, "ROOT", tmp_path)
    if use == "link":
        former.symlink_to("../disk")
        assert local_search.default_data_dir() == former
    else:
        former.mkdir()
        with private_files.locked(former / "delivery.lock"):
            assert local_search.default_data_dir() == former
        assert local_search.default_data_dir() == tmp_path / "record"
    assert local_search.default_data_dir().is_dir()
