"""What was evaluated becomes events, once, as far as the contributor agrees."""

import json
from contextlib import closing
from dataclasses import replace

import pytest
import search_record
from contributor_store import rows, write
from local_search import genetic_search
from local_search.backtester import Backtester
from local_search.events import CONSENT_FILE, agree, capture_evaluations
from local_search.market import make_market
from local_search.recording import RecordingContext
from local_search.rotations import ROTATIONS

from quillmere.persistence.doskavel import build_default_contributor_backfill_runners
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


@pytest.mark.parametrize(
    "text", ["", "{}", '{"consent_version": "1", "effective_at_utc": "2026-01-01"}']
)
def test_a_search_survives_a_consent_that_says_nothing(tmp_path, text):
    (tmp_path / CONSENT_FILE).write_text(text)
    backtester = Backtester(make_market(1, days=2, assets=5), thresholds=genetic_search.GATES)
    assert genetic_search.run(backtester, tmp_path, graphs=1) is None
    with pytest.raises(RuntimeError, match=CONSENT_FILE):
        agree(tmp_path)


def test_nothing_is_stored_for_an_owner_who_was_mistyped(tmp_path):
    backtester = Backtester(make_market(1, days=2, assets=5), thresholds={"turnover_max": 1.0})
    evaluate(RecordingContext(backtester, tmp_path), "volume")
    wallet = "0x" + "aB" * 20
    for mistyped in (
        {"wallet_address": "0x12"},
        {"wallet_address": None},
        {"wallet": wallet},  # or one that is made up would earn it all
        {"wallet_address": wallet, "instance": 1},
        [],
    ):
        (tmp_path / "identity.json").write_text(json.dumps(mistyped))
        for use in agree, capture_evaluations:
            with pytest.raises(RuntimeError, match=r"identity\.json"):
                use(tmp_path)
    (tmp_path / "identity.json").write_text(json.dumps({"wallet_address": wallet}))
    capture_evaluations(tmp_path)
    with closing(Store(tmp_path)) as store:
        assert rows(store, "SELECT author_id FROM signal_evaluations") == [(wallet.lower(),)]


def test_each_evaluation_becomes_one_event(tmp_path):
    backtester = Backtester(make_market(1, days=2, assets=5), thresholds={"turnover_max": 1.0})
    context = RecordingContext(backtester, tmp_path)
    evaluate(context, "volume", "close")
    capture_evaluations(tmp_path)

    def sources():
        return rows(store, "SELECT source_record_id FROM contributor_events")

    with closing(Store(tmp_path)) as store:
        assert sources() == []

        gate = agree(tmp_path)
        evaluate(context, "money")
        capture_evaluations(tmp_path)
        assert len(sources()) == 1

        # Earlier ones are made up for; of the last one, a replay makes the same event.
        for runner in build_default_contributor_backfill_runners(
            repository=store, consent_gate=gate
        ):
            assert runner.run_batch().completed
        evaluated = rows(store, "SELECT contributor_source_id FROM signal_evaluations")
        assert sorted(sources()) == sorted(evaluated)
        assert len(evaluated) == 3

        # Killed before it was noted that they are captured; meanwhile they were delivered.
        write(store, "DELETE FROM contributor_events")
        write(store, "DELETE FROM contributor_event_outbox")
        with context._tracker.transaction() as record:
            record.execute("DELETE FROM captured_evaluations")
        evaluate(context, "return")
        capture_evaluations(tmp_path)
        assert len(sources()) == 1

        # Taken back, and given again, which nobody does in the contributor's place.
        consent = (tmp_path / CONSENT_FILE).read_text()
        (tmp_path / CONSENT_FILE).unlink()
        evaluate(context, "high")
        with pytest.raises(RuntimeError, match=f"{CONSENT_FILE} has to say"):
            agree(tmp_path)
        capture_evaluations(tmp_path)
        assert len(sources()) == 1
        (tmp_path / CONSENT_FILE).write_text(consent)
        capture_evaluations(tmp_path)
        assert len(sources()) == 2


def test_a_function_that_is_gone_holds_up_no_event(tmp_path, monkeypatch):
    backtester = Backtester(make_market(1, days=2, assets=5), thresholds={"turnover_max": 1.0})
    context = RecordingContext(backtester, tmp_path)
    agree(tmp_path)
    graph = {"type": "feature", "node": "volume", "children": []}
    with monkeypatch.context() as earlier:
        earlier.setitem(ROTATIONS, "sum12", replace(ROTATIONS["negate"], name="sum12"))
        evaluate(context, {"type": "rotation", "node": "sum12", "children": [graph]})
    assert capture_evaluations(tmp_path) == 0
    with closing(Store(tmp_path)) as store:
        assert rows(store, "SELECT COUNT(*) FROM contributor_events") == [(1,)]


def test_the_text_of_an_error_stays_on_this_machine(tmp_path):
    context = RecordingContext(
        FailingBacktester(make_market(1, days=2, assets=5), thresholds={"turnover_max": 1.0}),
        tmp_path,
    )
    agree(tmp_path)
    evaluate(context, "close", "volume")
    capture_evaluations(tmp_path)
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


def test_a_search_captures_a_piece_at_a_time(tmp_path, monkeypatch):
    monkeypatch.setattr("local_search.events.BATCH_SIZE", 1)
    context = RecordingContext(
        Backtester(make_market(1, days=2, assets=5), thresholds={"turnover_max": 1.0}), tmp_path
    )
    evaluate(context, "volume", "close", "money", "return", "high")
    assert capture_evaluations(tmp_path)
    with closing(Store(tmp_path)) as store:
        captured = "SELECT COUNT(*) FROM signal_evaluations"
        assert rows(store, captured) == [(3,)]
        assert not capture_evaluations(tmp_path)
        assert rows(store, captured) == [(5,)]
