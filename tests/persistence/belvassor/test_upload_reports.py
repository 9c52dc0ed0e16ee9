"""The uploader's health, its state row and the local report say what the tables say."""

import pytest
from contributor_store import WALLET, capture, event, rows, write

from quillmere.persistence import belvassor

SUCCESS = "2026-01-31T00:00:00.000000Z"


def health(store, uploader, **values):
    values = {"paused": False, "last_success_at_utc": None, "last_error_class": None} | values
    return belvassor.uploader_health_snapshot(repository=store, now_utc=uploader.time(), **values)


def record(store, uploader, **values):
    belvassor.record_uploader_state(
        repository=store,
        data_directory_id="directory",
        now_utc=uploader.time(),
        **{"paused": False, "pause_reason_code": None} | values,
    )


def stored_state(store):
    return rows(
        store,
        "SELECT last_success_at_utc, last_error_code, last_attempted_sequence,"
        " last_acknowledged_sequence, paused, pause_reason_code, admission_depth, pending_rows,"
        " pending_bytes, quarantine_count FROM contributor_uploader_state",
    )


@pytest.fixture
def busy(uploader, store):
    """Two lanes on their way: delivered, waiting, quarantined, blocked."""
    for instance, count in (("a", 30), ("b", 4)):
        capture(store, *(event(n, instance=instance) for n in range(count)))
    uploader.run_cycle()
    capture(store, *(event(n, instance="a") for n in range(30, 33)))
    uploader.finish_upload(uploader.claim(WALLET, max_events=1), None, quarantine=True)
    uploader.finish_upload(uploader.claim(WALLET, max_events=1), ["durably_queued"])
    capture(store, event("health", instance="a", event_type="uploader_health"))
    write(
        store,
        "INSERT INTO contributor_rejection_trust_blocks VALUES (?, 'a', 11, 'e', 'revoked', 1, '')",
        WALLET,
    )
    return store


def test_an_empty_store(uploader, store):
    assert list(health(store, uploader).items()) == [
        ("outbox_row_count", 0),
        ("outbox_byte_count", 0),
        ("oldest_pending_age_seconds", 0.0),
        ("last_attempted_sequence", None),
        ("last_acknowledged_sequence", None),
        ("retry_state", "idle"),
        ("quarantine_count", 0),
        ("paused", False),
        ("last_success_at_utc", None),
        ("last_error_class", None),
    ]


def test_health(uploader, busy):
    ((count, size),) = rows(
        busy,
        "SELECT COUNT(*), SUM(LENGTH(final_envelope_bytes)) FROM contributor_events"
        " WHERE event_type <> 'uploader_health'",
    )
    assert count == 3
    assert health(busy, uploader, paused=True, last_success_at_utc="2026-01-31T00:00:00Z") == {
        "outbox_row_count": 3,
        "outbox_byte_count": size,
        "oldest_pending_age_seconds": 31 * 86400.0,
        "last_attempted_sequence": 32,
        "last_acknowledged_sequence": 10,
        "retry_state": "quarantined",
        "quarantine_count": 1,
        "paused": True,
        "last_success_at_utc": SUCCESS,
        "last_error_class": None,
    }


def test_retry_state(uploader, store, clock):
    capture(store, *map(event, range(2)))
    assert health(store, uploader)["retry_state"] == "pending"
    batch = uploader.claim(WALLET)
    assert health(store, uploader)["retry_state"] == "pending"
    uploader.mark_sending(batch, 1)
    assert health(store, uploader)["retry_state"] == "active"
    uploader.finish_upload(batch, None)
    assert health(store, uploader)["retry_state"] == "retryable"
    clock.seconds = -100 * 86400  # before the events
    assert health(store, uploader)["oldest_pending_age_seconds"] == 0.0


def test_local_status(uploader, busy):
    record(busy, uploader, paused=True, pause_reason_code="disk")
    ((count, size),) = rows(
        busy, "SELECT COUNT(*), SUM(LENGTH(final_envelope_bytes)) FROM contributor_events"
    )
    pressure = belvassor.ContributorDiskPressureState(True, False, 3, 2, 1)
    report = belvassor.contributor_local_status(
        repository=busy, admission_depth=7, admission_bytes=-1, disk_pressure=pressure
    )
    lane_a = {"wallet_address": WALLET, "instance_id": "a"}
    lane_b = {"wallet_address": WALLET, "instance_id": "b"}
    assert report == {
        "admission": {
            "depth": 7,
            "bytes": -1,
            "max_depth": 4096,
            "max_bytes": 67108864,
            "max_group_bundles": 256,
            "max_group_bytes": 4194304,
            "max_group_wait_seconds": 0.005,
        },
        "outbox": {
            "pending_rows": count,
            "pending_bytes": size,
            "oldest_pending_at_utc": "2026-01-01T00:00:00.000000Z",
            "quarantine_count": 1,
        },
        "leases": [uploader.holder | {"expires_at_utc": uploader.time(60)}],
        "contiguous_resolved": [
            lane_a
            | {
                "confirmed_sequence": 10,
                "historical_compacted_sequence": 30,
                "trust_blocked_at_sequence": 11,
            },
            lane_b
            | {
                "confirmed_sequence": 4,
                "historical_compacted_sequence": 4,
                "trust_blocked_at_sequence": None,
            },
        ],
        "rejection_trust_blocks": [
            lane_a | {"earliest_quarantined_sequence": 11, "quarantine_code": "revoked"}
        ],
        "attempt_states": {"complete": 3, "quarantined": 1, "status_polling": 1},
        "uploader_states": [
            {
                "data_directory_id": "directory",
                "last_success_at_utc": uploader.last_success,
                "last_error_code": None,
                "last_attempted_sequence": 32,
                "last_acknowledged_sequence": 30,
                "paused": True,
                "pause_reason_code": "disk",
                "updated_at_utc": uploader.time(),
            }
        ],
        "disk_pressure": {
            "paused": True,
            "automatic_resume": False,
            "reserve_bytes": 3,
            "free_usable_bytes": 2,
            "pending_bytes": 1,
        },
    }
    assert list(report["attempt_states"]) == ["complete", "quarantined", "status_polling"]


def test_state_is_replaced_but_for_the_last_success(uploader, busy):
    fact = health(busy, uploader)
    record(busy, uploader, last_success_at_utc=SUCCESS, last_error_code="e", admission_depth=2)
    ((count, size),) = rows(
        busy, "SELECT COUNT(*), SUM(LENGTH(final_envelope_bytes)) FROM contributor_events"
    )
    assert stored_state(busy) == [(SUCCESS, "e", 32, 30, 0, None, 2, count, size, 1)]
    record(busy, uploader, paused=True, pause_reason_code="disk", health_snapshot=fact)
    size = fact["outbox_byte_count"]
    assert stored_state(busy) == [(SUCCESS, None, 32, 10, 1, "disk", 0, 3, size, 1)]
    with pytest.raises(KeyError, match="outbox_row_count"):
        record(busy, uploader, health_snapshot={})


def test_a_health_event_and_the_state_are_stored_together(uploader, store):
    fact = health(store, uploader)
    told = event("health", event_type="uploader_health", payload=fact)
    record(store, uploader, health_snapshot=fact, prepared_events=[told])
    assert rows(store, "SELECT event_type FROM contributor_events") == [("uploader_health",)]
    before = stored_state(store)
    assert len(before) == 1

    changed = event("health", event_type="uploader_health", payload={"changed": True})
    with pytest.raises(belvassor.ContributorEventIntegrityConflict):
        record(store, uploader, last_error_code="e", prepared_events=[changed])
    assert stored_state(store) == before
