import _signal
import _thread
import _xxsubinterpreters
import builtins
import copy
import dataclasses
import gc
import importlib
import inspect
import pickle
import signal
import subprocess
import sys
import threading
import traceback
import typing
import weakref
from collections import defaultdict
from collections.abc import Generator
from concurrent.futures import ThreadPoolExecutor
from functools import partial
from itertools import count, repeat
from types import SimpleNamespace
from unittest.mock import create_autospec, patch

import pytest
import quillmere_host_probe as probe

from quillmere.cli import fenwarrow
from quillmere.search_templates import genetic, tarnwick
from quillmere.simulation import rudhaven


@pytest.mark.parametrize(
    ("args", "kwargs", "message"),
    [
        ((1, 2, 3), {}, "fixed() takes at most 2 positional arguments (3 given)"),
        ((), {"x": 1}, "fixed() takes at least 1 positional argument (0 given)"),
        ((1,), {"x": 1}, "fixed() needs keyword-only argument c"),
        ((1,), {"c": 1, "x": 1}, "fixed() got an unexpected keyword argument 'x'"),
        ((1,), {"c": 1, "a": 1}, "fixed() got multiple values for keyword argument 'a'"),
        ((1,), {"c": 1, 5: 1}, "fixed() keywords must be strings"),
    ],
)
def test_wrong_calls(args, kwargs, message):
    with pytest.raises(TypeError) as error:
        probe.fixed(*args, **kwargs)
    assert str(error.value) == message


def test_calls_reach_their_parameters():
    assert probe.fixed(c=3, a=1) == (1, 2, 3)
    assert probe.everything(1, 2, 3, 4, c=5, e=6) == (1, 2, (3, 4), 5, "42", {"e": 6})
    assert probe.everything(*range(9), c=5, e=6)[2:] == (tuple(range(2, 9)), 5, "42", {"e": 6})
    assert probe.pass_on(probe.fixed, 1, 2, c=3) == (1, 2, 3)
    with pytest.raises(TypeError, match="multiple values for keyword argument 'a'"):
        probe.everything(1, c=5, a=6)

    class Name(str):
        __hash__ = str.__hash__

        def __eq__(self, other):
            raise OSError("compared")

    with pytest.raises(OSError, match="compared"):
        probe.fixed(1, **{Name("c"): 3})


def test_introspection(monkeypatch):
    monkeypatch.setattr(probe, "ANSWER", "other")  # defaults were taken when it was bound
    function = probe.everything
    assert (function.__name__, function.__module__) == ("everything", "quillmere_host_probe")
    assert function.__doc__ == "Every kind of parameter."
    assert function.__defaults__ == ({"k": 1},)
    assert function.__kwdefaults__ == {"d": "42"}
    assert function.__annotations__ == {"b": "dict[str, int]", "d": "str", "return": "tuple"}

    def same(a, b: "dict[str, int]" = {"k": 1}, *rest, c, d: "str" = "42", **others) -> "tuple": ...  # noqa: B006

    assert inspect.signature(function) == inspect.signature(same)
    assert pickle.loads(pickle.dumps(function)) is copy.deepcopy(function) is function
    hints = {"b": dict[str, int], "d": str, "return": tuple}
    assert typing.get_type_hints(function) == hints
    assert probe.fixed_too is probe.fixed
    function.mark = True
    assert function.mark and weakref.ref(function)() is function
    monkeypatch.setattr(function, "__qualname__", None)
    assert repr(function).startswith("<function None at ")


def test_a_replaced_function_is_what_the_module_calls(monkeypatch):
    assert probe.call_fixed(1, 2, 3) == (1, 2, 3)
    with monkeypatch.context() as patch:
        patch.setattr(probe, "fixed", lambda a, b, *, c: ("replaced", a, b, c))
        assert probe.call_fixed(1, 2, 3) == ("replaced", 1, 2, 3)
        patch.setattr(probe, "fixed", lambda a, **named: named)
        assert probe.call_by_name(1, 5, 3) == ({"b": 5, "c": 3}, {"c": 3, "b": 5}, {"c": 3})
    assert probe.call_fixed(1, 2, 3) == (1, 2, 3)
    assert probe.call_by_name(1, 5, 3) == ((1, 5, 3), (1, 5, 3), (1, 2, 3))


