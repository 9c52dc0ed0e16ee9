"""What a template is given that evaluates, records and submits its signals itself.

To search data of your own, begin with `genetic_search.py`.

All it writes goes into the SQLite file of the search tracker: the attempts, and beside them a row
for each evaluation, each signal to submit and each report of the run's metrics.

A context that is not derived from this one has to offer what the genetic template reads:

    to draw signals     vocabulary, era_config, _backtester
    to evaluate one     _evaluate_for_template, _current_attempt_evidence,
    (in a worker)       _last_evaluation_record, _template_evaluation_state
    to record it        _safe_record, _activate_existing_attempt, _attempt_expected_columns,
                        _tracker, _product_run_id, _era_number, _market_id, _thresholds
    to submit it        _enqueue_deferred_submission_payload, _submission_cancelled
    if it is there      analytics, max_depth, thresholds, record_search_run_metrics, _stop_event,
                        _n_jobs, _worker_processes, _worker_memory_limit_bytes, _named_universe,
                        _signal_pool_name, _metaparameters, _graph_validator

The random template does with the first line. Where `_quillmere_runtime_search` is true, it evaluates
what it draws, and needs `_era_config` and `_safe_record`, too.
"""

import gc
import json
import math
import os
import sqlite3
import threading
import time
from collections.abc import Callable
from contextlib import suppress
from pathlib import Path
from types import SimpleNamespace
from uuid import uuid4

from quillmere.search_templates import _engine, _search_process_defaults
from quillmere.search_tracking import TRACKER_FILE, SearchTracker
from quillmere.simulation import backtest_timing, calderun
from quillmere.simulation.evaluation_verdicts import gate_verdict, not_evaluated_verdict

from .backtester import COLUMNS, Backtester, Stats, broken_gates
from .context import SearchContext
from .report import in_one_line

SCHEMA = """
CREATE TABLE IF NOT EXISTS evaluations (
    eval_id TEXT PRIMARY KEY,
    product_run_id TEXT NOT NULL,
    attempt_id TEXT,
    graph_json TEXT NOT NULL,
    passed INTEGER NOT NULL,
    rejection_reason TEXT,
    sharpe REAL,
    unseen_sharpe REAL,
    elapsed_seconds REAL,
    named_universe TEXT NOT NULL DEFAULT 'made-up market',  -- older records know one market only
    minutes INTEGER  -- of the market, if they were counted
);
CREATE INDEX IF NOT EXISTS evaluations_by_graph ON evaluations (graph_json);
CREATE INDEX IF NOT EXISTS evaluations_by_result ON evaluations (passed, sharpe);
CREATE TABLE IF NOT EXISTS submission_queue (  -- whoever submits a signal leaves its row
    product_run_id TEXT NOT NULL,
    eval_id TEXT NOT NULL,
    payload_json TEXT NOT NULL
);
DELETE FROM submission_queue  -- what was queued twice before there was this index
    WHERE rowid NOT IN (SELECT MIN(rowid) FROM submission_queue GROUP BY eval_id);
CREATE UNIQUE INDEX IF NOT EXISTS queued_once ON submission_queue (eval_id);
CREATE TABLE IF NOT EXISTS run_metrics (
    product_run_id TEXT NOT NULL,
    metrics_json TEXT NOT NULL
);
"""
# What older records lack.
COLUMNS_SINCE = ("named_universe TEXT NOT NULL DEFAULT 'made-up market'", "minutes INTEGER")
_OF_MARKET = """
FROM evaluations JOIN simulation_attempts USING (attempt_id)
WHERE named_universe = :name AND market_id = :number AND sharpe IS NOT NULL
"""
# What was refused on less than half of the minutes may be another one now.
_KNOWN = f"""
SELECT 1 {_OF_MARKET} AND evaluations.graph_json = :graph
AND (passed OR minutes IS NULL OR 2 * minutes >= :minutes) LIMIT 1
"""
# The last word on each graph: SQLite takes all columns from the row with the highest number.
_REFUSED = f"""
SELECT evaluations.graph_json, passed, generated_stats_json, threshold_gate_json,
    MAX(evaluations.rowid) {_OF_MARKET}
AND evaluations.graph_json IN (
    SELECT graph_json FROM evaluations WHERE passed = 0 AND sharpe >= :sharpe_min
)
GROUP BY evaluations.graph_json ORDER BY sharpe DESC
"""
_VERDICTS = ("stats_verdict", "correlation_verdict", "mi_verdict")


