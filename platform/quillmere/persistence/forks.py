"""Fork hooks that run to their end.

The interpreter reports and drops whatever a hook raises, and forks all the same. So an interrupt,
such as Ctrl-C, waits until the hooks are through.
"""

import os
import signal
import threading
import time
from collections.abc import Callable
from typing import Any

_INTERRUPTS = (signal.SIGINT, signal.SIGTERM)
_DELAY_SECONDS = 0.05  # in which the hooks of others end, too

_handlers: dict[int, Any] = {}  # of the program, for which `_note` stands in meanwhile
_noted: set[tuple[int, int]] = set()  # process and signal


class _Thread(threading.local):
    forks = False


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


_Hook = Callable[[], None]
_hooks: list[tuple[_Hook, _Hook, _Hook]] = []  # of all, so that interrupts wait for the last one


def register(
    *,
    before: _Hook,
    after_in_parent: _Hook = lambda: None,
    after_in_child: _Hook = lambda: None,  # may run twice
) -> None:
    """Like `os.register_at_fork`. All three run on the thread that forks."""
    _hooks.append((before, after_in_parent, after_in_child))


def _begin() -> None:
    _hold_interrupts()
    _thread.forks = True
    for before, _, _ in reversed(_hooks):
        before()


def _begin_if_interrupted() -> None:
    if not _thread.forks:
        _note(signal.SIGINT, None)  # which the first one could not hold back yet
        _begin()


def _end(actions: list[_Hook]) -> None:
    try:
        for after in actions:
            after()
    finally:
        _thread.forks = False
        _let_interrupts_come()


def _end_in_parent() -> None:
    _end([after for _, after, _ in _hooks])


def _end_in_child() -> None:
    _end([after for _, _, after in _hooks])


os.register_at_fork(before=_begin_if_interrupted, after_in_child=_end_in_child)
# What is registered last begins first. A process that another thread than the main one has forked
# can be interrupted at once.
os.register_at_fork(before=_begin, after_in_parent=_end_in_parent, after_in_child=_end_in_child)
