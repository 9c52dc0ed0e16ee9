"""The random search that evaluates, records and submits by itself."""

import json
import multiprocessing
import os
import random
import signal
import threading
import time
from itertools import islice
from types import SimpleNamespace

import pytest
from local_search.backtester import Backtester
from local_search.market import make_market
from local_search.recording import RecordingContext
from processes import wait_until
from search_record import rows

from quillmere.search_templates import halvaric


class WatchedBacktester(Backtester):
    """Tells `watch` how many backtests have begun before this one, in all processes together."""

    def __init__(self, directory, watch):
        super().__init__(make_market(1, days=1, assets=5), thresholds={"sharpe_min": 0.0})
        self._log = directory / "begun"
        self._watch = watch

    def run_backtest(self, graph):
        with self._log.open("ab") as log:
            log.write(b".")
            begun = log.tell()
        self._watch(begun, graph)
        return super().run_backtest(graph)


def metrics(directory):
    return [json.loads(text) for (text,) in rows(directory, "SELECT metrics_json FROM run_metrics")]


def test_the_search_runs_until_it_is_stopped(tmp_path):
    is_last, is_stopped = tmp_path / "last", tmp_path / "stopped"

    def watch(begun, graph):
        if begun == 12:  # in the second batch
            os.kill(os.getpid(), signal.SIGKILL)
        if begun > 28:  # in the fourth: the killed one was begun again
            is_last.touch()
            wait_until(is_stopped.exists, seconds=60)

    context = RecordingContext(WatchedBacktester(tmp_path, watch), tmp_path, workers=4, seed=3)

    def stop():
        wait_until(is_last.exists, seconds=60)
        context._stop_event.set()
        is_stopped.touch()

    thread = threading.Thread(target=stop)
    thread.start()
    random.seed(3)
    try:
        assert halvaric.with_config(batch_size=8)(context) is None
    finally:
        is_last.touch()
        thread.join()

    reports = metrics(tmp_path)
    evaluations = rows(tmp_path, "SELECT eval_id, passed, elapsed_seconds FROM evaluations")
    assert [report["candidate_count"] for report in reports] == [8, 16, 24, 32]
    assert {(report["terminal_reason"], report["seed"]) for report in reports} == {("running", 3)}
    assert reports[-1]["elapsed_simulation_seconds"] == pytest.approx(
        sum(elapsed for _, _, elapsed in evaluations)
    )
    assert 24 <= len(evaluations) <= 32
    passed = [eval_id for eval_id, passed, _ in evaluations if passed]
    assert 0 < len(passed) < len(evaluations)
    assert [
        eval_id
        for (eval_id,) in rows(tmp_path, "SELECT eval_id FROM submission_queue ORDER BY rowid")
    ] == passed
    assert multiprocessing.active_children() == [] and context._worker_processes == []


def test_a_candidate_that_never_ends_ends_the_run(tmp_path):
    def watch(begun, graph):
        if graph == endless:
            time.sleep(10_000)

    context = RecordingContext(WatchedBacktester(tmp_path, watch), tmp_path, workers=4)
    random.seed(3)
    *_, endless = islice(halvaric._halvaric_graphs(context), 8)
    random.seed(3)
    halvaric.with_config(batch_size=8, process_timeout_seconds=2.0)(context)
    (report,) = metrics(tmp_path)
    assert (report["terminal_reason"], report["candidate_count"]) == ("worker_timeout", 0)
    assert rows(tmp_path, "SELECT * FROM evaluations") == []


