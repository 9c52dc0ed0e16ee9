"""Batches: what is captured, what is passed over, and where the next one goes on."""

import re
from dataclasses import replace
from types import SimpleNamespace
from unittest.mock import Mock

import pytest
from contributor_store import event, rows, write
from retained_history import add, add_owner, evaluation, new_gate, simulation
from stand_ins import stand_in

from quillmere.persistence import doskavel
from quillmere.persistence.postgres_schema import POSTGRES_DDLS
from quillmere.persistence.search_tracking_schema import CONTRIBUTOR_STATS_SQLITE_DDLS

Result = doskavel.ContributorBackfillBatchResult


def new_record(key):
    made = event(key)
    time = "2026-01-01T00:00:00.000000Z"
    return doskavel.ContributorBackfillRecord(key, str(key), time, lambda cursor: None, (made,))


def new_runner(store, gate=None, **options):
    options = {"source_family": "f", "load_records": lambda after, limit: []} | options
    return doskavel.ContributorEventBackfillRunner(
        repository=store, consent_gate=gate or new_gate(), **options
    )


def checkpoints(store):
    return rows(
        store,
        "SELECT source_family, last_source_sort_key, completed"
        " FROM contributor_backfill_checkpoints ORDER BY source_family",
    )


def test_all_families_are_replayed(store):
    add_owner(store)
    add(store, "sims", simulation("a"), simulation("b", created_at=1.0), simulation("c"))
    add(store, "signal_evaluations", evaluation("a", 1), evaluation("b", 2, submitted=1))
    gate = new_gate(uploads=False)
    runners = doskavel.build_default_contributor_backfill_runners(
        repository=store, consent_gate=gate, batch_size=2
    )
    assert runners[0].run_batch() == Result(0, 0, False, None)
    assert checkpoints(store) == []
    gate.uploads = True
    results = [[runner.run_batch() for _ in range(3)] for runner in runners]
    assert results == [
        [Result(1, 1, False, "b"), Result(1, 0, True, "c"), Result(0, 0, True, "c")],
        [Result(2, 0, False, "b"), Result(0, 0, True, "b"), Result(0, 0, True, "b")],
        [Result(0, 0, True, None)] * 3,
    ]
    assert checkpoints(store) == [
        ("signal_evaluations", "b", 1),
        ("simulations", "c", 1),
        ("strategy_evaluations", None, 1),
    ]
    skips = "SELECT source_family, source_record_id, reason_code FROM contributor_backfill_skips"
    assert rows(store, skips) == [("simulations", "b", "before_consent")]
    assert rows(store, "SELECT COUNT(*) FROM contributor_events") == [(5,)]


def test_a_failed_record_is_where_the_next_batch_goes_on(store):
    failure = RuntimeError("not now")

    def load(after, limit):
        return [new_record(key) for key in "abc" if after is None or key > after]

    class Failing(doskavel.ContributorEventBackfillRunner):
        def _upsert_checkpoint(self, cursor, *, dialect, last_key, completed):
            super()._upsert_checkpoint(
                cursor, dialect=dialect, last_key=last_key, completed=completed
            )
            if last_key == "b":
                raise failure

    options = {"source_family": "f", "consent_gate": new_gate(), "load_records": load}
    with pytest.raises(RuntimeError) as caught:
        Failing(repository=store, **options).run_batch()
    assert caught.value is failure
    assert checkpoints(store) == [("f", "a", 0)]
    assert rows(store, "SELECT source_record_id FROM contributor_events") == [("a",)]
    assert new_runner(store, load_records=load).run_batch() == Result(2, 0, True, "c")


def load_numbers(after, limit):
    """In the order of a numeric column, which is not that of texts."""
    numbers = range(int(after or 7) + 1, 13)
    return [new_record(str(number)) for number in numbers[:limit]]


def test_simulations_may_have_numbers(store):
    statements = {"sqlite": CONTRIBUTOR_STATS_SQLITE_DDLS, "postgres": POSTGRES_DDLS}
    (table,) = (text for text in statements[store.dialect] if "TABLE IF NOT EXISTS sims" in text)
    write(store, "DROP TABLE sims")
    write(store, re.sub(r"\bid TEXT.* PRIMARY KEY", "id INTEGER PRIMARY KEY", table))
    add_owner(store)
    add(store, "sims", *map(simulation, range(8, 13)))
    runner, *_ = doskavel.build_default_contributor_backfill_runners(
        repository=store, consent_gate=new_gate(), batch_size=3
    )
    results = [runner.run_batch() for _ in range(2)]
    assert results == [Result(3, 0, False, "10"), Result(2, 0, True, "12")]
    assert rows(store, "SELECT COUNT(*) FROM contributor_events") == [(5,)]


