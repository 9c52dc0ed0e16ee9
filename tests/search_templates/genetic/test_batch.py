"""Whole batches in worker processes, on the example's market, whatever becomes of the workers."""

import math
import multiprocessing
import os
import resource
import signal
import sqlite3
import time
from pathlib import Path
from types import SimpleNamespace
from unittest.mock import Mock, call

import numpy as np
import pytest
from local_search.backtester import Backtester
from local_search.market import make_market
from local_search.recording import RecordingContext
from processes import in_child, open_files, read_stat, wait_until
from search_record import rows

from quillmere.search_templates import _attempt_markers, genetic, tarnwick
from quillmere.search_tracking import TRACKER_FILE
from quillmere.simulation import backtest_timing, calderun

MARKET = make_market(1, days=1, assets=5)


def graph(number):
    volume = {"type": "feature", "node": "volume", "children": []}
    window = {"type": "int", "node": 2 + number, "children": None}  # a leaf may say so
    return {"type": "rotation", "node": "mean", "children": [volume, window]}


class ScriptedBacktester(Backtester):
    """Does to the graphs of these numbers what it is told, and backtests all others."""

    def __init__(self, directory, script):
        super().__init__(MARKET, thresholds={"turnover_max": 2.0})
        self._directory = Path(directory)
        self._script = script

    def run_backtest(self, graph):
        with sqlite3.connect(self._directory / TRACKER_FILE, timeout=30) as connection:
            states = connection.execute(
                "SELECT lifecycle_state FROM simulation_attempts WHERE expression_identity = ?"
                " ORDER BY ordinal DESC",
                (calderun.graph_identity(graph),),
            ).fetchall()
        connection.close()
        assert states and states[0] == ("backtest_started",), "this backtest is not on record"
        stats = super().run_backtest(graph)
        act = self._script.get(graph["children"][1]["node"] - 2, self._script.get("all"))
        return act(stats) if act else stats


def lose_correlation(stats):
    object.__setattr__(stats, "correlation", math.nan)  # which a new one would refuse
    return stats


def die(stats):
    os.kill(os.getpid(), signal.SIGKILL)


def never_end(stats):
    time.sleep(10_000)


def once(path, act):
    """Only the first call acts, in whatever process."""

    def act_once(stats=None):
        try:
            path.open("x").close()
        except FileExistsError:
            return stats
        return act(stats)

    return act_once


def make_context(directory, script, workers):
    return RecordingContext(ScriptedBacktester(directory, script), directory, workers=workers)


def reasons(results):
    return [next(iter(result["failures"]), None) for result in results]


def test_a_batch_survives_its_candidates(tmp_path):
    script = {
        1: lose_correlation,
        4: die,
        6: never_end,
        9: once(tmp_path / "killed", die),
    }
    context = make_context(tmp_path, script, workers=4)
    graphs = [graph(number) for number in range(12)]
    before, markers = open_files(), dict(_attempt_markers._open_markers)
    results = genetic._evaluate_candidate_batch(context, graphs, 4.0)

    assert [result["graph"] for result in results] == graphs
    failed = {1: "worker_failed", 4: "worker_failed", 6: "worker_timeout"}
    assert reasons(results) == [failed.get(number) for number in range(12)]
    assert multiprocessing.active_children() == [] and context._worker_processes == []
    assert _attempt_markers._open_markers == markers
    assert open_files() - before == {str(tmp_path / "searches.lock")}  # that of the tracker

    for _ in range(2):
        found = {
            "open attempts": rows(
                tmp_path, "SELECT * FROM simulation_attempts WHERE finalized_at IS NULL"
            ),
            "evaluations": sorted(rows(tmp_path, "SELECT eval_id FROM evaluations")),
            "queue": sorted(rows(tmp_path, "SELECT eval_id FROM submission_queue")),
        }
        assert found == {
            "open attempts": [],
            "evaluations": sorted((result["eval_id"],) for result in results),
            "queue": sorted((result["eval_id"],) for result in results if result["passes"]),
        }
        assert len(found["queue"]) == 9
        genetic._record_candidate_results_in_parent(context, results)
        genetic._submit_submittable_candidates(context, results)


def test_a_failing_candidate_leaves_the_unfinished_ones_alone(tmp_path):
    def take_a_while(stats):
        time.sleep(0.3)
        return stats

    context = make_context(tmp_path, {1: lose_correlation, "all": take_a_while}, workers=3)
    results = genetic._evaluate_candidate_batch(context, [graph(number) for number in range(6)])
    assert reasons(results) == [None, "worker_failed", None, None, None, None]