@pytest.mark.parametrize(
    ("jobs", "size"), [({}, 1), ({"_n_jobs": "4"}, 4), ({"_n_jobs": 2.9}, 2), ({"_n_jobs": "x"}, 1)]
)
def test_without_settings_a_batch_has_a_graph_for_each_job(monkeypatch, jobs, size):
    graphs = [0, None, 2, 3, 4, 5]  # only the end of the source is the end
    monkeypatch.setattr(halvaric, "_halvaric_graphs", lambda context: iter(graphs))
    sizes = []

    def evaluate(candidates, simulate, config):
        sizes.append(len(candidates))
        return []

    monkeypatch.setattr(
        halvaric,
        "_tarnwick",
        SimpleNamespace(
            **vars(halvaric._tarnwick)
            | {"evaluate_candidate_batch": evaluate, "prefetch_candidate_features": lambda *_: None}
        ),
    )
    halvaric._run_managed_halvaric(SimpleNamespace(**jobs))
    assert sizes == [size] * (6 // size) + [6 % size] * (6 % size > 0)


@pytest.mark.parametrize(
    "error",
    [
        KeyboardInterrupt(),
        OSError("no room"),
        halvaric._tarnwick.ProcessEvaluationError(
            terminal_reason="worker_failed", failure_count=2, candidate_index=None, detail=""
        ),
    ],
    ids=repr,
)
def test_what_is_no_failure_of_a_candidate_leaves_the_run(monkeypatch, error):
    def fail(*_, **__):
        raise error

    monkeypatch.setattr(halvaric, "_halvaric_graphs", lambda context: iter([{}]))
    monkeypatch.setattr(halvaric._tarnwick, "prefetch_candidate_features", lambda *_: None)
    monkeypatch.setattr(halvaric._tarnwick, "evaluate_candidate_batch", fail)
    with pytest.raises(type(error)) as raised:
        halvaric._run_managed_halvaric(SimpleNamespace())
    assert raised.value is error


def test_a_backtest_may_leave_out_its_rows_but_not_its_result():
    graph = {"type": "feature", "node": "volume", "children": []}
    results = iter([SimpleNamespace(sharpe=1.0), None])
    backtester = SimpleNamespace(run_backtest=lambda graph: next(results))
    context, candidate = SimpleNamespace(_backtester=backtester), SimpleNamespace(graph=graph)
    timing = halvaric._simulate_halvaric_candidate(context, candidate)["backtest_timing"]
    timing = halvaric.validate_process_backtest_timing_payload(graph, timing)
    assert (timing["frequency"], timing["row_count"]) == (None, 0)
    with pytest.raises(TypeError, match="the backtest returned nothing"):
        halvaric._simulate_halvaric_candidate(context, candidate)


def test_an_alarm_waits_until_a_recorded_signal_is_queued(tmp_path, alarm):
    context = RecordingContext(WatchedBacktester(tmp_path, lambda *_: None), tmp_path)
    context._backtester.thresholds = None
    record = context._safe_record

    def record_and_ring(*arguments, **evidence):
        eval_id = record(*arguments, **evidence)
        signal.raise_signal(signal.SIGALRM)
        return eval_id

    context._safe_record = record_and_ring
    graph = {"type": "feature", "node": "volume", "children": []}
    payload = halvaric._simulate_halvaric_candidate(context, SimpleNamespace(graph=graph))
    result = SimpleNamespace(payload=payload, elapsed_simulation_seconds=0.5)
    with pytest.raises(TimeoutError):
        halvaric._record_halvaric_process_result(context, graph, result)
    assert len(rows(tmp_path, "SELECT * FROM submission_queue")) == 1


def test_a_candidate_blocked_by_its_pool_is_recorded_as_such(tmp_path):
    context = RecordingContext(WatchedBacktester(tmp_path, lambda *_: None), tmp_path)
    context.era_config = context._era_config = SimpleNamespace(
        frequency="1min", is_correlation_threshold=0.0
    )
    context._backtester.thresholds = None
    graph = {"type": "feature", "node": "volume", "children": []}
    payload = halvaric._simulate_halvaric_candidate(context, SimpleNamespace(graph=graph))
    result = SimpleNamespace(payload=payload, elapsed_simulation_seconds=0.5)
    halvaric._record_halvaric_process_result(context, graph, result)
    assert rows(tmp_path, "SELECT passed, rejection_reason FROM evaluations") == [
        (0, "correlation_exceeded")
    ]
    payload["backtest_timing"] = None
    with pytest.raises(RuntimeError, match="^halvaric completed candidate has invalid backtest"):
        halvaric._record_halvaric_process_result(context, graph, result)
