"""What a contributor keeps outlives a power failure, of which only the last writes may be lost."""

import os
import signal
import subprocess
import sys
from pathlib import Path
from random import Random

from quillmere.search_tracking import SearchTracker

BLOCK = 4096
random = Random(1)
PROGRAM = """
import os, signal, sys
from pathlib import Path
from quillmere import private_files
from quillmere.search_tracking import SearchTracker

folder = Path(sys.argv[1])
tracker = SearchTracker(folder)
for number in range(1, 31):
    tracker.update_submission_status(str(number), "found", is_stats_json="x" * 3000)
    os.kill(os.getpid(), signal.SIGSTOP)
    if number % 10 == 0:
        tracker.close()
        private_files.write(folder / "kept.json", str(number))
"""


def write_what_is_left(folder, flushed, target):
    """Of each file what was flushed, and of what was written since then any blocks."""
    target.mkdir()
    for file in folder.iterdir():
        new = file.read_bytes()
        before = flushed / str(file.stat().st_ino)
        old = before.read_bytes() if before.exists() else b""
        left = bytearray(random.choice([old, new]))
        written = random.choice([0, 0.5, 1])
        for start in range(0, len(left), BLOCK):
            block = slice(start, min(start + BLOCK, len(left)))
            source = new if random.random() < written else old
            left[block] = source[block].ljust(block.stop - start, b"\0")
        (target / file.name).write_bytes(left)


def check(folder):
    kept = folder / "kept.json"
    with SearchTracker(folder).transaction() as record:
        assert record.execute("PRAGMA integrity_check").fetchone()[0] == "ok"
        rows = record.execute("SELECT submission_id FROM submissions ORDER BY rowid")
        ids = [int(number) for (number,) in rows]
    assert ids == [*range(1, len(ids) + 1)]
    assert len(ids) >= (int(kept.read_text()) if kept.exists() else 0)


def test_a_power_failure(tmp_path):
    folder, flushed, disk = (tmp_path / name for name in ("data", "flushed", "disk.so"))
    flushed.mkdir()
    source = Path(__file__).with_name("disk.cpp")
    compiler = os.environ.get("CXX", "c++").split()
    subprocess.run([*compiler, "-shared", "-fPIC", "-o", disk, source], check=True)
    preloaded = f"{os.environ.get('LD_PRELOAD', '')} {disk}"
    program = subprocess.Popen(
        [sys.executable, "-c", PROGRAM, folder],
        env=os.environ | {"LD_PRELOAD": preloaded, "FLUSHED_DIR": str(flushed)},
    )
    failures = 0
    try:
        while os.WIFSTOPPED(status := os.waitpid(program.pid, os.WUNTRACED)[1]):
            for _ in range(3):
                left = tmp_path / str(failures)
                write_what_is_left(folder, flushed, left)
                check(left)
                failures += 1
            program.send_signal(signal.SIGCONT)
    finally:
        program.kill()
        program.wait()
    assert status == 0
    assert failures >= 90
