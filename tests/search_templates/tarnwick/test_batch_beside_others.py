"""A batch beside whatever else goes on in its process: signals, and processes of other threads."""

import errno
import multiprocessing
import os
import select
import signal
import subprocess
import sys
import threading
import time
from functools import partial
from types import SimpleNamespace

import pytest
from processes import children, in_child, live_members, open_files, programs, wait_until

from quillmere.search_templates import tarnwick


@pytest.mark.parametrize(
    ("owner", "name"),
    [
        (os, "getpgid"),
        (os, "killpg"),
        (os, "scandir"),
        (os, "waitpid"),
        (tarnwick, "process_rss_bytes"),
    ],
    ids=lambda value: value if isinstance(value, str) else "",
)
def test_an_alarm_is_no_failure_of_the_step_that_it_comes_in(
    evaluate, alarm, monkeypatch, owner, name
):
    evaluate([0], id)
    before = children(), open_files()
    step, rung = getattr(owner, name), []

    def step_and_alarm(*args, **kwargs):
        if not rung:
            rung.append(True)
            signal.raise_signal(signal.SIGALRM)
        return step(*args, **kwargs)

    def set_alarm_again(event):
        """As a callback does that has bounded a call of its own."""
        signal.signal(signal.SIGALRM, signal.getsignal(signal.SIGALRM))

    with monkeypatch.context() as patch, pytest.raises(TimeoutError):
        patch.setattr(owner, name, step_and_alarm)
        evaluate(
            [0] * 4,
            lambda candidate: time.sleep(0.01),
            n_jobs=2,
            pre_dispatch_callback=set_alarm_again,
        )
    assert rung
    assert (children(), open_files()) == before


def test_alarms_at_any_moment_end_their_calls(evaluate, alarm):
    evaluate([0], id)
    before = children(), open_files()
    for moment in range(30):
        with pytest.raises(TimeoutError):
            signal.setitimer(signal.ITIMER_REAL, 0.001 + 0.003 * moment)
            for _ in range(100):
                evaluate([0] * 4, lambda candidate: time.sleep(0.005), n_jobs=2)
        assert (children(), open_files()) == before


def test_an_alarm_is_no_error_of_the_progress_callback(evaluate, alarm):
    def ring(event):
        signal.raise_signal(signal.SIGALRM)

    with pytest.raises(TimeoutError):
        evaluate([0], id, progress_callback=ring)


@pytest.mark.parametrize("number", [signal.SIGTERM, signal.SIGCONT])
def test_what_is_sent_to_a_new_worker_does_not_come_to_the_handler_of_its_caller(
    evaluate, first_time, monkeypatch, number
):
    """Which may remove the program's files."""
    fork, sent = os.fork, []

    def fork_and_send():
        pid = fork()
        if not sent:
            sent.append(pid and os.kill(pid, number))
            while pid == 0 and not signal.sigpending():
                pass
        return pid

    monkeypatch.setattr(os, "fork", fork_and_send)
    before = signal.signal(number, lambda *_: first_time("handler"))
    try:
        assert len(evaluate(range(3), id, n_jobs=1)) == 3
    finally:
        signal.signal(number, before)
    assert sent and first_time("handler")


def test_a_worker_imports_nothing(evaluate, monkeypatch):
    """Another thread may have been importing it when the worker was forked."""
    fork, parent, known = os.fork, os.getpid(), set()

    def look_and_fork():
        if os.getpid() == parent:
            known.update(sys.modules)
        return fork()

    monkeypatch.delitem(sys.modules, "quillmere.simulation.backtest_timing", raising=False)
    monkeypatch.setattr(os, "fork", look_and_fork)
    assert evaluate([0], lambda _: set(sys.modules) - known)[0].payload == set()


LEAVE = """
import os, subprocess, sys, threading
from multiprocessing.util import Finalize
from processes import leave_from_many
from quillmere.search_templates import tarnwick

def simulate(candidate):
    subprocess.Popen(["sleep", "60"])

def evaluate(has_begun):
    candidates = [tarnwick.CandidateEvaluation(i, i) for i in range(6)]
    config = tarnwick.ProcessEvaluationConfig(n_jobs=2)
    while True:
        tarnwick.evaluate_candidate_batch(candidates, simulate, config=config)
        has_begun.set()

def leave(number):
    Finalize(None, os.write, args=(1, b"."), exitpriority=-1)
    has_begun = threading.Event()
    for _ in range(3):
        threading.Thread(target=evaluate, args=[has_begun], daemon=True).start()
    has_begun.wait()
    # Who asks the main thread whether it has ended takes its lock, and its end may fail by that.
    main_thread = threading.main_thread()
    main_thread.is_alive = main_thread.join = lambda *_, **__: os.write(1, b"asked")

sys.setswitchinterval(1e-6)  # the end has many moments
leave_from_many(20, leave)
"""


