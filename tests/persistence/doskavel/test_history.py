"""From retained rows to the keywords of the capture sources, and to records."""

import json
from types import SimpleNamespace

import pytest
from contributor_store import capture, rows
from retained_history import add, add_owner, evaluation, simulation

from quillmere.persistence import contributor_capture_sources, doskavel

CONTEXT = contributor_capture_sources.ContributorSourceContext("0x" + "ab" * 20, "one", "7")


@pytest.fixture
def captured(monkeypatch):
    """The keywords of each call of the capture sources."""
    calls = []

    def watch(name):
        prepare = getattr(contributor_capture_sources, name)

        def watched(**keywords):
            calls.append(keywords)
            return prepare(**keywords)

        monkeypatch.setattr(contributor_capture_sources, name, watched)

    for name in ("simulation_lifecycle", "simulation_terminal", "evaluation_bundle"):
        watch(f"prepare_{name}")
    return calls


@pytest.fixture
def filled(store):
    add_owner(store)
    return store


@pytest.mark.parametrize(
    ("status", "completed_at", "outcome"),
    [
        ("created", None, {"lifecycle_state": "created"}),
        ("running", 250.0, {"lifecycle_state": "running"}),
        ("pending", None, {"lifecycle_state": "queued"}),
        (None, None, {"lifecycle_state": "queued"}),
        ("complete", 250.0, {"terminal_status": "completed", "elapsed_seconds": 150.0}),
        ("completed", 50.0, {"terminal_status": "completed", "elapsed_seconds": 0.0}),
        ("error", None, {"terminal_status": "failed", "elapsed_seconds": 0.0}),
        ("failed", 250.0, {"terminal_status": "failed", "elapsed_seconds": 150.0}),
        ("cancelled", 250.0, {"terminal_status": "cancelled", "elapsed_seconds": 150.0}),
    ],
)
def test_a_simulation_becomes_one_event(filled, captured, status, completed_at, outcome):
    times = {"created_at": 100.0, "completed_at": completed_at}
    columns = {"graph_json": '{"node": "x"}', "market_id": "m", "eval_id": 5, "frequency": "1d"}
    stats = {"stats_json": '{"sharpe": 1.5, "label": "x", "returns": NaN}'}
    add(filled, "sims", simulation("s", status=status, **times, **columns, **stats))
    (record,) = doskavel._simulation_loader(filled)(None, 10)

    expected = {
        "context": CONTEXT,
        "simulation_id": "s",
        "graph": {"node": "x"},
        "resolved_config": {},
        "era_number": 1,
        "market_id": "m",
        "evaluation_id": 5,
        "failure_classification": None,
    }
    ended = "terminal_status" in outcome
    occurred = contributor_capture_sources.utc_from_epoch((ended and completed_at) or 100.0)
    if ended:
        expected["completed_at_utc"] = occurred
        expected["summary_statistics"] = {"sharpe": 1.5, "returns": None}
        if outcome["terminal_status"] != "completed":
            expected["failure_classification"] = "unknown"
    else:
        expected["changed_at_utc"] = occurred
        expected |= {"pool_name": None, "named_universe": None, "frequency": "1d"}
    assert captured == [expected | outcome]
    assert (record.source_sort_key, record.source_record_id) == ("s", "s")
    assert record.occurred_at_utc == occurred
    assert record.source_mutation(None) is None


SHARED_COLUMNS = {
    "timestamp": 100.0,
    "source": None,
    "signal_pool_name": "signals",
    "rotation_families_json": "[]",
    "sharpe": 1.5,
    "lunestrom_json": '{"value": NaN}',
    "agent_is_correlation": 0.5,
    "is_pnl_mi": 0.25,
    "stats_verdict_json": '{"passed": true}',
    "passed_thresholds": 1,
    "expression_elapsed_seconds": 2.0,
    "rejection_reason": "weak",
    "failure_detail": "not JSON",
}


