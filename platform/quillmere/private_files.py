"""What a contributor keeps is theirs alone: the one place that opens folders, locks and drafts.

A data directory may come from somebody else, with links in it that lead to other files.
"""

import fcntl
import os
import re
import stat
from collections.abc import Iterator
from contextlib import contextmanager, suppress
from pathlib import Path

_KEPT = re.compile(r".+\.(lock|json|new|sqlite3(-journal|-wal|-shm)?)")


def make_folder(folder: str | Path) -> None:
    """Its owner's alone, also when it stands already: but not one that serves other things too,
    as a home does, for others may have to get there.
    """
    folder = Path(folder)
    folder.mkdir(0o700, parents=True, exist_ok=True)
    found = folder.stat()
    if not _is_open(found) or found.st_mode & stat.S_ISVTX:
        return
    if all(_KEPT.fullmatch(name) for name in os.listdir(folder)):
        folder.chmod(0o700)


def _is_open(found: os.stat_result) -> bool:
    """Whether something of ours is open to others."""
    return found.st_uid == os.geteuid() and bool(found.st_mode & (stat.S_IRWXG | stat.S_IRWXO))


def make_database(file: str | Path) -> None:
    """An empty one, unless it exists. SQLite would let others read it where they get there.

    One that exists is not opened: closing it would end the locks that SQLite has on it.
    """
    try:
        os.close(os.open(file, os.O_WRONLY | os.O_CREAT | os.O_EXCL, 0o600))
    except FileExistsError:
        found = os.lstat(file)
        if stat.S_ISREG(found.st_mode) and _is_open(found):
            os.chmod(file, 0o600)


def open_lock(file: str | Path) -> int:
    """A descriptor to take locks with. What stands in the file is left alone."""
    descriptor = os.open(file, os.O_RDWR | os.O_CREAT | os.O_NOFOLLOW, 0o600)
    if _is_open(os.fstat(descriptor)):  # whoever reads it could take a lock, too
        os.fchmod(descriptor, 0o600)
    return descriptor


@contextmanager
def locked(file: str | Path, *, wait: bool = True) -> Iterator[None]:
    """Nobody else has this lock meanwhile. Without `wait`, BlockingIOError says that somebody has."""
    descriptor = open_lock(file)
    try:
        fcntl.flock(descriptor, fcntl.LOCK_EX | (0 if wait else fcntl.LOCK_NB))
        yield
    finally:
        # Closing is not enough: a process that was forked meanwhile has the descriptor, too.
        fcntl.flock(descriptor, fcntl.LOCK_UN)
        os.close(descriptor)


def write(file: Path, text: str) -> None:
    """All of it or nothing, also when the power fails; one writer at a time."""
    draft = file.with_suffix(".new")
    draft.unlink(missing_ok=True)  # of a writer that was killed
    with open(draft, "x", opener=lambda path, flags: os.open(path, flags, 0o600)) as new:
        new.write(text)
        new.flush()
        os.fsync(new.fileno())
    os.replace(draft, file)
    folder = os.open(file.parent, os.O_RDONLY | os.O_DIRECTORY)
    try:
        with suppress(OSError):  # not every mount can flush one
            os.fsync(folder)
    finally:
        os.close(folder)