class RecordingContext(SearchContext):
    def __init__(
        self,
        backtester: Backtester,
        data_dir: str | Path,
        *,
        workers: int = 1,
        seed: int | None = None,
        stop: threading.Event | None = None,
        on_record: Callable[[bool, Stats | None, str | None], None] = lambda *result: None,
    ):
        super().__init__(backtester)
        self._on_record = on_record
        self._seed = seed  # of the search, if it is not the template's own
        self.file = Path(data_dir) / TRACKER_FILE
        self._tracker = SearchTracker(data_dir)
        self._product_run_id = uuid4().hex
        self._era_config = self.era_config
        self._era_number = 1
        self._market_id = backtester.market.number
        self._attempt_expected_columns = COLUMNS
        self._thresholds = self.thresholds
        self._named_universe = backtester.market.name
        self._signal_pool_name = "local"
        self._metaparameters = {}

        self._quillmere_runtime_search = True
        self._n_jobs = workers
        self._worker_processes = []
        # A worker counts what it merely shares with this process, the market above all.
        shared = _search_process_defaults.process_rss_bytes(os.getpid()) or 0
        usual = _search_process_defaults.DEFAULT_WORKER_MEMORY_LIMIT_BYTES
        share = machine_memory() // max(workers, 2)  # a limit of all there is would stop nobody
        self._worker_memory_limit_bytes = shared + max(usual, share)
        self._stop_event = stop or threading.Event()
        self._submission_cancelled = self._stop_event.is_set

        self._template_evaluation_state = SimpleNamespace(
            attempt_id=None, parent_owned_attempt=False
        )
        self._last_evaluation_record = None
        self._evidence = {}
        self._activated_attempt = None
        self._market = {
            "name": self._named_universe,
            "number": str(self._market_id),
            "minutes": len(backtester.market.returns),
        }
        with self._tracker.transaction() as connection:
            connection.executescript(SCHEMA)
            for column in COLUMNS_SINCE:
                with suppress(sqlite3.OperationalError):  # it has this one
                    connection.execute(f"ALTER TABLE evaluations ADD COLUMN {column}")
            newest = connection.execute("SELECT COALESCE(MAX(rowid), 0) FROM evaluations")
            (self.rows_before,) = newest.fetchone()

    def is_known(self, graph: dict) -> bool:
        """Whether this market's searches know what it is worth."""
        with self._tracker.transaction("BEGIN") as connection:
            found = connection.execute(_KNOWN, self._market | {"graph": calderun.json_text(graph)})
            return found.fetchone() is not None

    def refused_graphs(self) -> list[dict]:
        """What was refused for figures that pass now, or by a pool that asks for less now, the highest
        ratio first.
        """

        def is_refused(figures: str, thresholds: dict) -> bool:
            return bool(broken_gates(SimpleNamespace(**json.loads(figures)), thresholds))

        def asked_by_pool(thresholds: dict | None) -> float:
            return (thresholds or {}).get("is_pnl_mi_threshold", -math.inf)

        lowest = {"sharpe_min": self._thresholds.get("sharpe_min", -math.inf)}
        with self._tracker.transaction("BEGIN") as connection:
            rows = connection.execute(_REFUSED, self._market | lowest).fetchall()
        return [
            json.loads(graph)
            for graph, passed, figures, gate, _ in rows
            if not passed
            and not is_refused(figures, self._thresholds)
            and (
                is_refused(figures, former := json.loads(gate)["threshold_set"])
                or asked_by_pool(former) > asked_by_pool(self._thresholds)
            )
        ]

    def _evaluate_for_template(self, graph: dict) -> dict:
        if not self._evidence:  # the worker's first graph
            gc.freeze()  # or each collection would go through all that it shares with the search
        gc.collect()  # or its memory would fill with what earlier graphs have left in cycles
        self._last_evaluation_record = None
        self._evidence = {"backtest_started": False, "backtest_completed": False}
        self._mark(graph, "evaluate_expression")
        self._mark(graph, "run_backtest")  # here a worker waits until its attempt is on record
        self._evidence["backtest_started"] = True
        start = time.monotonic()
        try:
            stats = self._backtester.run_backtest(graph)
            elapsed = time.monotonic() - start
            if not isinstance(stats, Stats):
                raise TypeError(f"run_backtest returns Stats, not {type(stats).__name__}")
            failures = broken_gates(stats, self.thresholds)
        except Exception as error:
            raise RuntimeError(in_one_line(error)) from error  # only its text is recorded
        self._evidence["backtest_completed"] = True
        backtest_timing.record_backtest_timing(
            graph=graph,
            frequency=self.era_config.frequency,
            row_count=stats.row_count,
            elapsed_seconds=elapsed,
            max_row_elapsed_seconds=backtest_timing.extract_max_row_elapsed_seconds(stats),
        )
        tracking = _failure_evidence(failures[0]) if failures else {}
        self._safe_record(
            graph,
            not failures,
            rejection_reason=tracking.get("failure_reason"),
            stats=stats,
            per_column_stats=stats.columns,
            expression_elapsed_seconds=elapsed,
            tracking_metric_kwargs={"stats_verdict": gate_verdict(True)} | tracking,
        )
        return {
            "record": self._last_evaluation_record,
            "submission_payloads": [],
            "attempt_evidence": self._evidence,
        }

    def _mark(self, graph: dict, phase: str) -> None:
        # Through the module: a worker replaces the function there.
        _engine._write_evaluation_attempt_marker(
            self._tracker, graph, self._named_universe, self._metaparameters, phase
        )

    def _current_attempt_evidence(self) -> dict:
        return self._evidence

    def _activate_existing_attempt(self, attempt_id: str, evidence: dict) -> None:
        """The next record belongs to this attempt, and ends it."""
        self._activated_attempt = attempt_id, evidence

    def _safe_record(
        self,
        graph: dict,
        passed: bool,
        *,
        rejection_reason: str | None = None,
        stats: Stats | None = None,
        per_column_stats: dict | None = None,
        expression_elapsed_seconds: float | None = None,
        backtest_timing: dict | None = None,
        tracking_metric_kwargs: dict | None = None,
    ) -> str:
        attempt_id, evidence = self._activated_attempt or (None, None)
        self._activated_attempt = None
        tracking = tracking_metric_kwargs or {}
        eval_id = uuid4().hex
        with self._tracker.transaction():
            if attempt_id is not None:
                end = self._end_of_attempt(
                    rejection_reason, stats, per_column_stats, evidence, tracking
                )
                self._tracker.finalize_simulation_attempt(attempt_id, **end)
            self._insert(
                "evaluations",
                eval_id=eval_id,
                attempt_id=attempt_id,
                named_universe=self._named_universe,
                graph_json=calderun.json_text(graph),
                passed=passed,
                rejection_reason=rejection_reason,
                sharpe=getattr(stats, "sharpe", None),
                unseen_sharpe=getattr(stats, "unseen_sharpe", None),
                elapsed_seconds=expression_elapsed_seconds,
                minutes=self._market["minutes"],
            )
        self._last_evaluation_record = {
            "graph": graph,
            "passed": passed,
            "rejection_reason": rejection_reason,
            "stats": stats,
            "per_column_stats": per_column_stats,
            "tracking_metric_kwargs": tracking,
            "recording_succeeded": True,
        }
        error = None
        if stats is None:
            raised = rejection_reason == "evaluate_exception"
            error = tracking["failure_detail"] if raised else rejection_reason
        self._on_record(passed, stats, error)
        return eval_id

    def _enqueue_deferred_submission_payload(self, payload: dict) -> None:
        with suppress(sqlite3.IntegrityError):  # it is in the queue
            self._insert(
                "submission_queue",
                eval_id=payload["eval_id"],
                payload_json=calderun.json_text(payload),
            )

    def record_search_run_metrics(self, **metrics) -> None:
        if self._seed is not None:
            for seeds in (metrics, metrics.get("determinism_metadata", {})):
                seeds["seed"] = self._seed
        self._insert("run_metrics", metrics_json=calderun.json_text(metrics))

    def _end_of_attempt(
        self,
        rejection_reason: str | None,
        stats: Stats | None,
        per_column_stats: dict | None,
        evidence: dict,
        tracking: dict,
    ) -> dict:
        """What an attempt has to carry that ended with these results."""
        reason, detail = tracking.get("failure_reason"), tracking.get("failure_detail")
        gate = {
            "threshold_set": self._thresholds,
            **{name: tracking.get(name) or not_evaluated_verdict() for name in _VERDICTS},
        }
        end = {
            "backtest_completed": evidence["backtest_completed"],
            "expected_columns": COLUMNS,
            "per_column_inventory": calderun.build_column_inventory(
                COLUMNS, per_column_stats or {}
            ),
            "failure_reason": reason,
            "failure_detail": detail,
        }
        if "terminal_disposition_override" in evidence:  # its worker failed
            return end | {
                "generated_stats": evidence["generated_stats"],
                "candidate_stats": evidence["candidate_stats"],
                "stats_construction_blocker": evidence["stats_construction_blocker"],
                "per_column_inventory": evidence["per_column_inventory"],
                "terminal_disposition": evidence["terminal_disposition_override"],
                "threshold_gate": gate | {"verdict": evidence["threshold_verdict_override"]},
                "failure_category": evidence["failure_category_override"],
                "classification_source": evidence["classification_source_override"],
            }
        if stats is None:  # its evaluation raised
            return end | {
                "generated_stats": None,
                "candidate_stats": None,
                "stats_construction_blocker": {"type": "evaluation_failed", "reason": reason},
                "terminal_disposition": "backtest_failed",
                "threshold_gate": gate | {"verdict": "blocked"},
                "failure_category": "execution",
                "classification_source": "evaluation",
            }
        generated = {name: getattr(stats, name) for name in calderun._CORE_BACKTEST_STATS_FIELDS}
        generated |= _engine._stats_gate_metrics(stats)  # by which later gates judge it
        end |= {
            "generated_stats": generated,
            "candidate_stats": generated | {"lunestrom": {}, "custom_stats": {}},
            "stats_construction_blocker": None,
            "classification_source": "threshold_gate",
        }
        if rejection_reason is None:
            return end | {
                "terminal_disposition": "accepted",
                "threshold_gate": gate | {"verdict": "pass"},
                "failure_category": None,
            }
        return end | {
            "terminal_disposition": "threshold_rejected",
            "threshold_gate": gate | {"verdict": "reject", "reason": rejection_reason},
            "failure_category": "expected_rejection",
        }

    def _insert(self, table: str, **values) -> None:
        values["product_run_id"] = self._product_run_id
        names = ", ".join(values)
        places = ", ".join(f":{name}" for name in values)
        with self._tracker.transaction() as connection:
            connection.execute(f"INSERT INTO {table} ({names}) VALUES ({places})", values)


def machine_memory() -> int:
    return os.sysconf("SC_PHYS_PAGES") * os.sysconf("SC_PAGE_SIZE")


def _failure_evidence(failure) -> dict:
    """Why a signal failed, as it is tracked."""
    reason = _engine.threshold_gate_failure_reason(failure)
    detail = _engine._recorded_failure_detail(
        reason,
        _engine.threshold_gate_failure_metric(failure),
        failure.actual,
        failure.threshold,
        gate=failure.gate,
        operator=failure.operator,
        category=failure.category,
    )
    return {
        "failure_reason": reason,
        "failure_detail": detail,
        "stats_verdict": gate_verdict(False, reason, detail=detail),
    }