@pytest.mark.parametrize(
    ("product", "columns", "outcome"),
    [
        ("signal", {}, {"pool_name": "signals"}),
        (
            "strategy",
            {"strategy_pool_name": "strategies", "referenced_signal_ids_json": '["x"]'},
            {
                "pool_name": "strategies",
                "signal_pool_name": "signals",
                "referenced_signal_ids": ["x"],
            },
        ),
    ],
)
def test_an_evaluation_becomes_a_bundle(filled, captured, product, columns, outcome):
    add(filled, f"{product}_evaluations", evaluation("e", 3, **SHARED_COLUMNS, **columns))
    for name, family in (("b", "old"), ("a", "x"), ("b", "new")):
        used = {"function_name": name, "function_family": family, "eval_id": 3}
        add(filled, f"{product}_function_usage", used)
    add(filled, f"{product}_feature_usage", {"feature_name": "close", "eval_id": 3})
    (record,) = doskavel._evaluation_loader(filled, product)(None, 10)

    (keywords,) = captured
    stats = keywords.pop("stats")
    assert list(stats) == [
        *("sharpe", "returns", "turnover", "drawdown", "delta_exposure", "max_weight"),
        *("quality_score", "correlation", "lunestrom"),
    ]
    assert (stats["sharpe"], stats["returns"], stats["correlation"]) == (1.5, None, 0.5)
    families = keywords.pop("function_families")
    assert families["a"] == ("x", None)
    assert families["b"][0] in ("old", "new")  # of two rows with one name, the last read
    occurred = contributor_capture_sources.utc_from_epoch(100.0)
    assert (
        keywords
        == {
            "context": CONTEXT,
            "evaluation_source_id": "e",
            "product_type": product,
            "graph": {},
            "metaparameters": {},
            "per_column_statistics": None,
            "source": "None",
            "tree_depth": 1,
            "rotation_families": [],
            "is_correlation": None,
            "is_pnl_mi": 0.25,
            "agent_is_pnl_mi": None,
            "era_number": 1,
            "named_universe": "None",
            "passed": True,
            "submitted": False,
            "elapsed_seconds": 2.0,
            "rejection_code": "weak",
            "failure_reason": None,
            "referenced_signal_ids": None,
            "signal_pool_name": None,
            "functions": ["a", "b", "b"],
            "features": ["close"],
            "feature_families": {"close": (None, None)},
            "detailed_verdicts": {
                "stats": {"passed": True},
                "correlation": None,
                "marginal_improvement": None,
                "failure_detail": "not JSON",
            },
            "occurred_at_utc": occurred,
        }
        | outcome
    )
    assert (record.source_sort_key, record.occurred_at_utc) == ("e", occurred)


def test_an_evaluation_submitted_later_adds_an_event(filled):
    columns = {"failure_detail": json.dumps("x" * 100_000), "lunestrom_json": '{"value": NaN}'}
    add(filled, "signal_evaluations", evaluation("e", 1, **columns))
    load = doskavel._evaluation_loader(filled, "signal")
    capture(filled, *load(None, 1)[0].prepared_events)
    filled._run_contributor_transaction(
        lambda cursor, dialect: cursor.execute("UPDATE signal_evaluations SET submitted = 1")
    )
    assert capture(filled, *load(None, 1)[0].prepared_events).instance_sequences == (1, 2)
    stored = rows(filled, "SELECT event_type FROM contributor_events ORDER BY instance_sequence")
    assert stored == [("evaluation",), ("evaluation_submitted",)]


def test_a_live_event_is_the_one_that_its_row_gives(filled, captured):
    """Columns of real numbers give back neither integers nor a sign of zero."""
    numbers = ["sharpe", "returns", "agent_is_correlation", "is_correlation", "is_pnl_mi"]
    numbers += ["agent_is_pnl_mi", "expression_elapsed_seconds"]
    for number, value in enumerate((-0.0, 0, 1)):
        columns = dict.fromkeys(numbers, value)
        add(filled, "signal_evaluations", evaluation(str(number), number, **columns))
        (record,) = doskavel._evaluation_loader(filled, "signal")(str(number - 1), 1)
        live = captured.pop()
        live["stats"] |= {"sharpe": value, "returns": value, "correlation": value}
        live |= dict.fromkeys(("is_correlation", "is_pnl_mi", "agent_is_pnl_mi"), value)
        live["elapsed_seconds"] = value
        capture(filled, *contributor_capture_sources.prepare_evaluation_bundle(**live))
        capture(filled, *record.prepared_events)


def test_long_statistics_fit_into_an_event(filled):
    statistics = json.dumps({f"statistic {number}": number for number in range(5000)})
    add(filled, "sims", simulation("a", status="complete", stats_json=statistics))
    record = doskavel._simulation_loader(filled)(None, 1)[0]
    assert capture(filled, *record.prepared_events).instance_sequences == (1,)


def test_pages_give_every_row_once_in_order(filled):
    keys = sorted(["9", "10", "a", "B", "b", "é", "z", "A-1"])
    add(filled, "sims", *map(simulation, reversed(keys)))
    for product in ("signal", "strategy"):
        found = [evaluation(key, number) for number, key in enumerate(keys)]
        add(filled, f"{product}_evaluations", *found)
    for load in (
        doskavel._simulation_loader(filled),
        doskavel._evaluation_loader(filled, "signal"),
        doskavel._evaluation_loader(filled, "strategy"),
    ):
        seen = []
        while page := load(seen[-1] if seen else None, 3):
            assert len(page) <= 3
            seen += [record.source_sort_key for record in page]
        assert seen == keys
    with pytest.raises(ValueError, match="product_type must be signal or strategy"):
        doskavel._evaluation_loader(filled, "Signal")


def test_evaluations_come_as_rows_with_names():
    cursor = SimpleNamespace(execute=lambda *_: None, fetchall=lambda: [(7, "e")])
    store = SimpleNamespace(_run_contributor_read=lambda operation: operation(cursor, "sqlite"))
    with pytest.raises(KeyError, match="contributor_source_id"):
        doskavel._evaluation_loader(store, "signal")(None, 1)
