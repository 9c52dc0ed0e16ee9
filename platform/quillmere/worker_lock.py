"""Shows from outside whether a search runs on a data directory, and which searches do.

The system lets go of a lock when the process ends, however it ends, but also as soon as the
process closes any descriptor of the file. So a process that may hold it must not ask for the holder.
"""

import fcntl
import os
import secrets
import struct
from contextlib import suppress
from pathlib import Path

from quillmere import private_files

_FILE = "worker.lock"
_LOCK = "hhqqi4x"  # as the system describes one: kind, whence, start, length, process
_held: dict[str, int] = {}  # by file, the process that took it: a forked one has to take its own


def hold(data_dir: str | Path) -> bool:
    """Takes the lock for the life of this process, unless another one has it; whether it has it."""
    file = _path(data_dir, _FILE)
    if _held.get(file) == os.getpid():
        return True
    descriptor = private_files.open_lock(file)
    try:
        fcntl.lockf(descriptor, fcntl.LOCK_EX | fcntl.LOCK_NB)
    except BlockingIOError:
        os.close(descriptor)
        return False
    _held[file] = os.getpid()
    return True


def holder(data_dir: str | Path) -> int | None:
    """The process id of the running search, or None when there is none."""
    with suppress(FileNotFoundError), open(Path(data_dir) / _FILE) as file:
        asked = struct.pack(_LOCK, fcntl.F_WRLCK, os.SEEK_SET, 0, 0, 0)
        kind, *_, process = struct.unpack(_LOCK, fcntl.fcntl(file, fcntl.F_GETLK, asked))
        return None if kind == fcntl.F_UNLCK else process
    return None


_SEATS = "searches.lock"
_seats: dict[str, tuple[int, int, dict[str, int]]] = {}  # by file: process, descriptor, searches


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
    if seat in seats.values():
        return True
    try:
        fcntl.lockf(descriptor, fcntl.LOCK_EX | fcntl.LOCK_NB, 1, seat)
    except BlockingIOError:
        return True
    fcntl.lockf(descriptor, fcntl.LOCK_UN, 1, seat)
    return False


def _own_seats(data_dir: str | Path) -> tuple[int, dict[str, int]]:
    """A seat is one locked byte of a file that stays empty."""
    file = _path(data_dir, _SEATS)
    process, descriptor, seats = _seats.get(file, (None, -1, {}))
    if process != os.getpid():
        descriptor, seats = private_files.open_lock(file), {}
        _seats[file] = os.getpid(), descriptor, seats
    return descriptor, seats


def _path(data_dir: str | Path, name: str) -> str:
    """The same for every name of the directory; a link in it is not followed."""
    # Strictly, or what a signal's handler raises could pass for a directory that is not there.
    return os.path.join(os.path.realpath(data_dir, strict=True), name)
