"""Rows that others wrote or removed: an event, its place in the outbox and the counter of its lane may
each be missing.
"""

import pytest
from contributor_store import WALLET, capture, event, rows, write

from quillmere.persistence import belvassor


def finish(uploader, batch):
    uploader.finish_upload(batch, ["durably_queued", "retryable"])
    states = rows(uploader.store, "SELECT state FROM contributor_event_outbox ORDER BY 1")
    return [state for (state,) in states]


def find_wallets(uploader, batch):
    uploader.finish_upload(batch, None)
    return belvassor.original_wallet_lanes(uploader.store)


def report(uploader, batch):
    uploader.report()
    belvassor.record_uploader_state(
        repository=uploader.store,
        data_directory_id="other",
        now_utc=uploader.time(),
        paused=False,
        pause_reason_code=None,
    )
    figures = "SELECT pending_rows, pending_bytes FROM contributor_uploader_state"
    local = belvassor.contributor_local_status(repository=uploader.store)["outbox"]
    return {*rows(uploader.store, figures), (local["pending_rows"], local["pending_bytes"])}


@pytest.mark.parametrize(
    "missing, look, found",
    [
        ("contributor_events", finish, ["pending", "queued_waiting_resolution"]),
        ("contributor_event_sequences", find_wallets, (WALLET,)),
        ("contributor_event_outbox", report, {(0, 0)}),
    ],
)
def test_what_is_left_counts(uploader, store, missing, look, found):
    capture(store, event(1), event(2))
    batch = uploader.claim(WALLET)
    write(store, f"DELETE FROM {missing}")
    assert look(uploader, batch) == found
