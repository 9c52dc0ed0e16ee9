"""What one search leaves to the next in the same data directory."""

import json
import math
import os
import signal
import sqlite3
import time
from dataclasses import replace

import pytest
from local_search import genetic_search, leftovers
from local_search.backtester import Backtester
from local_search.context import EraConfig
from local_search.market import Market, make_market
from local_search.recording import RecordingContext
from local_search.rotations import ROTATIONS
from processes import wait_until
from search_record import rows

from quillmere.search_templates import genetic

MARKET = make_market(1, days=1, assets=5)
OPEN = "SELECT attempt_id FROM simulation_attempts WHERE finalized_at IS NULL"
EVALUATED = "SELECT graph_json FROM evaluations ORDER BY rowid"
QUEUE = "SELECT eval_id, payload_json FROM submission_queue ORDER BY rowid"


def graph(window):
    volume = {"type": "feature", "node": "volume", "children": []}
    return {
        "type": "rotation",
        "node": "mean",
        "children": [volume, {"type": "int", "node": window}],
    }


class SlowBacktester(Backtester):
    def run_backtest(self, graph):
        if graph["children"][1]["node"] == 4:
            time.sleep(10_000)
        return super().run_backtest(graph)


def evaluate(directory, *windows):
    context = RecordingContext(SlowBacktester(MARKET, thresholds={"turnover_max": 2.0}), directory)
    genetic._submit_submittable_candidates(
        context, genetic._evaluate_candidate_batch(context, [graph(window) for window in windows])
    )
    return context


def what_is_submitted(payload):
    """Without what is another one each time."""
    timing = payload.pop("backtest_timing")
    own = {"eval_id", "_source_attempt_id", "expression_elapsed_seconds", "worker_pid"}
    return {name: payload[name] for name in payload.keys() - own} | {"rows": timing["row_count"]}


def test_the_next_search_finishes_what_a_killed_one_has_left(tmp_path):
    elsewhere = Backtester(make_market(2, days=1, assets=5), thresholds={"turnover_max": 2.0})
    context = RecordingContext(elsewhere, tmp_path)
    pid = os.fork()
    if pid == 0:
        try:
            evaluate(tmp_path, 2, 3, 4)
        finally:
            os._exit(1)
    try:
        wait_until(lambda: rows(tmp_path, f"{OPEN} AND backtest_started_at AND ordinal = 3"))
        leftovers.settle(context)
        assert (len(rows(tmp_path, OPEN)), rows(tmp_path, QUEUE)) == (1, [])  # it is alive
    finally:
        os.kill(pid, signal.SIGKILL)
        os.waitpid(pid, 0)

    for _ in range(2):
        leftovers.settle(context)
        passed = rows(tmp_path, "SELECT eval_id FROM evaluations WHERE passed ORDER BY rowid")
        assert [(eval_id,) for eval_id, _ in rows(tmp_path, QUEUE)] == passed
        assert len(passed) == 2 and rows(tmp_path, OPEN) == []
    ends = "SELECT terminal_disposition, failure_reason FROM simulation_attempts"
    assert rows(tmp_path, ends)[2] == ("backtest_failed", "search_process_ended")

    evaluate(tmp_path, 2)
    finished, _, usual = (json.loads(payload) for _, payload in rows(tmp_path, QUEUE))
    assert what_is_submitted(finished) == what_is_submitted(usual)


def test_a_second_search_of_own_data_repeats_nothing(tmp_path):
    returns = MARKET.returns
    for minutes in (300, 390):  # the next day
        market = Market(returns[:minutes], {"own": returns[:minutes] ** 2}, name="mine")
        backtester = Backtester(market, thresholds={"turnover_max": 0.3})
        assert genetic_search.run(backtester, tmp_path, graphs=40, workers=4, seed=5) is None
    graphs = [graph for (graph,) in rows(tmp_path, "SELECT graph_json FROM evaluations")]
    assert len(set(graphs)) == len(graphs) >= 80
    assert '"own"' in min(graphs, key=len)
    assert {json.loads(payload)["named_universe"] for _, payload in rows(tmp_path, QUEUE)} == {
        "mine"
    }
    universes = "SELECT DISTINCT named_universe FROM evaluations"
    assert rows(tmp_path, universes) == [("mine",)]
    reports = rows(tmp_path, "SELECT metrics_json FROM run_metrics")
    assert [json.loads(report)["seed"] for (report,) in reports] == [5, 5]

    elsewhere = Backtester(replace(market, name="another"), thresholds={"turnover_max": 0.3})
    assert not RecordingContext(elsewhere, tmp_path).is_known(json.loads(graphs[0]))