@pytest.mark.parametrize("step", ["capture", "skip", "completion"])
def test_what_another_process_replays_meanwhile_is_left_out(store, step):
    """Its events may be delivered and forgotten by then."""
    other = new_runner(store, load_records=load_numbers, batch_size=2)

    def load_slowly(after, limit):
        if after is not None:
            return load_numbers(after, limit)
        page = load_numbers(after, limit)
        assert [other.run_batch().last_source_sort_key for _ in range(2)] == ["9", "11"]
        for table in ("contributor_event_outbox", "contributor_events"):
            write(store, f"DELETE FROM {table}")
        return [] if step == "completion" else page

    gate = new_gate()
    if step == "skip":
        gate.backfill_eligibility = lambda occurred_at_utc: "refused"
    runner = new_runner(store, gate, load_records=load_slowly, batch_size=2)
    assert runner.run_batch() == Result(0, 0, False, None)
    assert checkpoints(store) == [("f", "11", 0)]
    for table in ("contributor_events", "contributor_backfill_skips"):
        assert rows(store, f"SELECT * FROM {table}") == []
    assert runner.run_batch().last_source_sort_key == "12"
    assert checkpoints(store) == [("f", "12", 1)]


def test_a_write_that_outlasts_its_batch_moves_no_checkpoint_back(store):
    waiting = []

    def interrupt(**capture):
        waiting.append(capture)
        raise KeyboardInterrupt

    interrupted = new_runner(store, load_records=load_numbers, batch_size=2)
    with pytest.MonkeyPatch.context() as patch, pytest.raises(KeyboardInterrupt):
        patch.setattr(store, "capture_contributor_events", interrupt)
        interrupted.run_batch()
    new_runner(store, load_records=load_numbers, batch_size=2).run_batch()
    with pytest.raises(doskavel._Overtaken):
        store.capture_contributor_events(**waiting[0])
    assert checkpoints(store) == [("f", "9", 0)]


@pytest.mark.parametrize("consent", [("2",), ("1", "2026-01-02T00:00:00Z")])
def test_a_changed_consent_blocks_its_family(store, consent):
    assert new_runner(store).run_batch().completed
    changed = new_runner(store, new_gate(*consent))
    with pytest.raises(ValueError, match="belongs to a different consent boundary"):
        changed.run_batch()
    other = new_runner(store, new_gate(*consent), source_family="g")
    assert other.run_batch().completed


@pytest.mark.parametrize(
    ("loaded", "error", "message"),
    [
        (["a"], TypeError, "must return ContributorBackfillRecord values"),
        ([new_record("a"), new_record("a")], ValueError, "strictly sorted and unique"),
        ([new_record("b"), new_record("a")], ValueError, "strictly sorted and unique"),
        ([new_record("a"), new_record(1)], TypeError, "not supported between"),
    ],
)
def test_a_refused_batch_writes_nothing(store, loaded, error, message):
    with pytest.raises(error, match=message):
        new_runner(store, load_records=lambda after, limit: loaded).run_batch()
    assert checkpoints(store) == []


def test_the_consent_is_renewed_during_a_replay(store):
    gate, renewed = new_gate(), new_gate("2")

    def renew(occurred_at_utc):
        gate.consent = renewed.consent

    gate.backfill_eligibility = renew
    runner = new_runner(store, gate, load_records=load_numbers, batch_size=2)
    assert [runner.run_batch().last_source_sort_key for _ in range(3)] == ["9", "11", "12"]
    versions = "SELECT consent_version, completed FROM contributor_backfill_checkpoints"
    assert rows(store, versions) == [("2", 1)]


