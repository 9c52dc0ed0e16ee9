"""What a store, a cursor, a clock or a record of somebody's own is given, and what it may answer."""

import json
from decimal import Decimal
from types import SimpleNamespace

import pytest
from contributor_store import WALLET
from stand_ins import stand_in

from quillmere.persistence import belvassor

NOW, LATER = "2026-02-01T00:00:00.000000Z", "2026-02-01T00:01:00.000000Z"
UPLOADER = {"data_directory_id": "here", "owner_id": "me"}
BATCH = SimpleNamespace(
    attempt_id="attempt",
    data_directory_id="here",
    lease_owner_id="me",
    lease_epoch=3,
    events=[SimpleNamespace(event_id="e1")],
)


class Script:
    """A store and its cursor: each statement finds the next of these rows, which have no names."""

    rowcount = 1

    def __init__(self, dialect, *answers):
        self.dialect = dialect
        self.answers = iter(answers)
        self.statements = []
        self.values = []

    def execute(self, statement, values):
        self.statements.append(statement)
        self.values.append(values)
        self.rows = next(self.answers, [])

    def fetchone(self):
        return self.rows[0] if self.rows else None

    def fetchall(self):
        return self.rows

    def _run_contributor_transaction(self, operation):
        return operation(self, self.dialect)

    _run_contributor_read = _run_contributor_transaction


def fence(store):
    belvassor._require_upload_batch_lease(store, dialect="sqlite", batch=BATCH, now_utc=NOW)
    return store.values


def is_held(store):
    held = belvassor.uploader_lease_is_held(
        repository=store, **UPLOADER, now_utc=NOW, lease_epoch=3
    )
    return held, store.values


def next_status_attempt(store):
    batch = belvassor.pending_status_attempt(
        repository=store, **UPLOADER, lease_epoch=3, wallet_address=WALLET, now_utc=NOW
    )
    return batch.lease_expires_at_utc, batch.events, store.values[0]


def quarantine(store):
    belvassor.finish_upload_attempt(
        repository=store, batch=BATCH, item_statuses=None, now_utc=NOW, quarantine=True
    )
    return store.statements[1].partition(", quarantine_code")[0], store.values[1]


def compact(store):
    item = {
        "event_id": "e1",
        "instance_sequence": 1,
        "payload_sha256": "p",
        "final_envelope_sha256": "f",
        "delivery_status": "canonically_accepted",
    }
    belvassor._compact_terminal_items(
        store,
        dialect="sqlite",
        wallet_address=WALLET,
        instance_id="one",
        sequence_start=1,
        sequence_end=1,
        items=[item],
    )
    checkpoint, *_, watermark = store.values[3:]
    return checkpoint[0], watermark[:3], watermark[4]


def health(store):
    fact = belvassor.uploader_health_snapshot(
        repository=store, now_utc=NOW, paused=False, last_success_at_utc=None, last_error_class=None
    )
    return json.loads(json.dumps(list(fact.values())))


def local_status(store):
    report = belvassor.contributor_local_status(repository=store)
    del report["admission"]
    return [
        [list(part.values()) for part in parts] if isinstance(parts, list) else parts
        for parts in json.loads(json.dumps(report)).values()
    ]


def uploader_state(store):
    belvassor.record_uploader_state(
        repository=store, data_directory_id="here", now_utc=NOW, paused=True, pause_reason_code=None
    )
    return json.loads(json.dumps(store.values[3]))


def rebuild_blocks(store):
    count = belvassor._rebuild_rejection_trust_blocks(store, dialect="sqlite", manifest_version=2)
    return count, store.values[2:]


def refusals(store):
    versions = {"manifest_version": 1}
    for function, options in (
        (belvassor._reconcile_receipt_trust_state, versions),
        (belvassor._rebuild_rejection_trust_blocks, versions),
        (belvassor._recover_quarantined_full_rejections, {}),
    ):
        with pytest.raises(ValueError, match="unsupported contributor persistence dialect"):
            function(store, dialect=store.dialect, **options)
    return store.statements