@pytest.mark.parametrize("in_another_process", [False, True])
def test_a_signal_that_found_no_room_need_not_wait_for_the_end_of_the_program(
    tmp_path, monkeypatch, in_another_process
):
    def enqueue(context, payload):
        raise sqlite3.OperationalError("database or disk is full")

    backtester = Backtester(MARKET, thresholds={"sharpe_min": -1000.0})
    with monkeypatch.context() as patch:
        patch.setattr(RecordingContext, "_enqueue_deferred_submission_payload", enqueue)
        assert "disk is full" in genetic_search.run(backtester, tmp_path, graphs=4, seed=5)
    assert rows(tmp_path, QUEUE) == []

    context = RecordingContext(backtester, tmp_path)
    if not in_another_process:
        leftovers.settle(context)
    elif (pid := os.fork()) == 0:
        try:
            leftovers.settle(context)
        finally:
            os._exit(0)
    else:
        os.waitpid(pid, 0)
    passed = rows(tmp_path, "SELECT eval_id FROM evaluations WHERE passed ORDER BY rowid")
    assert [(eval_id,) for eval_id, _ in rows(tmp_path, QUEUE)] == passed != []


def test_lower_gates_first_judge_anew_what_they_would_let_pass(tmp_path):
    searches = []
    for sharpe_min, graphs in ((1000.0, 20), (2000.0, 20), (-1000.0, 150), (-2000.0, 20)):
        backtester = Backtester(MARKET, thresholds={"sharpe_min": sharpe_min})
        before = len(rows(tmp_path, EVALUATED)) if searches else 0
        assert genetic_search.run(backtester, tmp_path, graphs=graphs, workers=2, seed=5) is None
        searches.append({*rows(tmp_path, EVALUATED)[before:]})
    refused, refused_again, passed, later = searches
    assert not refused & refused_again
    assert len(refused | refused_again) > genetic.DEFAULT_BATCH_SIZE  # more than begin a search
    assert refused | refused_again <= passed
    assert not passed & later


def test_a_search_ends_when_no_new_graph_is_left(tmp_path, monkeypatch, capsys):
    monkeypatch.setattr("local_search.context.ROTATIONS", {"negate": ROTATIONS["negate"]})
    monkeypatch.setattr("local_search.context.EraConfig", lambda: EraConfig(max_depth=2))
    market = replace(MARKET, features={"volume": MARKET.features["volume"]})
    backtester = Backtester(market, thresholds={"sharpe_min": -1000.0})
    beside = RecordingContext(backtester, tmp_path)
    genetic_search._leave_out_known_graphs(beside)
    for _ in range(2):
        assert genetic_search.run(backtester, tmp_path, graphs=40) is None
        shown = capsys.readouterr().out
        assert "No graph is left" in shown
    graphs = rows(tmp_path, "SELECT graph_json FROM evaluations")
    assert f"In other searches, {len(graphs)} passed" in shown
    assert len(set(graphs)) == len(graphs) > 0
    assert list(genetic._halvaric_graphs(beside)) == []  # it began before those were evaluated


def test_a_search_without_the_right_gates_is_refused(tmp_path):
    with pytest.raises(ValueError, match="needs thresholds"):
        genetic_search.run(Backtester(MARKET), tmp_path, graphs=1)
    with pytest.raises(ValueError, match="^no gate has a sharp_min; there are .*, sharpe_min"):
        Backtester(MARKET, thresholds={"sharp_min": 15.0})
    with pytest.raises(ValueError, match="the sharpe_min is nan"):
        Backtester(MARKET, thresholds={"sharpe_min": math.nan})
