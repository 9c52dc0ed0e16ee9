"""No connection to a SQLite file is open, and no transaction under way, while a process forks.

SQLite notes for each process which locks it holds on a file. A forked process would inherit the
notes but not the locks: it could take the file for locked for ever, or write into a log that its
parent deletes.

The interpreter reports and drops whatever a fork hook raises, and forks all the same. So an
interrupt, such as Ctrl-C, waits until the hooks are through.
"""

import os
import signal
import sqlite3
import threading
import time
from collections.abc import Callable
from contextlib import ExitStack
from typing import Any
from weakref import WeakSet

_INTERRUPTS = (signal.SIGINT, signal.SIGTERM)
_DELAY_SECONDS = 0.05  # in which the hooks of others end, too

_handlers: dict[int, Any] = {}  # of the program, for which `_note` stands in meanwhile
_noted: set[tuple[int, int]] = set()  # process and signal


class _Thread(threading.local):
    fork: ExitStack | None = None  # what this thread keeps others from while it forks


_thread = _Thread()


def _note(number: int, frame: object) -> None:
    _noted.add((os.getpid(), number))


def _hold_interrupts() -> None:
    if threading.current_thread() is not threading.main_thread():
        return  # no other thread is interrupted
    for number in _INTERRUPTS:
        handler = signal.getsignal(number)
        if callable(handler) and handler is not _note:
            _handlers[number] = handler
            signal.signal(number, _note)


def _come_later(number: int) -> None:
    main = threading.main_thread().ident

    def come() -> None:
        while signal.getsignal(number) is _note:
            time.sleep(0.001)
        time.sleep(_DELAY_SECONDS)
        signal.pthread_kill(main, number)

    threading.Thread(target=come).start()


def _let_interrupts_come() -> None:
    if threading.current_thread() is not threading.main_thread():
        return
    while _noted:
        process, number = _noted.pop()
        if process == os.getpid():  # and not the parent of this one
            _come_later(number)
    for number, handler in _handlers.items():
        if signal.getsignal(number) is _note:
            try:
                signal.signal(number, handler)
            except BaseException:  # it came as soon as it could
                _come_later(number)


_adding = threading.Lock()
_users: WeakSet[Any] = WeakSet()
_in_child: list[Callable[[], None]] = []


def add_user(user: Any) -> None:
    """Of a SQLite file, with one connection. Whoever works with `_connection` holds `_lock` and takes
    it out meanwhile; whoever finds none opens it.
    """
    user._lock, user._connection = threading.RLock(), None
    with _adding:
        _users.add(user)


def in_child(action: Callable[[], None]) -> None:
    """Each forked process begins with it, maybe twice."""
    _in_child.append(action)


def _begin() -> None:
    _hold_interrupts()
    _thread.fork = ExitStack()
    _thread.fork.enter_context(_adding)
    for user in [*_users]:
        _thread.fork.enter_context(user._lock)
        connection, user._connection = user._connection, None
        if connection is not None:
            # Its log is read anew later; writing it into the file now would hold up the fork.
            connection.setconfig(sqlite3.SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE)
            connection.close()


def _begin_if_interrupted() -> None:
    if not _thread.fork:
        _note(signal.SIGINT, None)  # which the first one could not hold back yet
        _begin()


def _end_in_parent() -> None:
    _thread.fork.close()
    _thread.fork = None
    _let_interrupts_come()


def _end_in_child() -> None:
    global _adding
    _adding = threading.Lock()
    for user in [*_users]:
        user._lock = threading.RLock()
    for action in _in_child:
        action()
    _thread.fork = None
    _let_interrupts_come()


os.register_at_fork(before=_begin_if_interrupted, after_in_child=_end_in_child)
# What is registered last begins first. A process that another thread than the main one has forked
# can be interrupted at once.
os.register_at_fork(before=_begin, after_in_parent=_end_in_parent, after_in_child=_end_in_child)
