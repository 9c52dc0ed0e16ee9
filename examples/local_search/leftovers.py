"""What former searches have left to the next one.

Of one that ended in the middle, killed or out of room, a signal that passed may not have reached the
queue, and an attempt may still count as running. And what higher gates have refused may pass now.
"""

import json
from contextlib import suppress
from itertools import batched
from types import SimpleNamespace

from quillmere import private_files
from quillmere.search_templates import genetic
from quillmere.simulation import calderun

from .backtester import COLUMNS
from .recording import RecordingContext

_OPEN = """
SELECT attempt_id, product_run_id, dispatched_at, backtest_started_at FROM simulation_attempts
WHERE terminal_disposition IS NULL
"""
_NOT_QUEUED = """
SELECT evaluation.*, market_id, era_number, generated_stats_json, per_column_inventory_json
FROM evaluations AS evaluation JOIN simulation_attempts USING (attempt_id)
WHERE passed AND evaluation.eval_id NOT IN (SELECT eval_id FROM submission_queue)
ORDER BY evaluation.rowid
"""


def settle(context: RecordingContext) -> None:
    """Does what the ended searches did not come to; those that still run do it themselves."""
    with context._tracker.transaction() as connection:  # a search that begins meanwhile waits

        def left(query: str) -> list:
            rows = connection.execute(query).fetchall()
            runs = {row["product_run_id"] for row in rows}
            running = {run for run in runs if context._tracker.is_running(run)}
            return [row for row in rows if row["product_run_id"] not in running]

        for attempt in left(_OPEN):
            genetic._finalize_process_failure_attempt(
                context,
                attempt["attempt_id"],
                "search_process_ended",
                dispatched=attempt["dispatched_at"] is not None,
                backtest_started=attempt["backtest_started_at"] is not None,
            )
        for evaluation in left(_NOT_QUEUED):
            genetic._submit_candidate(context, _candidate(evaluation, context))


def evaluate_refused(context: RecordingContext, timeout_seconds: float) -> None:
    """Evaluates what other gates have refused and these would let pass. One search at a time does so, or
    each signal would pass in several.
    """
    lock = private_files.locked(context.file.with_name("refused.lock"), wait=False)
    with suppress(BlockingIOError), lock:
        graphs = (graph for graph in context.refused_graphs() if _is_valid(graph, context))
        for batch in batched(graphs, genetic.DEFAULT_BATCH_SIZE):
            if context._stop_event.is_set():
                break
            results = genetic._evaluate_candidate_batch(context, [*batch], timeout_seconds)
            genetic._submit_submittable_candidates(context, results)


def _is_valid(graph: dict, context: RecordingContext) -> bool:
    """Unless a function or a feature of it is gone."""
    try:
        context._backtester.validate_graph(graph)
    except ValueError:
        return False
    return True


def _candidate(evaluation, context: RecordingContext) -> dict:
    """The result as its worker sent it, but for the timing of the backtest alone."""
    graph = json.loads(evaluation["graph_json"])
    inventory = json.loads(evaluation["per_column_inventory_json"])
    candidate = {
        "graph": graph,
        "passes": True,
        "stats": SimpleNamespace(**json.loads(evaluation["generated_stats_json"])),
        "elapsed_simulation_seconds": evaluation["elapsed_seconds"],
        "backtest_timing": {
            "frequency": context.era_config.frequency,
            "row_count": inventory["columns"][COLUMNS[0]]["row_count"],
            "elapsed_seconds": evaluation["elapsed_seconds"],
            "max_row_elapsed_seconds": 0.0,
            "graph_key": calderun.graph_identity(graph),
        },
        "eval_id": evaluation["eval_id"],
        "source_attempt_id": evaluation["attempt_id"],
        "_parent_recorded": True,
    }
    payload = genetic._ensure_candidate_submission_payload(
        context, candidate, refresh_pool_metrics=True
    )
    if payload:  # the market of that search, not of this one
        payload["named_universe"] = evaluation["named_universe"]
        payload["market_id"] = int(evaluation["market_id"])
        payload["era_number"] = evaluation["era_number"]
    return candidate
