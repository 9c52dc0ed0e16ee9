"""Shows from outside whether a search runs on a data directory.

The system lets go of the lock when the process ends, however it ends, but also as soon as the
process closes any descriptor of the file. So a process that may hold it must not ask for the holder.
"""

import fcntl
import os
from contextlib import suppress
from pathlib import Path

_FILE = "worker.lock"
_held: dict[str, int] = {}  # by file, the process that took it: a forked one has to take its own


def hold(data_dir: str | Path) -> None:
    """Takes the lock for the life of this process, unless another one has it."""
    file = os.path.realpath(Path(data_dir) / _FILE)
    if _held.get(file) == os.getpid():
        return
    descriptor = os.open(file, os.O_RDWR | os.O_CREAT, 0o644)
    try:
        fcntl.lockf(descriptor, fcntl.LOCK_EX | fcntl.LOCK_NB)
    except BlockingIOError:
        os.close(descriptor)
        return
    _held[file] = os.getpid()
    os.ftruncate(descriptor, 0)
    os.write(descriptor, str(os.getpid()).encode())


def holder(data_dir: str | Path) -> str | None:
    """The process id of the running search, or None when there is none."""
    with suppress(FileNotFoundError), open(Path(data_dir) / _FILE) as file:
        try:
            fcntl.lockf(file, fcntl.LOCK_SH | fcntl.LOCK_NB)
        except BlockingIOError:
            return file.read()
    return None
