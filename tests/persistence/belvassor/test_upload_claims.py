"""Which events an uploader gets next, and what it takes over from others."""

import sys

import pytest
from contributor_store import WALLET, capture, event, open_store, rows, write
from delivery.uploader import Uploader

from quillmere.persistence import belvassor

# Events by their state in the outbox: due, put off, or with the service.
DUE, LATER, QUEUED = ".", "l", "q"


def capture_lanes(store, lanes):
    for instance, states in lanes.items():
        capture(store, *(event(n, instance=instance) for n in range(len(states))))
        for sequence, state in enumerate(states, 1):
            if state == DUE:
                continue
            write(
                store,
                "UPDATE contributor_event_outbox SET state = ?, next_attempt_at_utc = ?"
                " WHERE event_id = (SELECT event_id FROM contributor_events"
                " WHERE instance_id = ? AND instance_sequence = ?)",
                "pending" if state == LATER else "queued_waiting_resolution",
                "2026-02-01T00:00:00.000001Z" if state == LATER else None,
                instance,
                sequence,
            )


def add_waiting_attempts(store, instance, count, end, tries=1, wallet=WALLET):
    for number in range(count):
        write(
            store,
            "INSERT INTO contributor_upload_attempts (attempt_id, wallet_address, instance_id,"
            " sequence_start, sequence_end, event_count, uncompressed_bytes, state,"
            " created_at_utc, updated_at_utc, attempt_count)"
            " VALUES (?, ?, ?, 1, ?, 1, 1, 'status_polling', '', '', ?)",
            f"{instance}-{number}",
            wallet,
            instance,
            end,
            tries,
        )


def ten_bytes_each(events):
    return b"x" * 10 * len(events)


def no_more_than_two(events):
    if len(events) > 2:
        raise RuntimeError("too many")
    return b""


@pytest.mark.parametrize(
    "lanes, attempts, options, claimed",
    [
        ({"a": "l..l."}, {}, {}, ("a", 2, 3)),
        ({"a": "..", "b": "."}, {}, {}, ("a", 1, 2)),
        ({"a": "l", "b": "."}, {}, {}, ("b", 1, 1)),
        ({"a": "...."}, {}, {"max_events": 3}, ("a", 1, 3)),
        (
            {"a": "...."},
            {},
            {"request_encoder": ten_bytes_each, "max_uncompressed_bytes": 29},
            ("a", 1, 2),
        ),
        ({"a": "...."}, {}, {"request_encoder": no_more_than_two}, ("a", 1, 2)),
        # Four attempts fill an instance, eight a wallet …
        ({"a": "qq..", "b": ".."}, {"a": (4, 2)}, {}, ("b", 1, 2)),
        ({"a": "qq.", "b": "q.", "c": "q."}, {"a": (3, 2), "b": (3, 1), "c": (2, 1)}, {}, None),
        ({"a": "q..q..", "b": ".."}, {"a": (4, 4)}, {}, ("b", 1, 2)),
        ({"a": "q.", "b": "q.", "c": "."}, {"a": (4, 1), "b": (4, 1)}, {}, None),
        # … until the service was asked in vain: then one that has none goes on …
        ({"a": "q.", "b": "q.", "c": "."}, {"a": (4, 1), "b": (4, 1, 4)}, {}, ("c", 1, 1)),
        # … and what the attempts wait for goes first.
        ({"a": "q..q..", "b": ".."}, {"a": (4, 4, 4)}, {}, ("a", 2, 3)),
        ({"a": "qq.", "b": "q..", "c": "."}, {"a": (6, 2), "b": (2, 2, 4)}, {}, ("b", 2, 2)),
    ],
)
def test_selection(uploader, store, lanes, attempts, options, claimed):
    capture_lanes(store, lanes)
    add_waiting_attempts(store, "another wallet's", 1, 1, tries=9, wallet="0x" + "cd" * 20)
    for instance, waiting in attempts.items():
        add_waiting_attempts(store, instance, *waiting)
    batch = uploader.claim(WALLET, **options)
    assert (batch and (batch.instance_id, batch.sequence_start, batch.sequence_end)) == claimed
    leased = rows(
        store,
        "SELECT instance_id, instance_sequence, final_envelope_bytes, final_envelope_sha256"
        " FROM contributor_events JOIN contributor_event_outbox USING (event_id)"
        " WHERE state = 'leased' ORDER BY instance_sequence",
    )
    assert leased == [
        (e.instance_id, e.instance_sequence, e.final_envelope_bytes, e.final_envelope_sha256)
        for e in (batch.events if batch else ())
    ]


