"""Shows from outside whether a search runs on a data directory, and which searches do.

Each has a seat: one locked byte of a file that stays empty. The system lets go of a lock when the
process ends, however it ends, but also as soon as the process closes any descriptor of the file. So one
that searches there keeps its descriptor, and asks with that.
"""

import fcntl
import os
import secrets
import struct
from contextlib import suppress
from pathlib import Path

from quillmere import private_files

_FILE = "searches.lock"
_LOCK = "hhqqi4x"  # as the system describes one: kind, whence, start, length, process
# By file and process: a descriptor, and the seats of the searches.
_seats: dict[tuple[int, int, int], tuple[int, dict[str, int]]] = {}


def holder(data_dir: str | Path) -> int | None:
    """The process id of a running search, or None when there is none."""
    file = Path(data_dir) / _FILE
    with suppress(FileNotFoundError):
        if os.access(file, os.W_OK) and not file.is_symlink():
            descriptor, seats = _own_seats(data_dir)
            return os.getpid() if seats else _other_process(descriptor, 0, 0)
        with open(file) as asked:  # this process cannot search there
            return _other_process(asked.fileno(), 0, 0)
    return None


def _other_process(descriptor: int, start: int, length: int) -> int | None:
    """That has locked one of these bytes."""
    asked = struct.pack(_LOCK, fcntl.F_WRLCK, os.SEEK_SET, start, length, 0)
    kind, *_, process = struct.unpack(_LOCK, fcntl.fcntl(descriptor, fcntl.F_GETLK, asked))
    return None if kind == fcntl.F_UNLCK else process


def take_seat(data_dir: str | Path, search: str) -> int:
    """A number that is taken until this search leaves it, or this process ends."""
    descriptor, seats = _own_seats(data_dir)
    if search not in seats:
        seat = secrets.randbits(62)
        fcntl.lockf(descriptor, fcntl.LOCK_EX, 1, seat)
        seats[search] = seat
    return seats[search]


def leave_seat(data_dir: str | Path, search: str) -> None:
    descriptor, seats = _own_seats(data_dir)
    if search in seats:
        fcntl.lockf(descriptor, fcntl.LOCK_UN, 1, seats.pop(search))


def is_taken(data_dir: str | Path, seat: int) -> bool:
    """Whether the search with this seat still runs."""
    descriptor, seats = _own_seats(data_dir)
    return seat in seats.values() or _other_process(descriptor, seat, 1) is not None


def _own_seats(data_dir: str | Path) -> tuple[int, dict[str, int]]:
    """The same for every name of the directory, and others once it was removed and made anew."""
    file = Path(data_dir) / _FILE
    with suppress(FileNotFoundError):
        if own := _seats.get(_key(os.lstat(file))):
            return own
    # Of two threads that come first, one leaves a second descriptor: closing it would end all locks.
    descriptor = private_files.open_lock(file)
    return _seats.setdefault(_key(os.fstat(descriptor)), (descriptor, {}))


def _key(file: os.stat_result) -> tuple[int, int, int]:
    return file.st_dev, file.st_ino, os.getpid()