def test_arguments_are_made_and_converted_from_first_to_last():
    made = probe.make_in_order(count().__next__)
    assert made == [0, (1, 2), "34", {"x": 5, "y": 6}, (7, 8, 9), (10, 2, 11)]

    class Number:
        def __float__(self):
            return float(next(numbers))

    numbers = count()
    more = probe.convert_in_order(Number(), Number())
    assert more(Number(), Number()) == (0, 1, 2, 3)


def test_functions_take_and_give_types_of_the_module(monkeypatch):
    assert probe.widened_twice((1, 2)) == (1, 4)
    monkeypatch.setattr(probe, "widened", lambda span: (*span[::-1], "more"))
    assert probe.widened_twice((1, 2)) == (1, 2)


def test_a_module_outlives_a_failed_second_import(monkeypatch):
    monkeypatch.delitem(sys.modules, probe.__name__)
    monkeypatch.setitem(sys.modules, "dataclasses", None)
    with pytest.raises(ImportError):
        importlib.import_module(probe.__name__)
    assert probe.call_fixed(1, 2, 3) == (1, 2, 3)


def test_a_second_copy_of_a_module_leaves_the_first_one_as_it_is(monkeypatch):
    with patch.dict(sys.modules):
        del sys.modules[probe.__name__]
        second = importlib.import_module(probe.__name__)
        assert second is not probe and second.call_fixed(1, 2, 3) == (1, 2, 3)
    monkeypatch.setattr(probe, "fixed", lambda a, b, *, c: "replaced")
    assert probe.call_fixed(1, 2, 3) == "replaced"


def test_a_module_outlives_that_of_another_interpreter():
    other = _xxsubinterpreters.create(isolated=False)
    load = f"import sys; sys.path[:] = {sys.path}; import {probe.__name__}"
    _xxsubinterpreters.run_string(other, load)
    _xxsubinterpreters.destroy(other)
    probe.wait(SimpleNamespace(wait=bool), threading.Lock())  # imports something


def test_imports_ask_what_stands_in_the_builtins(monkeypatch):
    def refuse(name, *arguments):
        raise ImportError(name)

    monkeypatch.setattr(builtins, "__import__", refuse)
    with pytest.raises(ImportError, match="threading"):
        probe.wait(SimpleNamespace(wait=bool), threading.Lock())


def test_a_destructor_may_run_anywhere():
    """A named tuple is made by code without builtins. And tests refuse imports."""
    exec("hold(int)", {"__builtins__": {}, "hold": probe.call_uninterrupted, "int": int})
    with patch("builtins.__import__", side_effect=ImportError):
        probe.call_uninterrupted(int)


def test_mocks_and_inspections_take_functions_for_functions():
    mock = create_autospec(probe.fixed)
    mock(1, b=2, c=3)
    mock.assert_called_with(1, 2, c=3)
    with pytest.raises(TypeError):
        mock(1)
    with patch.object(tarnwick.CandidateEvaluation, "for_child", autospec=True) as for_child:
        candidate = tarnwick.CandidateEvaluation(1, "graph")
        candidate.for_child()
    for_child.assert_called_once_with(candidate)
    assert inspect.isgenerator(probe.countdown([]))


def test_tracebacks_name_the_functions():
    class Broken(dict):
        def items(self):
            raise OSError

    with pytest.raises(OSError) as error:
        rudhaven._has_non_finite_number([Broken()])
    _, outer, inner, items = traceback.extract_tb(error.value.__traceback__)
    assert outer.name == inner.name == "_has_non_finite_number" and items.name == "items"
    assert inner.filename.endswith("src/quillmere/simulation/rudhaven.cpp")
    assert inner.line == ""  # in a checkout, too: debuggers would read it as Python


