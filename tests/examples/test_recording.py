"""The context that a template records its search through."""

import math
import sqlite3
from contextlib import closing
from dataclasses import replace

import numpy as np
import pytest
from local_search.backtester import Backtester
from local_search.market import make_market
from local_search.recording import RecordingContext

from quillmere.search_templates import _threshold_gates, genetic

MARKET = make_market(1, days=2, assets=5)
THRESHOLDS = {"turnover_max": 2.0, "is_pnl_mi_threshold": 0.5}


def graph(node, *children):
    return {"type": "rotation" if children else "feature", "node": node, "children": [*children]}


ENDS = {
    "accepted": ({}, "accepted", None, None),
    "numbers of NumPy": (
        {"row_count": np.int64(9), "unseen_sharpe": np.float32(1.5)},
        *("accepted", None, None),
    ),
    "gate": ({"turnover": 3.0}, "threshold_rejected", "expected_rejection", "turnover_exceeded"),
    "pool": (
        {"correlation": -0.705},
        "threshold_rejected",
        "expected_rejection",
        "correlation_exceeded",
    ),
    "nothing new": ({"correlation": 0.8}, "threshold_rejected", "expected_rejection", "pnl_mi"),
    "raised": (None, "backtest_failed", "execution", "evaluate_exception"),
    "no number": ({"turnover": math.nan}, "backtest_failed", "execution", "evaluate_exception"),
    "no columns": ({"columns": {}}, "backtest_failed", "execution", "evaluate_exception"),
}


@pytest.mark.parametrize(("measured", "disposition", "category", "reason"), ENDS.values(), ids=ENDS)
def test_an_attempt_ends_as_its_evaluation_did(tmp_path, measured, disposition, category, reason):
    class Measured(Backtester):
        def run_backtest(self, graph):
            if measured is None:
                raise ValueError("no data")
            return replace(super().run_backtest(graph), **measured)

    context = RecordingContext(Measured(MARKET, thresholds=THRESHOLDS), tmp_path)
    result = genetic._simulate_candidate(context, graph("negate", graph("volume")))
    result["source_attempt_id"] = genetic._create_process_attempt(context, 0, result["graph"])
    genetic._record_candidate_results_in_parent(context, [result])
    genetic._submit_submittable_candidates(context, [result])
    (attempt,) = context._tracker.simulation_attempts(10)
    assert attempt["terminal_disposition"] == disposition
    assert (attempt["failure_category"], attempt["failure_reason"]) == (category, reason)
    assert result.get("_submission_enqueued", False) == (disposition == "accepted")
    # What could not be evaluated is tried again by a later search.
    assert context.is_known(result["graph"]) == (disposition != "backtest_failed")


def test_a_large_market_is_no_memory_of_a_worker(tmp_path, monkeypatch):
    usual = "quillmere.search_templates._search_process_defaults.DEFAULT_WORKER_MEMORY_LIMIT_BYTES"
    monkeypatch.setattr(usual, 100 * 2**20)
    monkeypatch.setattr("local_search.recording.machine_memory", lambda: 0)
    market = replace(MARKET, features=MARKET.features | {"large": np.ones((780, 5 * 2**13))[:, :5]})
    context = RecordingContext(Backtester(market, thresholds=THRESHOLDS), tmp_path)
    (result,) = genetic._evaluate_candidate_batch(context, [graph("negate", graph("volume"))])
    assert result["passes"]


def test_a_search_asks_what_is_known_while_another_one_writes(tmp_path):
    context = RecordingContext(Backtester(MARKET, thresholds=THRESHOLDS), tmp_path)
    with closing(sqlite3.connect(context.file)) as other:
        other.execute("BEGIN IMMEDIATE")
        assert not context.is_known(graph("volume"))
        assert context.refused_graphs() == []


def evaluate(directory, thresholds, *graphs):
    context = RecordingContext(Backtester(MARKET, thresholds=thresholds), directory)
    genetic._evaluate_candidate_batch(context, [*graphs])


def test_only_what_was_refused_for_its_figures_is_evaluated_again(tmp_path):
    """The gates of the pool would refuse the same graphs in each search."""
    pooled, turned = graph("negate", graph("volume")), graph("negate", graph("return"))
    pool = {"turnover_max": 2.0, "is_pnl_mi_threshold": 1e9}
    evaluate(tmp_path, pool, pooled)
    evaluate(tmp_path, {"turnover_max": 0.001}, turned)
    context = RecordingContext(Backtester(MARKET, thresholds=pool), tmp_path)
    assert context.is_known(pooled)
    assert context.refused_graphs() == [turned]
    less = Backtester(MARKET, thresholds=pool | {"is_pnl_mi_threshold": 0.5})
    assert pooled in RecordingContext(less, tmp_path).refused_graphs()


@pytest.mark.parametrize("gate", _threshold_gates._GATES)
def test_what_any_gate_has_refused_is_judged_anew_by_a_lower_one(tmp_path, gate):
    turned = graph("negate", graph("return"))
    strict, mild = (-1e9, 1e9) if gate.endswith("_max") else (1e9, -1e9)
    evaluate(tmp_path, {gate: strict}, turned)
    context = RecordingContext(Backtester(MARKET, thresholds={gate: mild}), tmp_path)
    assert context.refused_graphs() == [turned]


def test_what_was_refused_on_little_data_may_be_drawn_again(tmp_path):
    refused = graph("negate", graph("volume"))
    evaluate(tmp_path, {"sharpe_min": 1e9}, refused)
    for days, is_known in (3, True), (5, False):
        market = make_market(1, days=days, assets=5)
        context = RecordingContext(Backtester(market, thresholds=THRESHOLDS), tmp_path)
        assert context.is_known(refused) == is_known


def test_an_attempt_ends_only_together_with_its_evaluation(tmp_path, monkeypatch):
    context = RecordingContext(Backtester(MARKET, thresholds=THRESHOLDS), tmp_path)
    result = genetic._simulate_candidate(context, graph("negate", graph("volume")))
    result["source_attempt_id"] = genetic._create_process_attempt(context, 0, result["graph"])
    monkeypatch.setattr(context, "_insert", lambda *_, **values: values["no room"])
    with pytest.raises(KeyError):
        genetic._record_candidate_results_in_parent(context, [result])
    (attempt,) = context._tracker.simulation_attempts(10)
    assert attempt["terminal_disposition"] is None