def test_a_candidate_that_uses_too_much_memory_ends_the_search(tmp_path):
    with open("/proc/self/statm") as statm:
        resident = int(statm.read().split()[1]) * os.sysconf("SC_PAGESIZE")
    limit = resident + 100 * 2**20

    def hoard(stats):
        hoard.kept = np.ones(limit // 8)  # enough without what the worker began with
        never_end(stats)

    context = make_context(tmp_path, {0: hoard}, workers=1)
    context._worker_memory_limit_bytes = limit
    with pytest.raises(tarnwick.ProcessEvaluationError) as raised:
        genetic._evaluate_candidate_batch(context, [graph(0)])
    assert raised.value.terminal_reason == "memory_budget_exceeded"
    assert rows(tmp_path, "SELECT terminal_disposition FROM simulation_attempts") == [
        ("backtest_failed",)
    ]


def test_a_worker_that_dies_while_it_waits_for_its_answer_is_replaced(tmp_path):
    context = make_context(tmp_path, {}, workers=1)
    create = context._tracker.create_simulation_attempt

    def kill(_):
        (worker,) = multiprocessing.active_children()
        wait_until(lambda: read_stat(worker.pid)[0] == "S")
        os.kill(worker.pid, signal.SIGKILL)
        wait_until(lambda: read_stat(worker.pid)[0] == "Z")

    kill_once = once(tmp_path / "killed", kill)

    def kill_and_create(**attempt):
        kill_once()
        return create(**attempt)

    context._tracker.create_simulation_attempt = kill_and_create
    (result,) = genetic._evaluate_candidate_batch(context, [graph(0)], 30.0)
    assert result["passes"] and result["process_attempt"] == 1


def test_a_worker_that_dies_before_it_takes_its_job_is_replaced(tmp_path, monkeypatch):
    def take_a_while(stats):
        time.sleep(0.3)  # so that the death is noticed while a job still waits
        return stats

    die_once = once(tmp_path / "died", die)
    monkeypatch.setattr(backtest_timing, "clear_recorded_backtest_timings", lambda: die_once())
    context = make_context(tmp_path, {"all": take_a_while}, workers=4)
    results = genetic._evaluate_candidate_batch(context, [graph(number) for number in range(4)])
    assert reasons(results) == [None] * 4


def test_a_record_that_cannot_be_written_keeps_no_attempt_open(tmp_path):
    """Not even where closing another one fails, too; and the caller sees the first error."""
    context = make_context(tmp_path, {0: lose_correlation, "all": never_end}, workers=3)
    finalize = context._tracker.finalize_simulation_attempt

    def fail_once(*arguments, **evidence):
        context._tracker.finalize_simulation_attempt = finalize
        raise RuntimeError("still no room")

    def have_no_room(*_, **__):
        context._tracker.finalize_simulation_attempt = fail_once
        raise OSError("no room")

    context._safe_record = have_no_room
    with pytest.raises(OSError, match="no room") as raised:
        genetic._evaluate_candidate_batch(context, [graph(number) for number in range(3)], 30.0)
    assert raised.value.__notes__ == ["an attempt could not be closed: still no room"]
    assert len(rows(tmp_path, "SELECT * FROM simulation_attempts WHERE finalized_at IS NULL")) == 1


def test_what_had_passed_is_queued_when_a_batch_breaks_off(tmp_path):
    context = make_context(tmp_path, {}, workers=1)
    record = context._safe_record

    def be_interrupted_later(graph_, *arguments, **evidence):
        if graph_ == graph(2):
            raise KeyboardInterrupt
        return record(graph_, *arguments, **evidence)

    context._safe_record = be_interrupted_later
    with pytest.raises(KeyboardInterrupt):
        genetic._evaluate_candidate_batch(context, [graph(number) for number in range(4)])
    evaluations = sorted(rows(tmp_path, "SELECT eval_id FROM evaluations WHERE passed"))
    assert len(evaluations) == 2
    assert sorted(rows(tmp_path, "SELECT eval_id FROM submission_queue")) == evaluations


def test_a_batch_may_be_larger_than_the_process_may_have_files(tmp_path):
    def evaluate_with_few_files():
        context = make_context(tmp_path, {}, workers=1)
        limit = len(os.listdir("/proc/self/fd")) + 40
        resource.setrlimit(resource.RLIMIT_NOFILE, (limit, limit))
        results = genetic._evaluate_candidate_batch(context, [graph(i) for i in range(limit)])
        assert reasons(results) == [None] * limit

    assert in_child(evaluate_with_few_files) == 0


def test_one_ledger_is_ready_before_anything_is_loaded(monkeypatch):
    ledger = Mock()
    replaced = {
        "prefetch_candidate_features": ledger.prefetch,
        "evaluate_candidate_batch": lambda *_, config: [],
    }
    monkeypatch.setattr(genetic, "_tarnwick", SimpleNamespace(**vars(tarnwick) | replaced))
    monkeypatch.setattr(genetic, "_ProcessAttemptLedger", ledger)
    context = SimpleNamespace(_submission_cancelled=lambda: False)
    assert genetic._evaluate_candidate_batch(context, [graph(0)]) == []
    assert ledger.mock_calls == [
        call(context, [(0, graph(0))]),
        call().prepare_for_processes(),
        call.prefetch(context, [graph(0)]),
        call().finalize_all_open("process_result_missing"),
    ]


def test_a_cancelled_search_evaluates_nothing(tmp_path):
    context = make_context(tmp_path, {}, workers=2)
    assert genetic._evaluate_candidate_batch(None, []) == []
    context._stop_event.set()
    assert genetic._evaluate_candidate_batch(context, [graph(0)]) == []


def test_a_graph_without_an_end_is_refused(tmp_path):
    endless = graph(0)
    endless["children"].append(endless)
    with pytest.raises(RecursionError):
        genetic._evaluate_candidate_batch(make_context(tmp_path, {}, workers=2), [endless])