def test_errors_are_chained_as_the_host_chains_them():
    def failure(kind):
        with pytest.raises(Exception) as caught:
            probe.wrap_errors(lambda: (_ for _ in ()).throw(kind))
        return caught.value

    key, value, other = KeyError("k"), ValueError("v"), OSError("o")
    assert failure(key) is key
    assert failure(value).__cause__ is value
    hidden = failure(TypeError("t"))
    assert hidden.__cause__ is None and hidden.__suppress_context__
    shown = failure(other)
    assert shown.__cause__ is None and shown.__context__ is other
    assert sys.exc_info() == (None, None, None)


def test_a_lock_that_cannot_be_released_hides_no_error(monkeypatch):
    class Lock:
        def __enter__(self):
            pass

        def __exit__(self, *error):
            raise ValueError("release")

    reported = []
    monkeypatch.setattr(sys, "unraisablehook", lambda report: reported.append(report.exc_value))
    with pytest.raises(AttributeError, match="wait"):
        probe.wait(None, Lock())
    assert [str(error) for error in reported] == ["release"]


def test_an_interrupt_neither_breaks_off_a_cleanup_nor_gets_lost(alarm):
    class Lock:
        def __init__(self, interrupted=False):
            self.log, self.interrupted = [], interrupted

        def __enter__(self):
            self.log.append("enter")

        def __exit__(self, *error):
            self.log.append("exit")
            if self.interrupted:
                raise KeyboardInterrupt

    set_event = SimpleNamespace(wait=lambda seconds: True)
    with pytest.raises(KeyboardInterrupt):
        probe.wait(set_event, Lock(interrupted=True))
    with pytest.raises(KeyboardInterrupt) as error:
        probe.wait(None, Lock(interrupted=True))
    assert type(error.value.__context__) is AttributeError

    # An ordinary error, but none of the lock's.
    with pytest.raises(TimeoutError):
        leave = partial(signal.raise_signal, signal.SIGALRM)
        probe.wait(set_event, SimpleNamespace(__enter__=int, __exit__=lambda *error: leave()))

    # The signal comes in a call that does not look for it, the lock's release is what would.
    lock = Lock()
    signals = defaultdict(_thread.interrupt_main)
    with pytest.raises(KeyboardInterrupt):
        probe.wait(SimpleNamespace(wait=signals.__getitem__), lock)
    assert lock.log == ["enter", "exit"]


@pytest.mark.parametrize("patience", ["1e9", "0"])
def test_alarms_that_raise_cost_a_program_none_of_its_handlers(patience):
    program = (
        "import signal, quillmere_host_probe as probe\n"
        "rung = 0\n"
        "def ring(*_):\n"
        "    global rung\n"
        "    rung += 1\n"
        "    raise TimeoutError\n"
        "own = {number: lambda *_: None for number in (signal.SIGHUP, signal.SIGUSR1)}\n"
        "own |= {signal.SIGALRM: ring, signal.SIGINT: signal.default_int_handler}\n"
        "for number, handler in own.items():\n"
        "    signal.signal(number, handler)\n"
        "while rung < 1000:\n"
        "    try:\n"
        "        signal.setitimer(signal.ITIMER_REAL, 0.0001)\n"
        "        before = rung\n"
        "        while rung == before:\n"
        f"            probe.call_uninterrupted(int, {patience})\n"
        "    except TimeoutError:\n"
        "        pass\n"
        "    assert own == {number: signal.getsignal(number) for number in own}\n"
    )
    subprocess.run([sys.executable, "-c", program], timeout=60, check=True)


@pytest.mark.parametrize("moment", range(4))
def test_an_interrupt_waits_for_the_outermost_steps(alarm, monkeypatch, moment):
    """Also when it comes while steps within them put a note in the place of each handler, or back."""
    exchange, exchanges, log = _signal.signal, count(), []

    def ring_and_exchange(number, handler):
        if next(exchanges) == moment:
            signal.raise_signal(signal.SIGALRM)
        return exchange(number, handler)

    def steps():
        with monkeypatch.context() as patch:
            patch.setattr(_signal, "signal", ring_and_exchange)
            probe.call_uninterrupted(int)
        log.append("done")

    with pytest.raises(TimeoutError):
        probe.call_uninterrupted(steps, 2.0)
    assert log == ["done"]


