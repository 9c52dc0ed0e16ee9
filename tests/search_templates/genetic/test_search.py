"""Whole searches on the example's market."""

import json
import multiprocessing
import os
import random
import signal
import threading
import time
from contextlib import suppress

from local_search.backtester import Backtester
from local_search.genetic_search import GATES
from local_search.market import make_market
from local_search.recording import RecordingContext
from processes import open_files
from search_record import rows

from quillmere.search_templates import genetic


def graph(*names):
    name, *below = names
    if below:
        return {"type": "rotation", "node": name, "children": [graph(*below)]}
    return {"type": "feature", "node": name, "children": []}


DEADLY, ENDLESS, UNLUCKY = (graph("negate", name) for name in ("volume", "money", "return"))


class DangerousBacktester(Backtester):
    def __init__(self, directory):
        super().__init__(make_market(1, days=2), thresholds={"turnover_max": 0.3})
        self._killed = directory / "killed"

    def run_backtest(self, graph):
        if graph == ENDLESS:
            time.sleep(10_000)
        if graph == DEADLY or (graph == UNLUCKY and self._is_first_time()):
            os.kill(os.getpid(), signal.SIGKILL)
        return super().run_backtest(graph)

    def _is_first_time(self):
        with suppress(FileExistsError):
            self._killed.open("x").close()
            return True


def test_the_record_is_true_whatever_happens_to_the_workers(tmp_path, monkeypatch):
    """Also when another thread stops the search in the middle of a round of repairs."""
    repairing, is_due = threading.Event(), threading.Event()
    derive = genetic._derive_improvement_batch

    def derive_and_tell(*arguments, **limits):
        batch = derive(*arguments, **limits)
        repairing.set()
        return batch

    monkeypatch.setattr(genetic, "_derive_improvement_batch", derive_and_tell)
    before = open_files()
    context = RecordingContext(
        DangerousBacktester(tmp_path),
        tmp_path,
        workers=4,
        on_record=lambda *_: repairing.is_set() and is_due.set(),
    )

    def stop():
        is_due.wait(60)
        context._stop_event.set()

    thread = threading.Thread(target=stop)
    thread.start()
    others = genetic._fresh_random_candidates(context, 20, random.Random(1))
    genetic.with_config(
        initial_candidates=[UNLUCKY, DEADLY, *others, ENDLESS], process_timeout_seconds=4.0
    )(context)
    thread.join()

    [(report,)] = rows(tmp_path, "SELECT metrics_json FROM run_metrics")
    report = json.loads(report)
    assert (report["terminal_reason"], report["improvement_round_count"]) == ("stopped", 1)
    evaluations = rows(tmp_path, "SELECT eval_id, graph_json, passed, attempt_id FROM evaluations")
    ids, graphs, passed, attempts = zip(*evaluations, strict=True)
    assert len(others) + 3 < report["candidate_count"] == len(set(graphs)) == len(ids)
    queue = rows(tmp_path, "SELECT eval_id FROM submission_queue")
    assert 0 < len(queue) < len(ids)
    assert sorted(queue) == sorted(
        (eval_id,) for eval_id, passes in zip(ids, passed, strict=True) if passes
    )
    assert rows(tmp_path, "SELECT * FROM simulation_attempts WHERE finalized_at IS NULL") == []
    assert len(set(attempts)) == len(ids)
    assert multiprocessing.active_children() == [] and context._worker_processes == []
    context._tracker.close()
    assert open_files() - before == {str(tmp_path / "searches.lock")}  # that of the tracker


def searched_graphs(directory, monkeypatch, workers):
    """Those of each batch and each round of repairs, of a search of three generations."""
    context = RecordingContext(
        Backtester(make_market(1, days=2), thresholds=GATES), directory, workers=workers
    )
    batches = []
    evaluate = genetic._evaluate_candidate_batch

    def evaluate_and_note(ctx, batch, process_timeout_seconds):
        batches.append(batch)
        return evaluate(ctx, batch, process_timeout_seconds)

    pauses = iter([False, False, True])
    with monkeypatch.context() as patch:
        patch.setattr(genetic, "_evaluate_candidate_batch", evaluate_and_note)
        patch.setattr(context._stop_event, "wait", lambda seconds: next(pauses))
        template = genetic.with_config(batch_size=12, max_improvement_candidates=12)
        template._store_rng_state(random.Random(7))
        template(context)
    return batches


def test_the_number_of_workers_changes_nothing(tmp_path, monkeypatch):
    (tmp_path / "alone").mkdir()
    alone = searched_graphs(tmp_path / "alone", monkeypatch, workers=1)
    assert len(alone) > 3
    assert searched_graphs(tmp_path, monkeypatch, workers=4) == alone