def test_a_program_may_end_while_its_threads_run_batches():
    """Its exit functions are called, as those that flush its queues, and no process is left."""
    with programs() as start:
        program = start("-W", "ignore", "-c", LEAVE, start_new_session=True)
        output, errors = program.communicate(timeout=120)
        assert (program.returncode, output, errors) == (0, "." * 20, "")
        wait_until(lambda: not live_members(program.pid, os.getsid))


STUCK = """
import threading
from quillmere.search_templates import tarnwick

all_wait = threading.Barrier(21)

def wait_for_main_thread(event):
    all_wait.wait()
    threading.Event().wait()

config = tarnwick.ProcessEvaluationConfig(lifecycle_callback=wait_for_main_thread)
arguments = [tarnwick.CandidateEvaluation(0, 0)], id
for _ in range(20):
    threading.Thread(
        target=tarnwick.evaluate_candidate_batch,
        args=arguments,
        kwargs={"config": config},
        daemon=True,
    ).start()
all_wait.wait()
"""


def test_a_program_may_end_while_callbacks_wait_for_it():
    """It gives all of them a few seconds, not each."""
    with programs() as start:
        program = start("-c", STUCK)
        assert program.communicate(timeout=60) == ("", "")
        assert program.returncode == 0


OUTLIVE = """
import threading
from quillmere.search_templates import tarnwick

has_begun, told = threading.Event(), threading.Event()

def evaluate():
    while True:  # until the interpreter begins to end, and refuses to fork
        tarnwick.evaluate_candidate_batch([tarnwick.CandidateEvaluation(0, 0)], id)
        has_begun.set()

def tell(error):
    print(error.exc_type.__name__)
    told.set()

threading.excepthook = tell
threading.Thread(target=told.wait).start()
threading.Thread(target=evaluate, daemon=True).start()
has_begun.wait()
"""


def test_an_error_is_told_while_other_threads_outlive_the_main_one():
    with programs() as start:
        assert start("-c", OUTLIVE).communicate(timeout=60) == ("ProcessEvaluationError\n", "")


def test_nobody_waits_for_busy_workers_after_an_interrupt(evaluate, first_time):
    def simulate(candidate):
        time.sleep(1.5)
        first_time("done")

    def interrupt(event):
        if event["event"] == "started":
            signal.raise_signal(signal.SIGINT)

    with pytest.raises(KeyboardInterrupt):
        evaluate([0], simulate, lifecycle_callback=interrupt)
    assert first_time("done")


def test_who_presses_again_gets_out_of_a_log_that_nobody_reads(evaluate, hang, monkeypatch):
    monkeypatch.setattr(tarnwick, "logger", SimpleNamespace(info=hang))
    with pytest.raises(TimeoutError):
        evaluate([0], id)


def test_a_caller_may_ignore_its_children(evaluate, first_time, monkeypatch):
    """The system then keeps no exit status of any."""

    def die(candidate):
        if first_time("die"):
            os.kill(os.getpid(), signal.SIGKILL)

    monkeypatch.setattr(tarnwick, "_RESULT_QUEUE_POLL_SECONDS", 60.0)
    before = signal.signal(signal.SIGCHLD, signal.SIG_IGN)
    try:
        evaluate([0], id)
        files = len(os.listdir("/proc/self/fd"))
        events = []
        results = evaluate([0], die, timeout_seconds=5.0, lifecycle_callback=events.append)
        assert [r.attempt for r in results] == [1]
        assert [event["event"] for event in events] == ["started", "started", "ok"]
        with pytest.raises(tarnwick.ProcessEvaluationError, match="worker_timeout"):
            evaluate([0], lambda _: time.sleep(60), timeout_seconds=0.3, max_retries=0)
        assert len(os.listdir("/proc/self/fd")) == files
    finally:
        signal.signal(signal.SIGCHLD, before)


def test_how_a_worker_ended_is_known_whoever_else_asks(evaluate):
    """As the host does in each thread that starts a process."""
    over = threading.Event()

    def keep_asking():
        while not over.is_set():
            multiprocessing.active_children()

    asker = threading.Thread(target=keep_asking)
    asker.start()
    try:
        for _ in range(20):
            with pytest.raises(tarnwick.ProcessEvaluationError, match="exitcode=-9"):
                evaluate([0], lambda _: os.kill(os.getpid(), signal.SIGKILL), max_retries=0)
    finally:
        over.set()
        asker.join()


