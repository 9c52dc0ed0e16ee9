"""Shows from outside whether a search runs on a data directory, and which searches do.

The system lets go of a lock when the process ends, however it ends, but also as soon as the
process closes any descriptor of the file. So a process that may hold it must not ask for the holder.
"""

import fcntl
import os
import secrets
from contextlib import suppress
from pathlib import Path

_FILE = "worker.lock"
_held: dict[str, int] = {}  # by file, the process that took it: a forked one has to take its own


def hold(data_dir: str | Path) -> bool:
    """Takes the lock for the life of this process, unless another one has it; whether it has it."""
    file = os.path.realpath(Path(data_dir) / _FILE)
    if _held.get(file) == os.getpid():
        return True
    descriptor = os.open(file, os.O_RDWR | os.O_CREAT, 0o644)
    try:
        fcntl.lockf(descriptor, fcntl.LOCK_EX | fcntl.LOCK_NB)
    except BlockingIOError:
        os.close(descriptor)
        return False
    _held[file] = os.getpid()
    os.ftruncate(descriptor, 0)
    os.write(descriptor, str(os.getpid()).encode())
    return True


def holder(data_dir: str | Path) -> str | None:
    """The process id of the running search, or None when there is none."""
    with suppress(FileNotFoundError), open(Path(data_dir) / _FILE) as file:
        try:
            fcntl.lockf(file, fcntl.LOCK_SH | fcntl.LOCK_NB)
        except BlockingIOError:
            return file.read()
    return None


_SEATS = "searches.lock"
_seats: dict[str, tuple[int, int, int]] = {}  # by file: the process, its descriptor and its seat


def own_seat(data_dir: str | Path) -> int:
    """A number that is taken as long as this process lives."""
    return _sit_down(data_dir)[1]


def is_taken(data_dir: str | Path, seat: int) -> bool:
    """Whether the process with this seat is alive."""
    descriptor, own = _sit_down(data_dir)
    if seat == own:
        return True
    try:
        fcntl.lockf(descriptor, fcntl.LOCK_EX | fcntl.LOCK_NB, 1, seat)
    except BlockingIOError:
        return True
    fcntl.lockf(descriptor, fcntl.LOCK_UN, 1, seat)
    return False


def _sit_down(data_dir: str | Path) -> tuple[int, int]:
    """A seat is one locked byte of a file that stays empty."""
    file = os.path.realpath(Path(data_dir) / _SEATS)
    process, descriptor, seat = _seats.get(file, (None, -1, -1))
    if process != os.getpid():
        descriptor, seat = os.open(file, os.O_RDWR | os.O_CREAT, 0o644), secrets.randbits(62)
        fcntl.lockf(descriptor, fcntl.LOCK_EX, 1, seat)
        _seats[file] = os.getpid(), descriptor, seat
    return descriptor, seat
