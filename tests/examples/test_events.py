"""What was evaluated becomes events, once, as far as the contributor agrees."""

import json
from contextlib import closing, redirect_stdout
from dataclasses import replace
from io import StringIO
from uuid import uuid4

import pytest
import search_record
from contributor_store import rows, write
from delivery.events import (
    CONSENT_FILE,
    NOBODY,
    WALLET_FILE,
    agree,
    capture_evaluations,
    consent_gate,
    wallet_of,
)
from local_search.backtester import Backtester
from local_search.market import make_market
from local_search.recording import RecordingContext
from local_search.rotations import ROTATIONS

from quillmere.persistence.store import Store
from quillmere.search_templates import genetic


class FailingBacktester(Backtester):
    def run_backtest(self, graph):
        if graph["node"] == "close":
            raise KeyError("/home/anna/key of a customer")
        return super().run_backtest(graph)


def evaluate(context, *graphs):
    graphs = [
        {"type": "feature", "node": graph, "children": []} if isinstance(graph, str) else graph
        for graph in graphs
    ]
    results = genetic._evaluate_candidate_batch(context, graphs, process_timeout_seconds=60)
    genetic._record_candidate_results_in_parent(context, results)


def capture(data_dir):
    """As another delivery would; returns how many are left."""
    owner = {"wallet_address": wallet_of(data_dir), "instance": uuid4().hex}
    agree(data_dir)
    with closing(Store(data_dir)) as store:
        return capture_evaluations(data_dir, store, consent_gate(data_dir), owner)


@pytest.mark.parametrize(
    "text",
    [
        *("", "{}", '{"consent_version": "1", "effective_at_utc": "2026-01-01"}'),
        '{"consent_version": 1, "effective_at_utc": "2026-01-01T00:00:00Z"}',
    ],
)
def test_a_consent_that_says_nothing(tmp_path, text):
    (tmp_path / CONSENT_FILE).write_text(text)
    with pytest.raises(RuntimeError, match=CONSENT_FILE):
        consent_gate(tmp_path)


def test_what_could_not_be_shown_is_not_agreed_to(tmp_path):
    output = StringIO()
    output.close()
    with redirect_stdout(output), pytest.raises(ValueError, match="closed file"):
        agree(tmp_path)
    assert not (tmp_path / CONSENT_FILE).exists()


def test_the_wallet_that_was_entered(tmp_path):
    assert wallet_of(tmp_path) == NOBODY
    wallet = "0x" + "aB" * 20
    for mistyped in {"wallet_address": "0x12"}, {"wallet_address": None}, {"wallet": wallet}, []:
        (tmp_path / WALLET_FILE).write_text(json.dumps(mistyped))
        with pytest.raises(RuntimeError, match=WALLET_FILE):
            wallet_of(tmp_path)
    (tmp_path / WALLET_FILE).write_text(json.dumps({"wallet_address": wallet}))
    assert wallet_of(tmp_path) == wallet.lower()


def test_each_evaluation_becomes_one_event(tmp_path, monkeypatch):
    monkeypatch.setattr("delivery.events.BATCH_SIZE", 2)
    backtester = Backtester(make_market(1, days=2, assets=5), thresholds={"turnover_max": 1.0})
    context = RecordingContext(backtester, tmp_path)
    evaluate(context, "volume", "close", "money")

    def sources():
        return rows(store, "SELECT source_record_id FROM contributor_events")

    with closing(Store(tmp_path)) as store:
        assert capture(tmp_path) == 1
        assert len(sources()) == 2
        assert capture(tmp_path) == 0
        evaluated = search_record.rows(tmp_path, "SELECT eval_id FROM evaluations")
        assert sorted(sources()) == sorted(evaluated)

        # Killed before it was noted that they are captured; meanwhile they were delivered.
        write(store, "DELETE FROM contributor_events")
        write(store, "DELETE FROM contributor_event_outbox")
        with context._tracker.transaction() as record:
            record.execute("DELETE FROM captured_evaluations")
        evaluate(context, "return")
        while capture(tmp_path):
            pass
        assert len(sources()) == 1


def test_a_function_that_is_gone_holds_up_no_event(tmp_path, monkeypatch):
    backtester = Backtester(make_market(1, days=2, assets=5), thresholds={"turnover_max": 1.0})
    context = RecordingContext(backtester, tmp_path)
    graph = {"type": "feature", "node": "volume", "children": []}
    with monkeypatch.context() as earlier:
        earlier.setitem(ROTATIONS, "sum12", replace(ROTATIONS["negate"], name="sum12"))
        evaluate(context, {"type": "rotation", "node": "sum12", "children": [graph]})
    assert capture(tmp_path) == 0
    with closing(Store(tmp_path)) as store:
        assert rows(store, "SELECT COUNT(*) FROM contributor_events") == [(1,)]


def test_the_text_of_an_error_stays_on_this_machine(tmp_path):
    context = RecordingContext(
        FailingBacktester(make_market(1, days=2, assets=5), thresholds={"turnover_max": 1.0}),
        tmp_path,
    )
    evaluate(context, "close", "volume")
    capture(tmp_path)
    details = "SELECT failure_detail_json FROM simulation_attempts ORDER BY ordinal"
    assert "anna" in search_record.rows(tmp_path, details)[0][0]
    with closing(Store(tmp_path)) as store:
        envelopes = [
            envelope
            for (envelope,) in rows(
                store, "SELECT final_envelope_bytes FROM contributor_events ORDER BY 1"
            )
        ]
    assert len(envelopes) == 2
    assert b"evaluate_exception" in b"".join(envelopes)
    assert b"anna" not in b"".join(envelopes)
