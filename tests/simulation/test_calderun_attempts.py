"""Attempts from their creation to their reading back, through the tracker and its SQLite file."""

import json
import sqlite3
from collections import UserDict

import numpy as np
import pytest
from attempts import COLUMNS, CORRELATION, GRAPH, PASSED, SOUND, STATS, TURNOVER, create

from quillmere.search_tracking import SearchTracker
from quillmere.simulation import calderun


def changed(evidence, path, value):
    """A copy with another value at a path like "threshold_gate/value"."""
    key, _, rest = path.partition("/")
    return evidence | {key: changed(evidence[key], rest, value) if rest else value}


def stored_rows(folder, row_factory=None):
    with sqlite3.connect(folder / "search_tracking.sqlite3") as connection:
        connection.row_factory = row_factory
        columns = ", ".join(calderun.ATTEMPT_READ_COLUMNS)
        rows = connection.execute(f"SELECT {columns} FROM simulation_attempts ORDER BY ordinal")
        return rows.fetchall()


def test_finalized_attempts_are_read_back_as_they_were_given(tmp_path):
    tracker = SearchTracker(tmp_path)
    ids = [create(tracker) for _ in SOUND]
    for attempt_id, evidence in zip(ids, SOUND.values(), strict=True):
        tracker.finalize_simulation_attempt(attempt_id, **evidence)
    with sqlite3.connect(tmp_path / "search_tracking.sqlite3") as connection:
        connection.executemany(
            "INSERT INTO simulation_attempt_transmissions VALUES (?, ?, 'POST', '/s', NULL, 'now')",
            [(ids[1], 2), (ids[1], 1)],
        )

    attempts = tracker.simulation_attempts(100)[::-1]
    assert [attempt["attempt_id"] for attempt in attempts] == ids
    for attempt, evidence in zip(attempts, SOUND.values(), strict=True):
        assert {key: attempt[key] for key in evidence} == calderun.json_ready(evidence)
        assert attempt["graph"] == {"type": "feature", "node": "close", "children": [0.5]}
        assert attempt["expression_identity"] == calderun.graph_identity(GRAPH)
        assert attempt["lifecycle_state"] == "finalized"
    assert [sent["ordinal"] for sent in attempts[1].pop("transmissions")] == [1, 2]
    attempts[1]["transmissions"] = []

    named = [calderun.public_attempt_row(row) for row in stored_rows(tmp_path, sqlite3.Row)]
    plain = [calderun.public_attempt_row(row) for row in stored_rows(tmp_path)]
    assert named == plain == attempts
    assert list(plain[0])[-11:] == [
        *(name[:-5] for name in calderun.ATTEMPT_READ_COLUMNS if name.endswith("_json")),
        "transmissions",
    ]


def test_a_transaction_that_fails_leaves_nothing(tmp_path):
    tracker = SearchTracker(tmp_path)
    # In some locales, `sqlite3` knows a plain INSERT no better than this one.
    insert = "WITH run AS (SELECT 'run', 1) INSERT INTO search_runs SELECT * FROM run"
    with pytest.raises(OSError), tracker.transaction() as connection:
        connection.execute(insert)
        raise OSError
    with tracker.transaction() as connection:
        assert connection.execute("SELECT * FROM search_runs").fetchall() == []


@pytest.fixture(scope="module")
def open_attempt(tmp_path_factory):
    folder = tmp_path_factory.mktemp("tracker")
    tracker = SearchTracker(folder)
    return folder, tracker, create(tracker)


def refusal(open_attempt, evidence):
    """The message, once it is clear that the stored attempt is as it was."""
    folder, tracker, attempt_id = open_attempt
    before = stored_rows(folder)
    with pytest.raises(calderun.AttemptContractError) as error:
        tracker.finalize_simulation_attempt(attempt_id, **evidence)
    assert stored_rows(folder) == before
    return str(error.value)


GATE, INVENTORY = "threshold_gate/", "per_column_inventory/"
NET = INVENTORY + "columns/pnl.net/"
CONTRADICTED = "exact threshold gate contradicts persisted failure evidence"
INCOHERENT = "expected threshold rejection lacks coherent canonical evidence"
NOT_CANONICAL = "generated_stats is incomplete; missing canonical fields: sharpe, turnover"