def test_an_event_that_cannot_be_sent_changes_nothing(uploader, store):
    capture_lanes(store, {"a": ".."})

    def broken(events):
        raise KeyError("broken")

    for encoder, error in (
        (ten_bytes_each, belvassor.ContributorCaptureSizeError),
        (broken, KeyError),
    ):
        with pytest.raises(error):
            uploader.claim(WALLET, request_encoder=encoder, max_uncompressed_bytes=9)
        assert rows(store, "SELECT DISTINCT state FROM contributor_event_outbox") == [("pending",)]
        assert rows(store, "SELECT * FROM contributor_upload_attempts") == []


def test_arguments(uploader):
    for options, message in (
        ({"max_events": 0}, "max_events must be between 1 and 128"),
        ({"max_events": 129}, "max_events must be between 1 and 128"),
        ({"max_events": True}, "max_events must be between 1 and 128"),
        ({"max_uncompressed_bytes": 262145}, "must be between 1 and 256 KiB"),
    ):
        with pytest.raises(ValueError, match=message):
            uploader.claim(WALLET, **options)
    with pytest.raises(TypeError, match="request_encoder must be callable"):
        uploader.claim(WALLET, request_encoder=None, max_events=0)


def test_limits_can_be_lifted(uploader, store, monkeypatch):
    for name in ("_MAX_UPLOAD_EVENTS", "_MAX_UPLOAD_BYTES", "MAX_FINAL_EVENT_BYTES"):
        monkeypatch.setattr(belvassor, name, sys.maxsize)
    capture_lanes(store, {"a": "..."})
    assert len(uploader.claim(WALLET, max_events=1).events) == 1
    most = {"max_events": sys.maxsize, "max_uncompressed_bytes": sys.maxsize}
    assert len(uploader.claim(WALLET, **most).events) == 2


def test_a_new_holder_takes_over(uploader, store, service, clock):
    capture_lanes(store, {"a": "....."})
    waiting, sending, prepared = (uploader.claim(WALLET, max_events=1) for _ in range(3))
    uploader.finish_upload(waiting, ["durably_queued"])
    uploader.mark_sending(sending, 1)
    clock.seconds = 100
    assert uploader.claim(WALLET) is None  # its lease has lapsed
    assert [row[0] for row in attempt_states(store)] == ["prepared", "sending", "status_polling"]

    successor = Uploader(store, "directory", service.address, clock)
    assert successor.acquire_lease() == 2
    batch = successor.claim(WALLET)
    assert (batch.sequence_start, batch.sequence_end, batch.attempt_count) == (2, 5, 2)
    assert attempt_states(store) == [
        ("prepared", successor.holder["owner_id"], 2, None),
        ("retryable", uploader.holder["owner_id"], 1, "uploader_lease_expired"),
        ("retryable", uploader.holder["owner_id"], 1, "uploader_lease_expired"),
        ("status_polling", successor.holder["owner_id"], 2, None),
    ]
    assert successor.next_status_attempt(WALLET).attempt_id == waiting.attempt_id


def attempt_states(store):
    return rows(
        store,
        "SELECT state, lease_owner_id, lease_epoch, last_error_code"
        " FROM contributor_upload_attempts ORDER BY state",
    )


def test_a_failed_request_does_not_hold_up_the_lane(uploader, store, clock):
    """The four later attempts can end only after the first event is delivered."""
    capture_lanes(store, {"a": "......"})
    uploader.finish_upload(uploader.claim(WALLET, max_events=1), None)
    for sequence in (2, 3, 4, 5):
        batch = uploader.claim(WALLET, max_events=1)
        assert batch.sequence_start == sequence
        uploader.mark_sending(batch, 1)
        uploader.finish_upload(batch, ["durably_queued"])
    clock.seconds = 1
    assert uploader.claim(WALLET, max_events=1) is None
    while not (batch := uploader.claim(WALLET, max_events=1)):
        uploader.finish_status(uploader.next_status_attempt(WALLET), complete=False)
        clock.seconds += 1
    assert batch.sequence_start == 1
    assert uploader.claim(WALLET, max_events=1) is None