def test_what_is_stopped_while_it_starts_goes_on(evaluate, first_time, monkeypatch):
    """It is stopped with its parent's group, but has left that when the others are continued."""
    fork = os.fork

    def fork_and_stop():
        pid = fork()
        if pid and first_time("stop"):
            os.kill(pid, signal.SIGSTOP)
        return pid

    class WithStoppedAnchor(tarnwick._OwnedWorkerProcess):
        def start(self):
            super().start()
            anchor = self._cleanup_authority.anchor_process.pid
            is_continued = partial(os.waitid, os.P_PID, anchor, os.WCONTINUED | os.WNOHANG)
            wait_until(lambda: is_continued() or os.kill(anchor, signal.SIGSTOP))

    monkeypatch.setattr(os, "fork", fork_and_stop)
    monkeypatch.setattr(tarnwick, "_OwnedWorkerProcess", WithStoppedAnchor)
    evaluate([0], id, timeout_seconds=10.0, max_retries=0)
    assert not first_time("stop")


def ignore_children(monkeypatch):
    signal.signal(signal.SIGCHLD, signal.SIG_IGN)


def forbid_pidfds(monkeypatch):
    def refuse(pid, flags=0):
        raise OSError(errno.ENOSYS, "refused")

    monkeypatch.setattr(os, "pidfd_open", refuse)
    monkeypatch.setattr(tarnwick, "_open_pidfd_via_syscall", refuse)


@pytest.mark.parametrize("prepare", [ignore_children, forbid_pidfds])
def test_a_program_that_ignores_being_asked_does_not_survive_its_batch(
    evaluate, monkeypatch, prepare
):
    def simulate(candidate):
        ignore = partial(signal.signal, signal.SIGTERM, signal.SIG_IGN)
        subprocess.Popen(["sleep", "60"], preexec_fn=ignore)

    def evaluate_beside():
        prepare(monkeypatch)
        results = evaluate(range(3), simulate, n_jobs=2)
        assert not any(live_members(result.worker_pid) for result in results)

    assert in_child(evaluate_beside) == 0


COPY = """
import os, sys
from quillmere.search_templates import tarnwick

def copy(event):
    child = os.fork()
    if child == 0:
        sys.exit(3) if event["position"] else 1 / 0
    print(os.waitstatus_to_exitcode(os.waitpid(child, 0)[1]), flush=True)

candidates = [tarnwick.CandidateEvaluation(i, i) for i in range(2)]
config = tarnwick.ProcessEvaluationConfig(n_jobs=2, pre_dispatch_callback=copy)
print([r.attempt for r in tarnwick.evaluate_candidate_batch(candidates, id, config=config)])
"""


def test_a_copy_that_a_callback_forks_ends_nothing():
    """It leaves by an error or by exiting, which ends the processes that the host knows."""
    with programs() as start:
        program = start("-c", COPY)
        output, errors = program.communicate(timeout=60)
        assert output == "1\n3\n[0, 0]\n", errors


PRINT = """
from concurrent.futures import ThreadPoolExecutor
from quillmere.search_templates import tarnwick

arguments = [tarnwick.CandidateEvaluation(0, "printed")], lambda candidate: print(candidate.graph)
with ThreadPoolExecutor() as executor:
    executor.submit(tarnwick.evaluate_candidate_batch, *arguments).result()
"""


def test_what_is_printed_in_a_batch_of_an_executor_is_not_lost(monkeypatch):
    monkeypatch.delenv("PYTHONUNBUFFERED", raising=False)
    with programs() as start:
        assert start("-c", PRINT).communicate(timeout=60) == ("printed\n", "")


def test_a_caller_may_have_closed_its_standard_streams(evaluate, monkeypatch):
    """Then the ends of pipes get their numbers."""

    def evaluate_without():
        for stream in (0, 1, 2):
            os.close(stream)
        evaluate(range(3), id, n_jobs=2)

    monkeypatch.setattr(tarnwick, "_ANCHOR_CAPABILITY_VERIFIED", False)
    assert in_child(evaluate_without) == 0


@pytest.mark.filterwarnings("ignore:This process .* is multi-threaded")
def test_processes_that_others_have_forked_hold_up_no_batch(evaluate):
    """Each keeps everything open that was open when it was forked."""
    read_end, write_end = os.pipe()
    over = threading.Event()
    forked = []

    def fork():
        pid = os.fork()
        if pid == 0:
            os.setsid()
            released = select.select([read_end], [], [], 30)[0]
            os._exit(0 if released else 1)
        return pid

    def keep_forking():
        while not over.wait(0.005) and len(forked) < 100:
            forked.append(fork())

    def simulate(candidate):
        fork()  # the worker leaves one behind, too

    forker = threading.Thread(target=keep_forking)
    forker.start()
    try:
        for _ in range(5):
            evaluate(range(2), simulate, n_jobs=2)
    finally:
        over.set()
        forker.join()
        os.write(write_end, b"1")
        statuses = [os.waitpid(pid, 0)[1] for pid in forked]
        os.close(read_end)
        os.close(write_end)
    assert statuses and not any(statuses), "a batch lasted until they had ended by themselves"