@pytest.mark.parametrize(
    ("sound", "path", "value", "message"),
    [
        # disposition, backtest and stats
        ("accepted", "terminal_disposition", ["accepted"], "unsupported terminal disposition: ['accepted']"),
        ("accepted", "backtest_completed", 1, "backtest_completed must be bool"),
        ("accepted", "backtest_completed", False, "accepted requires a completed backtest"),
        ("accepted", "generated_stats", {}, "generated_stats must be a non-empty mapping"),
        ("accepted", "generated_stats", {k: v for k, v in STATS.items() if k not in ("turnover", "sharpe")}, NOT_CANONICAL),
        ("accepted", "generated_stats", {"backtest_stats": STATS}, "generated_stats wrapper requires backtest_stats and per_column_stats mappings"),
        ("accepted", "candidate_stats", STATS, "candidate_stats is incomplete; missing canonical fields: custom_stats, lunestrom"),
        ("accepted", "candidate_stats", {"custom_stats": []}, "candidate_stats.custom_stats must be a mapping"),
        ("accepted", "candidate_stats", None, "completed backtest requires complete stats or a typed construction blocker"),
        ("accepted", "stats_construction_blocker", {"type": "x"}, "stats construction blocker cannot coexist with constructed stats"),
        ("failed", "stats_construction_blocker", None, "pre-backtest failure requires a typed construction blocker"),
        ("failed", "stats_construction_blocker", {"type": ""}, "stats construction blocker requires non-empty type"),
        # inventory
        ("accepted", "expected_columns", COLUMNS[::-1], "per-column inventory expected_columns mismatch"),
        ("accepted", INVENTORY + "version", None, "per-column inventory version is missing or unsupported"),
        ("accepted", INVENTORY + "construction_blocker", {}, "per-column inventory construction_blocker requires a non-empty type"),
        ("accepted", INVENTORY + "construction_blocker", {"type": "x"}, "accepted requires fully measured per-column inventory"),
        ("exact gate", INVENTORY + "columns", {"pnl.net": {}}, "per-column inventory must cover every expected column"),
        ("accepted", NET + "finite_count", 4, "inventory counts for pnl.net do not equal row_count"),
        ("accepted", NET + "stale_count", 2.0, "inventory stale_count for pnl.net is invalid"),
        ("accepted", NET + "null_count", None, "unknown null_count for pnl.net requires a typed blocker"),
        ("accepted", NET[:-1], {"row_count": 1}, "inventory record for pnl.net requires finite_count"),
        ("accepted", NET[:-1], None, "inventory record for pnl.net must be a mapping"),
        # threshold gate
        ("accepted", GATE + "verdict", {}, "threshold gate verdict must be pass/reject/skipped/blocked"),
        ("accepted", GATE + "gate", "", "exact threshold gate requires non-empty gate"),
        ("accepted", GATE + "operator", None, "exact threshold gate requires non-empty operator"),
        ("accepted", GATE + "operator", "==", "exact threshold gate comparator is unsupported"),
        ("accepted", GATE + "value", "2", "exact threshold gate requires finite measured value and threshold"),
        ("accepted", "threshold_gate", {"verdict": "pass", "gate": "x"}, "pass/reject threshold verdict requires exact gate evidence"),
        ("accepted", GATE + "gates", {"stats": PASSED, "correlation": PASSED}, "threshold gate pnl_mi evidence must be non-empty"),
        ("accepted", GATE + "gates", dict.fromkeys(("stats", "correlation", "pnl_mi"), CORRELATION), "pass threshold verdict contradicts component evidence"),
        ("exact gate", GATE + "gates", dict.fromkeys(("stats", "correlation", "pnl_mi"), PASSED), "reject threshold verdict requires a failed component"),
        ("exact gate", GATE + "metric", " ", CONTRADICTED),
        ("exact gate", GATE + "metric", "", "exact threshold gate requires non-empty metric"),
        ("exact gate", GATE + "comparator", "<", "exact threshold gate requires coherent comparator/operator"),
        ("exact gate", GATE + "reason", "", "reject threshold verdict requires reason"),
        ("component", GATE + "metric", "turnover", "exact threshold gate evidence is incomplete"),
        ("component", GATE + "threshold_set", {}, "component threshold evidence requires a non-empty threshold_set"),
        ("component", GATE + "stats_verdict", {"passed": True}, "threshold gate stats_verdict evidence requires passed and reason"),
        ("component", GATE + "stats_verdict/passed", np.False_, "threshold gate stats_verdict.passed is invalid"),
        ("component", GATE + "mi_verdict/reason", "", "threshold gate mi_verdict non-pass evidence requires reason"),
        # failure fields
        ("accepted", "classification_source", None, "attempt requires classification_source"),
        ("cancelled", "failure_category", None, "non-green attempt requires failure_category"),
        ("cancelled", "failure_reason", "", "non-green attempt requires failure_reason"),
        ("accepted", GATE + "verdict", "skipped", "accepted attempt requires threshold gate pass"),
        ("accepted", "failure_detail", {}, "accepted attempt cannot carry failure evidence"),
        # expected rejections
        ("exact gate", "classification_source", "tarnwick", "expected threshold rejection must remain a threshold_gate reject"),
        ("exact gate", "failure_reason", "turnover", "expected threshold rejection requires a coherent reason pair"),
        ("exact gate", "failure_detail", "[1]", "expected threshold rejection evidence must be structured JSON"),
        ("exact gate", "failure_detail/value", 0.25, CONTRADICTED),
        ("exact gate", "failure_detail/threshold", 0.25, CONTRADICTED),
        ("exact gate", "failure_detail", TURNOVER | {"comparator": "<=", "operator": "<="}, CONTRADICTED),
        ("exact gate", "failure_detail/note", "tampered", INCOHERENT),
        ("component", "failure_detail", '{"note": "tampered"}', INCOHERENT),
        ("component", GATE + "correlation_verdict/reason", "correlation_exceeded", INCOHERENT),
        ("component", GATE + "correlation_verdict/value", 0.25, INCOHERENT),
        ("component", GATE + "correlation_verdict/comparator", "<=", INCOHERENT),
    ],
)  # fmt: skip
def test_an_incoherent_attempt_is_refused(open_attempt, sound, path, value, message):
    assert refusal(open_attempt, changed(SOUND[sound], path, value)) == message


