"""Whoever replaces a part is called with what that part needs, and what it does is passed on."""

import builtins
import io
import os
import signal
import subprocess
import sys
from contextlib import suppress
from types import SimpleNamespace

import pytest
from processes import in_child
from stand_ins import stand_in

from quillmere.search_templates import tarnwick

PID = os.getpid()
FORK = tarnwick._fork_context()


class Refusal(Exception):
    pass


def evaluate(**settings):
    """A batch of one candidate: its result, or the error that it ends in."""
    config = tarnwick.ProcessEvaluationConfig(timeout_seconds=20.0, max_retries=0, **settings)
    candidates = [tarnwick.CandidateEvaluation(0, "graph")]
    try:
        (result,) = tarnwick.evaluate_candidate_batch(candidates, id, config=config)
    except ValueError as error:
        return str(error)
    return result["payload"] if isinstance(result, dict) else result.payload


def work(jobs, answers, simulate, timeout, starts, priority):
    """A worker by somebody who knows the host's queues."""
    position, attempt, (index, graph, _) = jobs.get(timeout=10)
    starts.put(("started", position, attempt, index, os.getpid(), 0.0, None))
    answers.put_nowait(("ok", position, attempt, index, os.getpid(), 0.1, graph))
    with suppress(tarnwick.queue.Empty):
        jobs.get(timeout=0.01)
    answers.close()
    answers.join_thread()


def say(*message):
    return lambda jobs, answers, *_: (jobs.get(), answers.put(message))


def answer_by(queue):
    """How a worker with this queue ends."""
    jobs = iter([(0, 0, (0, "graph", {})), None])
    return in_child(
        lambda: tarnwick._worker_main(SimpleNamespace(get=lambda: next(jobs)), queue, id, 9)
    )


def refuse_result(message):
    if message[0] == "ok":
        raise Refusal


class Registry:
    """It answers to names of its own only."""

    def __getattr__(self, name):
        raise KeyError(name)

    def poll(self):
        pass


class Part(SimpleNamespace):
    def __repr__(self):
        return self.name


def end_obstinate_worker():
    """It runs for ever, and no process of the system is in its group."""
    group = Part(name="group", process_group_id=2**30, leader_pid=2**30)
    anchor = Part(name="anchor", join=lambda timeout: None, close=lambda: None)
    authority = tarnwick._ProcessCleanupAuthority(
        None, owned_process_group=group, anchor_process=anchor
    )
    worker = Part(name="worker", pid=2**30, exitcode=None, join=lambda timeout: None)
    worker._quillmere_process_cleanup_authority = authority
    with pytest.raises(tarnwick.ProcessCleanupError, match="survivor"):
        tarnwick._terminate_and_join([worker], 0)


CASES = {
    "a watchdog": (
        os,
        {
            "fork": 0,
            "getppid": 1,
            "kill": None,
            "getpgid": PID,
            "killpg": ProcessLookupError,
            "_exit": Refusal,
        },
        lambda: tarnwick._start_worker_watchdog(0.001),
        Refusal,
        [
            "fork()",
            "getppid()",
            f"kill({PID}, 0)",
            f"getpgid({PID})",
            f"killpg({PID}, {signal.SIGKILL!r})",
            "_exit(0)",
        ],
    ),
    "a worker's loop": (
        tarnwick,
        {"_worker_main": "its result"},
        lambda: tarnwick._worker_entry(*range(6)),
        "its result",
        ["_worker_main(0, 1, 2, 3, started_queue=4, process_priority=5)"],
    ),
    "a queue that refuses a result": (
        tarnwick,
        {},
        lambda: answer_by(SimpleNamespace(put=refuse_result)),
        1,
        None,
    ),
    "what a batch is made of": (
        tarnwick,
        {
            "resolve_process_worker_count_details": lambda *, requested, candidate_count: (
                tarnwick.WorkerCountResolution(1, 1, 1)
            ),
            "log_worker_count_reduction": lambda log, resolution, *, scope, detail: None,
            "_fork_context": SimpleNamespace(
                Process=FORK.Process, Queue=FORK.Queue, SimpleQueue=FORK.SimpleQueue
            ),
            "_worker_entry": work,
            "process_rss_bytes": 4.5,
            "ProcessEvaluationResult": dict,
        },
        lambda: evaluate(parent_poll_callback=Registry().poll),
        "graph",
        None,
    ),
    "a message that is too long": (
        tarnwick,
        {"_worker_entry": say("ok", 0, 0, 0, PID, 0.1, "graph", "more")},
        evaluate,
        "too many values to unpack (expected 7)",
        None,
    ),
    "a message without a position": (
        tarnwick,
        {"_worker_entry": say("ok", "first", 0, 0, PID, 0.1, "graph")},
        evaluate,
        "invalid literal for int() with base 10: 'first'",
        None,
    ),
    "a proof's deadline": (
        tarnwick,
        {"_linux_proc_terminal_process_groups": "proof"},
        lambda: tarnwick._terminal_owned_process_groups_for_warning([], deadline="soon"),
        "proof",
        [
            "_linux_proc_terminal_process_groups(set(), deadline='soon', owned_process_groups=())",
        ],
    ),
    "the system's files": (
        builtins,
        {"open": lambda path, encoding: io.StringIO("7 (name) S 1 2 3" + 16 * " 4")},
        lambda: tarnwick._read_linux_proc_process_identity(7).session_id,
        3,
        ["open('/proc/7/stat', encoding='utf-8')"],
    ),
    "the start of programs": (
        subprocess,
        {"Popen": Refusal},
        tarnwick._probe_process_exit_sentinel_capability,
        Refusal,
        [
            f"Popen(['{sys.executable}', '-I', '-S', '-c', 'pass'], "
            "stdin=-3, stdout=-3, stderr=-3, close_fds=True)"
        ],
    ),
    "a late worker that ends at once": (
        tarnwick,
        {"_terminate_and_join": "its end"},
        lambda: tarnwick._terminate_one_for_timeout("worker", "soon"),
        None,
        ["_terminate_and_join(['worker'], 'soon')"],
    ),
    "a worker that does not end": (
        tarnwick,
        {
            "_process_exit_observed_without_reaping": False,
            "_signal_process_or_group_for_cleanup": True,
            "_PROCESS_GROUP_TERMINAL_PROOF_SECONDS": 0.0,
        },
        end_obstinate_worker,
        None,
        [
            "_process_exit_observed_without_reaping(worker)",
            f"_signal_process_or_group_for_cleanup(worker, {signal.SIGTERM!r}, "
            "process_group_id=group)",
            "_process_exit_observed_without_reaping(worker)",
            f"_signal_process_or_group_for_cleanup(worker, {signal.SIGKILL!r}, "
            "process_group_id=group)",
            "_process_exit_observed_without_reaping(worker)",
        ],
    ),
}


@pytest.mark.parametrize(("module", "names", "act", "answer", "calls"), CASES.values(), ids=CASES)
def test_replaced_parts(monkeypatch, module, names, act, answer, calls):
    noted = stand_in(monkeypatch, module, **names)
    if answer is Refusal:
        with pytest.raises(Refusal):
            act()
    else:
        assert act() == answer
    assert calls is None or noted() == calls