def test_what_others_have_put_over_a_handler_stays():
    """After a signal has been held, the system still does what they asked for."""
    program = (
        "import faulthandler, os, signal, sys, quillmere_host_probe as probe\n"
        "signal.signal(signal.SIGUSR1, lambda *_: print('not the topmost handler'))\n"
        "faulthandler.register(signal.SIGUSR1, sys.stdout)\n"
        "hold = lambda: signal.raise_signal(signal.SIGUSR1)\n"
        "probe.call_uninterrupted(hold)\n"
        "signal.raise_signal(signal.SIGUSR1)\n"
    )
    run = subprocess.run([sys.executable, "-c", program], capture_output=True, text=True)
    assert run.stdout.count("most recent call first") == 2 and "topmost" not in run.stdout


def test_a_handler_that_waited_gets_the_frame_that_runs():
    names = []
    former = signal.signal(signal.SIGUSR1, lambda _, frame: names.append(frame.f_code.co_name))
    try:
        probe.call_uninterrupted(partial(signal.raise_signal, signal.SIGUSR1))
    finally:
        signal.signal(signal.SIGUSR1, former)
    assert names == ["test_a_handler_that_waited_gets_the_frame_that_runs"]


def test_only_an_interrupt_of_its_own_thread_keeps_an_error_from_being_tolerated(alarm):
    passes = genetic._graph_passes_validator
    failing, raised = threading.Event(), threading.Event()

    def refuse_after(signal_number):
        def validator(_):
            signal.raise_signal(signal_number)
            raise KeyError

        return validator

    def refuse_late(_):
        failing.set()
        raised.wait(60)
        raise KeyError

    former = signal.signal(signal.SIGUSR1, lambda *_: None)
    try:
        assert not passes({}, refuse_after(signal.SIGUSR1))
    finally:
        signal.signal(signal.SIGUSR1, former)
    with ThreadPoolExecutor(1) as pool:
        judged = pool.submit(passes, {}, refuse_late)
        failing.wait()
        with pytest.raises(TimeoutError):
            passes({}, refuse_after(signal.SIGALRM))
        raised.set()
        assert judged.result() is False


def test_a_walk_can_be_interrupted():
    def ring(*_):
        raise TimeoutError

    class Flat(list):
        __iter__ = partial(repeat, 0)

    class Pairs(dict):
        items = partial(repeat, (0, 0))

    nested = []
    for _ in range(60):
        nested = [nested, nested]
    former = signal.signal(signal.SIGALRM, ring)
    try:
        for endless in (nested, Flat(), Pairs()):
            signal.setitimer(signal.ITIMER_REAL, 0.1)
            with pytest.raises(TimeoutError):
                rudhaven._has_non_finite_number(endless)
    finally:
        signal.signal(signal.SIGALRM, former)


@pytest.mark.parametrize(
    "walk",
    [
        lambda data: fenwarrow.render_fenwarrow(("earnings",), {"records": data}),
        genetic._plain_graph_data,
        genetic._freeze_graph_data,
    ],
)
def test_data_may_change_under_a_walk(walk):
    """A signal's handler runs in the middle of it."""
    rung = []

    def ring(*_):
        data.clear()
        rung.append([{"reused": [i]} for i in range(5000)])

    former = signal.signal(signal.SIGALRM, ring)
    try:
        for times in range(3):
            data = [[{"children": [[i]]}] for i in range(200_000)]
            signal.setitimer(signal.ITIMER_REAL, 0.002)
            walk(data)
            while len(rung) == times:
                pass
    finally:
        signal.signal(signal.SIGALRM, former)


def test_generators():
    log = []
    steps = probe.countdown(log)
    assert isinstance(steps, Generator) and log == []
    with pytest.raises(TypeError, match="just-started"):
        steps.send(1)
    assert next(steps) == 2
    assert steps.send("x") == 1
    assert list(steps) == [] == list(steps)
    assert log == [None, "x", None, "finally"]

    log.clear()
    steps = probe.countdown(log)
    next(steps)
    with pytest.raises(KeyError):
        steps.throw(KeyError("k"))
    steps.close()
    assert log == [None, "finally"] and list(steps) == []

    with pytest.raises(RuntimeError, match="raised StopIteration"):
        next(probe.countdown(SimpleNamespace(append=lambda item: item or next(iter(())))))

    class Log(list):
        pass

    cycle = Log()
    cycle.append(probe.countdown(cycle))
    gone = weakref.ref(cycle)
    del cycle
    gc.collect()
    assert gone() is None