@pytest.mark.parametrize("cursor", [SimpleNamespace(), Mock()])
def test_a_store_that_only_takes_notes_is_told_of_each_record(monkeypatch, cursor):
    stand_in(monkeypatch, doskavel, _utc_now="now")
    notes = []
    cursor.execute = lambda statement, values: notes.append(values)
    consent = ("1", "2026-01-01T00:00:00Z")
    fixed = SimpleNamespace(execute=print, fetchone=lambda: ("k", *consent, 0))
    store = SimpleNamespace(
        dialect="sqlite",
        _run_contributor_read=lambda operation: operation(fixed, "sqlite"),
        _run_contributor_transaction=lambda operation: operation(cursor, "sqlite"),
        capture_contributor_events=lambda source_mutation, **events: source_mutation(cursor),
    )
    records = [
        replace(new_record(key), source_mutation=lambda cursor: cursor.execute("", "own"))
        for key in "lm"
    ]
    runner = new_runner(store, load_records=lambda after, limit: records)
    assert runner.run_batch() == Result(2, 0, True, "m")
    upserts = [("f", key, *consent, done, "now") for key, done in (("l", 0), ("m", 0), ("m", 1))]
    assert notes == ["own", upserts[0], "own", *upserts[1:]]


@pytest.mark.parametrize(
    "capture",
    [
        lambda **bundle: None,
        lambda source_mutation, **events: source_mutation(SimpleNamespace(execute=print)),
    ],
)
def test_a_capture_that_writes_nothing_ends_no_batch(store, monkeypatch, capture):
    monkeypatch.setattr(store, "capture_contributor_events", capture)
    gate, reasons = new_gate(), iter(["too early", None])
    gate.backfill_eligibility = lambda **_: next(reasons)
    runner = new_runner(store, gate, load_records=lambda after, limit: [*map(new_record, "ab")])
    assert runner.run_batch() == Result(1, 1, True, "b")


def test_a_skip_is_one_row_with_its_last_reason(store):
    runner = new_runner(store)
    for reason in ("first", "second"):
        runner._record_skip(new_record("a"), reason)
    skips = rows(store, "SELECT source_record_id, reason_code FROM contributor_backfill_skips")
    assert skips == [("a", "second")]


def test_a_checkpoint_may_come_as_a_plain_row():
    row = ("k", "1", "2026-01-01T00:00:00Z", 1)
    # A cursor whose execute returns nothing has the row itself.
    cursor = SimpleNamespace(execute=lambda sql, values: None, fetchone=lambda: row)
    store = SimpleNamespace(
        _run_contributor_read=lambda operation: operation(cursor, "other"),
        _run_contributor_transaction=print,
        capture_contributor_events=print,
    )
    assert new_runner(store).run_batch() == Result(0, 0, True, "k")


@pytest.mark.parametrize(
    ("changed", "error", "message"),
    [
        ({"source_family": ""}, ValueError, "source_family must not be empty"),
        ({"gate": object()}, TypeError, "consent_gate must be ContributorEventConsentGate"),
        ({"load_records": None}, TypeError, "load_records must be callable"),
        ({"batch_size": True}, ValueError, "batch_size must be between 1 and 1024"),
        ({"batch_size": 0}, ValueError, "batch_size must be between 1 and 1024"),
        ({"batch_size": 10**30}, ValueError, "batch_size must be between 1 and 1024"),
        ({"store": object()}, TypeError, "must be the existing Store transaction owner"),
    ],
)
def test_a_runner_refuses_what_it_cannot_use(changed, error, message):
    store = SimpleNamespace(
        _run_contributor_read=print,
        _run_contributor_transaction=print,
        capture_contributor_events=print,
    )
    with pytest.raises(error, match=message):
        new_runner(**{"store": store} | changed)


def test_a_repository_may_run_a_unit_of_work_twice(store, monkeypatch):
    """As one does that tries again when the server has refused the first."""
    run = store._run_contributor_transaction

    def run_again(operation):
        def fail(cursor, dialect):
            operation(cursor, dialect)
            raise ConnectionError

        with pytest.raises(ConnectionError):
            run(fail)
        return run(operation)

    gate = new_gate()
    gate.backfill_eligibility = lambda **_: "too early"
    runner = new_runner(store, gate, load_records=lambda after, limit: [*map(new_record, "abc")])
    monkeypatch.setattr(store, "_run_contributor_transaction", run_again)
    assert runner.run_batch() == Result(0, 3, True, "c")