def chain(store):
    keys = belvassor._latest_manifest_keys(store, dialect=store.dialect)
    trust_store = belvassor.ReceiptTrustStore(repository=store)
    return keys, trust_store.latest_manifest_version(), trust_store.check_health()


CASES = {
    "a fence": (fence, ["sqlite", [(1,)]], [("here", "me", 3, NOW)]),
    "a look at the lease": (
        is_held,
        ["sqlite", [(1,)]],
        (True, [("here", "me", NOW, 3)]),
    ),
    "a status poll": (
        next_status_attempt,
        ["sqlite", [(LATER,)], [], [("a", "one", 1, 1, 0)], [("e1", WALLET, "one", 1, b"", "f")]],
        (
            LATER,
            (
                {
                    "event_id": "e1",
                    "wallet_address": WALLET,
                    "instance_id": "one",
                    "instance_sequence": 1,
                    "final_envelope_bytes": b"",
                    "final_envelope_sha256": "f",
                },
            ),
            ("here", "me", 3, NOW),
        ),
    ),
    "the end of an upload": (
        quarantine,
        ["sqlite", [(1,)]],
        (
            "UPDATE contributor_event_outbox SET state = 'quarantined', lease_owner_id = NULL,"
            " lease_expires_at_utc = NULL",
            (None, None, "e1"),
        ),
    ),
    "a compaction": (
        compact,
        ["sqlite", [], [], [("e1", 1, 1, "p", "f")]],
        ("new", (WALLET, "one", 1), NOW),
    ),
    "a health fact": (
        health,
        [
            "another",
            [(Decimal(2), Decimal(10), NOW, Decimal(1))],
            [(7,)],
            [(5,)],
            [("sending", Decimal(1))],
        ],
        [2, 10, 0.0, 7, 5, "active", 1, False, None, None],
    ),
    "the local status": (
        local_status,
        [
            "another",
            [(Decimal(2), Decimal(10), NOW, Decimal(1))],
            [("here", "me", LATER)],
            [(WALLET, "a", Decimal(10), 5), (WALLET, "b", Decimal(3), None)],
            [(WALLET, "a", Decimal(5), "revoked")],
            [("complete", Decimal(1))],
            [("here", None, None, 7, 5, 1, "disk", NOW)],
        ],
        [
            {
                "pending_rows": 2,
                "pending_bytes": 10,
                "oldest_pending_at_utc": NOW,
                "quarantine_count": 1,
            },
            [["here", "me", LATER]],
            [[WALLET, "a", 4, 10, 5], [WALLET, "b", 3, 3, None]],
            [[WALLET, "a", 5, "revoked"]],
            {"complete": 1},
            [["here", None, None, 7, 5, True, "disk", NOW]],
            None,
        ],
    ),
    "the uploader's state": (
        uploader_state,
        ["sqlite", [(Decimal(2), Decimal(10), Decimal(1))], [(7,)], [(5,)]],
        ["here", None, None, 7, 5, 1, None, 0, 0, 2, 10, 1, NOW],
    ),
    "wallets": (belvassor.original_wallet_lanes, ["another", [(WALLET,)]], (WALLET,)),
    "trust blocks": (
        rebuild_blocks,
        ["sqlite", [], [(f"e{n}", WALLET, "one", n, "revoked") for n in (4, 7, 9)]],
        (3, [(WALLET, "one", 4, "e4", "revoked", 2, NOW)]),
    ),
    "the chain of keys": (chain, ["another", [], [(3,)], [(0,)], [(0,)]], ((), 3, None)),
    "an unknown dialect": (refusals, ["another"], []),
}


@pytest.mark.parametrize(("act", "script", "outcome"), CASES.values(), ids=CASES)
def test_what_they_are_given(monkeypatch, act, script, outcome):
    monkeypatch.setattr("uuid.uuid4", lambda: "new")
    monkeypatch.setattr(belvassor, "ContributorUploadEvent", dict)
    stand_in(monkeypatch, belvassor, _utc_now=NOW)
    assert act(Script(*script)) == outcome