def test_records_are_dataclasses():
    pair = probe.Pair(1)
    assert pair == probe.Pair(left=1, right=[]) and pair.right is not probe.Pair(1).right
    assert pickle.loads(pickle.dumps(pair)) == pair
    assert dataclasses.replace(pair, left=2) == probe.Pair(2)
    assert repr(pair) == "Pair(left=1, right=[])" and probe.Pair.__doc__ == "Two values."
    with pytest.raises(dataclasses.FrozenInstanceError):
        pair.left = 3


def test_a_frozen_record_with_slots(monkeypatch):
    point = probe.make_point(1, [2])
    assert point == probe.Point(1, [2]) and not hasattr(point, "__dict__")
    for same in (pickle.loads(pickle.dumps(point)), copy.copy(point), copy.deepcopy(point)):
        assert same == point
    for name in ("x", "unknown"):
        with pytest.raises(dataclasses.FrozenInstanceError):
            setattr(point, name, 1)
        with pytest.raises(dataclasses.FrozenInstanceError):
            delattr(point, name)
    with monkeypatch.context() as patch:
        patch.setattr(probe.Point, "__init__", lambda self, x, y: None)
        assert not hasattr(probe.make_point(1, 2), "x")
        patch.setattr(probe, "Point", lambda x, y: (x, y))
        assert probe.make_point(1, 2) == (1, 2)
    assert probe.make_point(1, 2).x == 1


def test_a_record_with_keyword_only_fields():
    assert (
        str(inspect.signature(probe.Label))
        == "(text: 'str', *, size: 'int' = 1, color: 'str') -> None"
    )
    assert repr(probe.Label("a", color="red")) == "Label(text='a', size=1, color='red')"


def test_classes_can_be_extended():
    class Square(probe.Shape):
        def area(self):
            return 100

    assert probe.Shape(side=3).doubled == 18
    assert Square.unit().doubled == 200
    assert str(inspect.signature(probe.Shape)) == "(*, side)"
    assert Square.dimensions() == probe.Shape(side=3).dimensions() == 2


def test_an_enumeration():
    red = probe.Color.parse("RED")
    assert red is probe.Color.RED == "red" and list(probe.Color) == ["red", "green"]
    assert pickle.loads(pickle.dumps(red)) is red
    assert probe.Color.__doc__ == "An enumeration."


def test_functions_made_at_run_time():
    log = []
    first, second = probe.make_sender(log, "first"), probe.make_sender(log, "second")
    first("a", urgent=True)
    second("b")
    assert log == [("first", "a", True), ("second", "b", False)]
    assert first.__doc__ is None and first.__name__ == "send"
    assert str(inspect.signature(first)) == "(item: 'str', *, urgent=False) -> 'None'"

    class Owner(list):
        pass

    owner = Owner()
    owner.callback = probe.make_sender(owner, "callback")
    gone = weakref.ref(owner)
    del owner
    gc.collect()
    assert gone() is None

    chain = log
    for _ in range(200_000):
        chain = probe.make_sender(chain, "next")
    del chain


def test_a_process_ends_cleanly_under_waiting_daemon_threads():
    program = (
        "import sys, threading, time, quillmere_host_probe as probe\n"
        "class Broken:\n"
        "    __enter__ = lambda self: None\n"
        "    __exit__ = lambda self, *error: 1 / 0\n"
        "sys.unraisablehook = lambda report: time.sleep(0.0001)\n"
        "for target in (probe.wait, probe.wait_after_error):\n"
        "    for lock in (threading.RLock(), Broken()):\n"
        "        args = threading.Event(), lock\n"
        "        threading.Thread(target=target, args=args, daemon=True).start()\n"
        "time.sleep(0.01)\n"
    )

    def run(_):
        return subprocess.run([sys.executable, "-c", program], timeout=60).returncode

    with ThreadPoolExecutor(4) as pool:
        assert set(pool.map(run, range(40))) == {0}