def test_an_attempt_is_finalized_once_also_after_a_refusal(open_attempt):
    assert refusal(open_attempt, SOUND["accepted"] | {"classification_source": ""})
    _, tracker, attempt_id = open_attempt
    tracker.finalize_simulation_attempt(attempt_id, **SOUND["accepted"])
    with pytest.raises(RuntimeError, match="finalized"):
        tracker.finalize_simulation_attempt(attempt_id, **SOUND["exact gate"])


def test_other_sound_evidence():
    passing = {"comparator": "<=", "operator": "<="}  # the gate's own comparison, which failed
    gate = SOUND["exact gate"]["threshold_gate"] | passing
    reason = {"reason": "pnl_mi_below_threshold"}
    mi = (
        CORRELATION | reason | {"metric": "pnl_mi", "gate": "pnl_mi", "comparator": "<", "value": 0}
    )
    verdicts = {"correlation_verdict": PASSED, "mi_verdict": mi}
    malformed = calderun.build_matrix_column_inventory([(0.5, 1.0), (2.0,)], COLUMNS)
    mi_gate = SOUND["component"]["threshold_gate"] | reason | verdicts
    for sound, changes in (
        ("accepted", {"per_column_inventory": malformed}),
        ("exact gate", {"failure_detail": None}),
        ("exact gate", {"failure_detail": json.dumps(TURNOVER).encode()}),
        ("exact gate", {"threshold_gate": gate, "failure_detail": TURNOVER | passing}),
        ("component", {"threshold_gate": mi_gate, "failure_reason": "pnl_mi"}),
        ("failed", {"terminal_disposition": "pending", "failure_reason": None}),
    ):
        calderun.validate_finalization(**SOUND[sound] | changes)


class BrokenMapping(UserDict):
    def __len__(self):
        raise OSError


def test_an_error_of_the_callers_evidence_is_no_sound_evidence():
    with pytest.raises(OSError):
        calderun.validate_stats_evidence(BrokenMapping(STATS), None)


def test_a_read_limit_is_refused_or_kept():
    for given, limit in (("42", 42), ("0" * 5000 + "7", 7), (1, 1), (100, 100)):
        assert calderun.parse_attempt_read_limit(given) == limit
    for refused in (
        "",
        "0",
        "101",
        "9" * 5000,
        "+5",
        "5 ",
        "5.0",
        "1_0",
        "\u0665",
        True,
        5.0,
        None,
        10**30,
    ):
        with pytest.raises(ValueError) as error:
            calderun.parse_attempt_read_limit(refused)
        assert str(error.value) == "limit must be an integer from 1 through 100"
    with pytest.raises(ValueError):
        calderun.validate_attempt_read_limit("5")


def test_public_rows():
    row = {"backtest_completed": 0, "extra_json": "[1]", "a": 1}
    assert list(calderun.public_attempt_row(row).items()) == [
        ("backtest_completed", False),
        ("a", 1),
        ("extra", [1]),
        ("transmissions", []),
    ]
    assert calderun.public_attempt_row(row, json_values_decoded=True)["extra"] == "[1]"
    with pytest.raises(TypeError, match="^json_values_decoded must be bool$"):
        calderun.public_attempt_row(None, json_values_decoded=1)
    with pytest.raises(KeyError):
        calderun.public_attempt_row(["id"])
