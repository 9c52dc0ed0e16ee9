"""Simulation attempts with sound evidence, as a search records them."""

import numpy as np

from quillmere.simulation import calderun

COLUMNS = ["pnl.gross", "pnl.net"]
MATRIX = np.array([[0.5, -0.0], [np.nan, 2.0], [np.inf, 1e-9]])
GRAPH = {"type": "feature", "node": "close", "children": [np.float64(0.5)]}
STATS = dict.fromkeys(calderun._CORE_BACKTEST_STATS_FIELDS, 0.25)


def attempt(**evidence):
    return {
        "backtest_completed": True,
        "generated_stats": STATS,
        "candidate_stats": STATS | {"lunestrom": {}, "custom_stats": {"x": np.float32(1.5)}},
        "stats_construction_blocker": None,
        "expected_columns": COLUMNS,
        "per_column_inventory": calderun.build_matrix_column_inventory(MATRIX, COLUMNS),
        "failure_category": None,
        "failure_reason": None,
        "failure_detail": None,
    } | evidence


def rejected(reason, gate):
    return attempt(
        terminal_disposition="threshold_rejected",
        threshold_gate=gate | {"verdict": "reject", "reason": reason},
        failure_category="expected_rejection",
        failure_reason=reason,
        classification_source="threshold_gate",
    )


def worker_failure(disposition, reason, verdict, category, source):
    not_evaluated = {"passed": None, "reason": "not_evaluated"}
    return attempt(
        terminal_disposition=disposition,
        backtest_completed=False,
        generated_stats=None,
        candidate_stats=None,
        stats_construction_blocker={"type": f"process_{disposition}", "reason": reason},
        per_column_inventory=calderun.build_column_inventory(COLUMNS, {}),
        threshold_gate={
            "verdict": verdict,
            "reason": reason,
            "detail": None,
            "threshold_set": {"turnover_max": 0.5},
            "stats_verdict": not_evaluated,
            "correlation_verdict": not_evaluated,
            "mi_verdict": not_evaluated,
        },
        failure_category=category,
        failure_reason=reason,
        failure_detail="worker said: tampered \u00e9",
        classification_source=source,
    )


PASSED = {"passed": True, "reason": None}
TURNOVER = {
    "reason": "turnover_exceeded",
    "metric": "turnover",
    "gate": "turnover_max",
    "comparator": ">",
    "operator": ">",
    "value": 0.75,
    "threshold": 0.5,
}
CORRELATION = {
    "passed": False,
    "reason": "correlation",
    "metric": "is_correlation",
    "gate": "correlation",
    "comparator": ">",
    "value": 0.9,
    "threshold": 0.5,
}
PASS_GATE = {"verdict": "pass", "gate": "sharpe_min", "operator": ">=", "value": 2, "threshold": 1}
SOUND = {
    "accepted": attempt(
        terminal_disposition="accepted",
        threshold_gate=PASS_GATE,
        classification_source="threshold_gate",
    ),
    "exact gate": rejected("turnover_exceeded", TURNOVER) | {"failure_detail": TURNOVER},
    "component": rejected(
        "correlation",
        {
            "threshold_set": {"correlation": 0.5},
            "stats_verdict": PASSED,
            "correlation_verdict": CORRELATION,
            "mi_verdict": {"passed": None, "reason": "skipped"},
        },
    ),
    "cancelled": worker_failure(
        "cancelled", "search_stopped", "blocked", "operator", "client_lifecycle"
    ),
    "failed": worker_failure(
        "backtest_failed", "worker_failed", "blocked", "execution", "tarnwick"
    ),
    "blocked": worker_failure(
        "resource_blocked", "memory_budget", "skipped", "resource", "tarnwick"
    ),
}


def create(tracker):
    attempt_id = tracker.create_simulation_attempt(
        product_run_id="run",
        source_path="search_signal",
        graph=GRAPH,
        algorithm="genetic",
        rotation_identifier="candidate-0",
        era_number=7,
        market_id="market",
        data_shape={"columns": 2},
        expected_columns=COLUMNS,
        eval_type="signal",
    )
    tracker.mark_simulation_attempt_dispatched(attempt_id)
    tracker.mark_simulation_attempt_backtest_started(attempt_id)
    return attempt_id
