"""No connection to a SQLite file is open while a process forks.

SQLite notes for each process which locks it holds on a file. A forked process would inherit the
notes but not the locks: it could take the file for locked for ever, or write into a log that its
parent deletes. So a fork waits for the units of work of other threads, and closes all connections.

It does not wait for ever: the other thread may wait for this one. What is forked in the middle of a
unit of work runs, but opens no such file.
"""

import _thread
import ctypes
import os
import signal
import sqlite3
import threading
import time
from traceback import walk_tb
from typing import Any
from weakref import ref

_LONGEST_WAIT_SECONDS = 5.0
_DELAY_SECONDS = 0.05  # of an interrupt, in which the hooks of others end, too

_users: list[ref[Any]] = []
_adding = threading.RLock()
_is_cut_off = False  # forked while a connection was open


class _Fork(threading.local):
    """Of this thread, while its hooks run."""

    locks: tuple[Any, ...] = ()  # that keep other threads from working
    all_closed: bool | None = None  # None before and after


_fork = _Fork()


def add_user(user: Any) -> None:
    """Of a SQLite file, with one connection. Whoever works with `_connection` holds `_lock`, and opens
    it after `check` if there is none.
    """
    user._lock, user._connection = threading.RLock(), None
    with _adding:
        _users.append(ref(user, _users.remove))


def check() -> None:
    if _is_cut_off:
        raise RuntimeError(
            "forked in the middle of a transaction, this process cannot use a record"
        )


def leave_open(connection: Any) -> None:
    """For good, in a process that was forked within its transaction: whatever closes it, or rolls back,
    would break what the parent writes.
    """
    ctypes.pythonapi.Py_IncRef(ctypes.py_object(connection))


def _living_users() -> list[Any]:
    return [user for known in [*_users] if (user := known()) is not None]


def _take(lock: Any, deadline: float) -> bool:
    is_taken = lock.acquire(timeout=max(0.0, deadline - time.monotonic()))
    if is_taken:
        _fork.locks += (lock,)
    return is_taken


def _close(user: Any, deadline: float) -> bool:
    is_in_use = user._lock._is_owned()  # by this very thread
    if not _take(user._lock, deadline) or is_in_use:
        return False
    if connection := user._connection:
        # Its log is read anew later; writing it into the file now would hold up the fork.
        connection.setconfig(sqlite3.SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE)
        connection.close()
        user._connection = None
    return True


def _begin() -> None:
    if _fork.all_closed is not None:  # it is registered twice
        return
    try:
        _put_interrupts_off()
    except BaseException as error:  # one was quicker
        _come_again(error)
        _put_interrupts_off()
    deadline = time.monotonic() + _LONGEST_WAIT_SECONDS
    closed = [_take(_adding, deadline)]
    closed += [_close(user, deadline) for user in _living_users()]
    _fork.all_closed = all(closed)


def _end_in_parent() -> None:
    for lock in _fork.locks:
        lock.release()
    _fork.locks, _fork.all_closed = (), None
    _let_interrupts_come()


def _end_in_child() -> None:
    global _adding, _is_cut_off
    _is_cut_off = _is_cut_off or not _fork.all_closed
    _adding = threading.RLock()
    for user in _living_users():
        if user._connection:
            leave_open(user._connection)
        user._lock, user._connection = threading.RLock(), None
    _fork.locks, _fork.all_closed = (), None
    _let_interrupts_come()


# The interpreter drops whatever a fork hook raises. So an interrupt, such as Ctrl-C, comes again when
# the hooks of all parts have ended.

_INTERRUPTS = (
    signal.SIGINT,
    signal.SIGTERM,
    signal.SIGALRM,
    signal.SIGHUP,
    signal.SIGUSR1,
    signal.SIGUSR2,
)
_handlers: dict[int, Any] = {}  # of the program, for which `_come_later` stands in meanwhile


def _come_later(number: int, frame: Any) -> None:
    # No `Thread`: an interrupt while that starts could leave a lock of it taken, for ever.
    _thread.start_new_thread(_send, (threading.get_ident(), number))


def _come_again(error: BaseException) -> None:
    """Repeats the signal whose handler has raised this: its code is where the error came from."""
    codes = [frame.f_code for frame, _ in walk_tb(error.__traceback__)]
    for number in _INTERRUPTS:
        handler = _handlers.get(number) or signal.getsignal(number)
        is_usual = handler is signal.default_int_handler and isinstance(error, KeyboardInterrupt)
        if is_usual or getattr(handler, "__code__", None) in codes:
            return _come_later(number, None)


def _send(main: int, number: int) -> None:
    time.sleep(_DELAY_SECONDS)
    if callable(signal.getsignal(number)):  # or it would end the program, which has a new one
        signal.pthread_kill(main, number)


def _put_interrupts_off() -> None:
    if threading.current_thread() is threading.main_thread():  # no other is interrupted
        for number in _INTERRUPTS:
            if callable(handler := signal.getsignal(number)):
                _handlers.setdefault(number, handler)
                signal.signal(number, _come_later)


def _let_interrupts_come() -> None:
    if threading.current_thread() is threading.main_thread():
        try:
            while _handlers:
                number = [*_handlers][-1]
                if signal.getsignal(number) is _come_later:  # and nobody has set another one
                    signal.signal(number, _handlers[number])
                del _handlers[number]
        except BaseException as error:  # one came at once
            _come_again(error)
        finally:
            if _handlers:
                _let_interrupts_come()


# The first to be called is the last one here. It may be interrupted before it puts interrupts off:
# then the other does the work.
os.register_at_fork(before=_begin)
os.register_at_fork(before=_begin, after_in_parent=_end_in_parent, after_in_child=_end_in_child)
