"""What becomes of events and attempts after a request, and after each look at their status."""

import pytest
from contributor_store import WALLET, capture, event, rows, write

from quillmere.persistence import belvassor
from quillmere.persistence.belvassor import ContributorEventIntegrityConflict

NOW, RETRY = "2026-02-01T00:00:00.000000Z", "2026-02-01T00:00:00.050000Z"


@pytest.fixture
def batch(uploader, store):
    capture(store, *map(event, range(3)))
    return uploader.claim(WALLET)


def outbox(store):
    return rows(
        store,
        "SELECT state, next_attempt_at_utc, next_status_poll_at_utc, last_error_code,"
        " quarantine_code, lease_owner_id FROM contributor_event_outbox"
        " JOIN contributor_events USING (event_id) ORDER BY instance_sequence",
    )


def attempts(store):
    return rows(
        store,
        "SELECT state, next_retry_at_utc, last_error_code, compressed_bytes, attempt_count"
        " FROM contributor_upload_attempts",
    )


HELD = ("queued_waiting_resolution", None, NOW)
AGAIN = ("pending", RETRY, None)


@pytest.mark.parametrize(
    "words, outcome, events, attempt",
    [
        (
            ["publish_pending", "durably_queued", "durably_rejected"],
            {},
            [(*HELD, None, None)] * 3,
            ("status_polling", NOW, None),
        ),
        (
            ["durably_queued", "retryable", "publish_pending"],
            {"error_code": "busy"},
            [(*HELD, "busy", None), (*AGAIN, "busy", None), (*HELD, "busy", None)],
            ("status_polling", NOW, "busy"),
        ),
        (["retryable"] * 3, {}, [(*AGAIN, None, None)] * 3, ("retryable", RETRY, None)),
        (
            None,
            {"error_code": "timeout"},
            [(*AGAIN, "timeout", None)] * 3,
            ("retryable", RETRY, "timeout"),
        ),
        (
            ["durably_queued"] * 3,
            {"error_code": "bad", "quarantine": True},
            [("quarantined", None, None, "bad", "bad")] * 3,
            ("quarantined", RETRY, "bad"),
        ),
    ],
)
def test_outcomes(uploader, store, batch, words, outcome, events, attempt):
    uploader.mark_sending(batch, 7)
    uploader.finish_upload(batch, words, **outcome)
    assert outbox(store) == [(*event, None) for event in events]
    assert attempts(store) == [(*attempt, 7, 1)]


def test_an_unusable_answer_leaves_the_attempt_to_be_finished(uploader, store, batch):
    uploader.mark_sending(batch, 7)
    before = outbox(store), attempts(store)
    for words, message in (
        (["retryable"] * 2, "upload response item count differs from request"),
        (["retryable", "queued", "retryable"], "upload response contains unsupported state"),
        (["retryable", ["retryable"], "retryable"], "upload response contains unsupported state"),
    ):
        with pytest.raises(ValueError, match=message):
            uploader.finish_upload(batch, words, quarantine=True)
    assert (outbox(store), attempts(store)) == before
    uploader.finish_upload(batch, None)
    assert attempts(store)[0][0] == "retryable"


def test_sending_is_marked_once(uploader, store, batch):
    for size in (0, True, 5.0):
        with pytest.raises(ValueError, match="compressed_bytes must be positive"):
            uploader.mark_sending(batch, size)
    uploader.mark_sending(batch, 1)
    with pytest.raises(ContributorEventIntegrityConflict, match="not in prepared state"):
        uploader.mark_sending(batch, 2)
    assert attempts(store) == [("sending", None, None, 1, 1)]


def test_a_finish_without_its_attempt_is_undone(uploader, store, batch):
    write(store, "UPDATE contributor_upload_attempts SET lease_epoch = 9")
    before = outbox(store)
    with pytest.raises(ContributorEventIntegrityConflict, match="changed or its lease epoch"):
        uploader.finish_upload(batch, None)
    assert outbox(store) == before


def test_status_attempts_in_order_until_complete(uploader, store, clock):
    for instance, count in (("b", 1), ("a", 3)):
        capture(store, *(event(n, instance=instance) for n in range(count)))
    while batch := uploader.claim(WALLET, max_events=2):
        uploader.finish_upload(batch, ["durably_queued"] * len(batch.events))

    def due(limit=8):
        return belvassor.pending_status_attempts(
            repository=store,
            **uploader.holder,
            lease_epoch=uploader.epoch,
            wallet_address=WALLET,
            now_utc=uploader.time(),
            limit=limit,
        )

    first, second, third = due()
    ranges = [(b.instance_id, b.sequence_start, b.sequence_end) for b in (first, second, third)]
    assert ranges == [("a", 1, 2), ("a", 3, 3), ("b", 1, 1)]
    assert [e.instance_sequence for e in first.events] == [1, 2]
    assert due(2) == (first, second)
    for limit in (0, 9, True, 1.0):
        with pytest.raises(ValueError, match="status attempt limit must be between 1 and 8"):
            due(limit)

    uploader.finish_status(first, complete=False)
    uploader.finish_status(second, complete=True)
    assert due() == (third,)
    clock.seconds = 1
    assert [b.attempt_id for b in due()] == [first.attempt_id, third.attempt_id]
    with pytest.raises(ContributorEventIntegrityConflict, match="status attempt changed"):
        uploader.finish_status(second, complete=True)
    clock.seconds = 100
    assert due() == ()
    with pytest.raises(ContributorEventIntegrityConflict, match="no longer current"):
        uploader.finish_status(first, complete=True)
