import time
from types import SimpleNamespace

from comparison import report

from quillmere.search_templates import _engine, genetic
from quillmere.simulation import backtest_timing

GRAPHS = [{"type": "feature", "node": str(number), "children": []} for number in range(64)]


class Context:
    """Tells of each graph how long its worker waited for its attempt."""

    _n_jobs = 8
    _worker_processes = None
    _product_run_id = _era_number = _market_id = None
    _attempt_expected_columns = ("profit",)
    _thresholds = ()

    def __init__(self):
        self.attempts = 0
        self.waits = []
        self._tracker = SimpleNamespace(
            create_simulation_attempt=self._count,
            mark_simulation_attempt_dispatched=lambda attempt: None,
            mark_simulation_attempt_backtest_started=lambda attempt: None,
        )
        self._template_evaluation_state = SimpleNamespace()

    def _count(self, **attempt):
        self.attempts += 1
        return self.attempts

    def _evaluate_for_template(self, graph):
        time.sleep(0.02 + 0.06 * (int(graph["node"]) * 29 % 64) / 64)
        start = time.perf_counter()
        _engine._write_evaluation_attempt_marker("run_backtest")
        waited = time.perf_counter() - start
        backtest_timing.record_backtest_timing(
            graph=graph,
            frequency="1min",
            row_count=0,
            elapsed_seconds=0.0,
            max_row_elapsed_seconds=0.0,
        )
        return {
            "record": {"per_column_stats": waited},
            "attempt_evidence": {"backtest_started": True, "backtest_completed": True},
        }

    def _submission_cancelled(self):
        return False

    def _activate_existing_attempt(self, attempt, evidence):
        pass

    def _safe_record(self, graph, passed, *, per_column_stats, **evidence):
        self.waits.append(per_column_stats)
        return len(self.waits)


def mean_wait():
    context = Context()
    assert len(genetic._evaluate_candidate_batch(context, GRAPHS)) == context.attempts == 64
    return sum(context.waits) / 64


def without_waking():
    """The same, with callbacks that belong to no ledger."""
    evaluator = genetic._tarnwick

    def config(parent_poll_callback, **settings):
        return evaluator.ProcessEvaluationConfig(
            parent_poll_callback=lambda: parent_poll_callback(), **settings
        )

    genetic._tarnwick = SimpleNamespace(**vars(evaluator) | {"ProcessEvaluationConfig": config})
    try:
        return mean_wait()
    finally:
        genetic._tarnwick = evaluator


report(
    "the wait of a worker for its attempt",
    min(mean_wait() for _ in range(3)),
    min(without_waking() for _ in range(3)),
    target=10,
    name="with a parent that only polls",
)