def test_a_backlog_stays_in_the_database(uploader, store, monkeypatch):
    for start in range(0, 1000, 250):
        capture(store, *(event(n, instance="a") for n in range(start, start + 250)))
    read = []
    fetch = belvassor._fetchall

    def fetch_and_count(cursor, sql, parameters):
        found = fetch(cursor, sql, parameters)
        read.append(len(found) if "final_envelope_bytes" in sql else 0)
        return found

    monkeypatch.setattr(belvassor, "_fetchall", fetch_and_count)
    for _ in range(4):
        assert len(uploader.claim(WALLET, max_events=10).events) == 10
    assert sum(read) <= 40
    read.clear()
    assert uploader.claim(WALLET, max_events=10) is None
    assert sum(read) == 0


def test_wallets_with_work(uploader, store):
    assert belvassor.original_wallet_lanes(store) == ()
    capture_lanes(store, {"a": "q"})
    assert belvassor.original_wallet_lanes(store) == (WALLET,)
    write(store, "UPDATE contributor_event_outbox SET state = 'quarantined'")
    assert belvassor.original_wallet_lanes(store) == ()


def test_an_attempt_whose_events_are_settled_is_followed_up_after_a_crash(uploader, store, clock):
    capture_lanes(store, {"a": "."})
    batch = uploader.claim(WALLET)
    uploader.mark_sending(batch, 1)
    uploader.finish_upload(batch, ["durably_queued"])
    for table in ("contributor_event_outbox", "contributor_events"):
        write(store, f"DELETE FROM {table}")  # and killed before the attempt was finished
    assert belvassor.original_wallet_lanes(store) == (WALLET,)
    uploader.run_cycle()
    assert [state for state, *_ in attempt_states(store)] == ["complete"]
    assert belvassor.original_wallet_lanes(store) == ()


def test_a_question_about_what_is_due_does_not_look_at_what_is_stored(tmp_path, clock):
    store = open_store(tmp_path)
    uploader = Uploader(store, "directory", "http://service", clock)
    uploader.acquire_lease()
    count = 1500
    for instance in ("a", "b"):
        capture(store, *(event(number, instance=instance) for number in range(count)))
    calls = [lambda: uploader.claim(WALLET), lambda: belvassor.original_wallet_lanes(store)]

    def check(claimed):
        steps = []
        store._connection.set_progress_handler(lambda: steps.append(100), 100)
        batch, wallets = (call() for call in calls)
        assert sum(steps) < 4 * count  # two for each event
        assert (batch and (batch.instance_id, batch.sequence_start), wallets) == (
            claimed,
            (WALLET,),
        )

    check(("a", 1))
    add_waiting_attempts(store, "a", 4, 1)
    check(("b", 1))
    write(store, "UPDATE contributor_event_outbox SET next_attempt_at_utc = ?", uploader.time(9))
    check(None)
    write(
        store,
        "UPDATE contributor_event_outbox SET next_attempt_at_utc = NULL WHERE event_id ="
        " (SELECT event_id FROM contributor_events WHERE instance_id = 'b' AND instance_sequence = ?)",
        count,
    )
    check(("b", count))
    store.close()


def test_a_claim_does_not_look_at_what_is_put_off(tmp_path, clock):
    store = open_store(tmp_path)
    uploader = Uploader(store, "directory", "http://service", clock)
    uploader.acquire_lease()
    capture(store, *(event(number, instance="z") for number in range(600)))
    costs = []
    for instance in ("a", "b"):
        capture(store, *(event(number, instance=instance) for number in range(1500)))
        write(
            store,
            "UPDATE contributor_event_outbox SET next_attempt_at_utc = ? WHERE event_id IN"
            " (SELECT event_id FROM contributor_events WHERE instance_id = ?)",
            uploader.time(9),
            instance,
        )
        steps = []
        store._connection.set_progress_handler(lambda steps=steps: steps.append(1), 100)
        assert uploader.claim(WALLET, max_events=1).instance_id == "z"
        costs.append(len(steps))
    assert costs[1] < 1.1 * costs[0]
    store.close()


def test_a_claim_asks_about_all_instances_at_once(uploader, store, monkeypatch):
    def count_statements():
        asked = []
        execute = belvassor._execute
        with monkeypatch.context() as patch:
            patch.setattr(belvassor, "_execute", lambda *call: asked.append(call) or execute(*call))
            assert uploader.claim(WALLET) is None
        return len(asked)

    counts = []
    for instances in (range(8), range(8, 24)):
        for number in instances:
            capture_lanes(store, {f"{number:02}": "q."})
            add_waiting_attempts(store, f"{number:02}", 1, 1)
        counts.append(count_statements())
    assert counts[0] == counts[1]
