"""What the service says of a range becomes one of five verdicts, whatever it says."""

import pytest
from contributor_store import WALLET

from quillmere.persistence import belvassor

COMMON = {
    "instance_id": "one",
    "event_id": "é" * 128,
    "payload_sha256": "0f" * 32,
    "final_envelope_sha256": "f0" * 32,
}
RESOLVED = {"resolution_id": "r", "resolved_at_utc": "2026-01-02T03:04:05Z"}
KINDS = {
    "publish_pending": {},
    "queued": {},
    "canonically_accepted": RESOLVED | {"canonical_generation": 0},
    "signed_rejected": RESOLVED | {"rejection_receipt_id": "r", "rejection_proof": {}},
}


def item(sequence, status, **members):
    return (
        COMMON
        | {"instance_sequence": sequence, "delivery_status": status}
        | KINDS.get(status, {})
        | members
    )


def document(*items, **members):
    return {
        "schema_version": "contributor_delivery_status.v2",
        "wallet_address": WALLET,
        "instance_id": "one",
        "items": list(items),
        "next_cursor": None,
    } | members


def items(statuses, first=1):
    names = {"a": "canonically_accepted", "p": "publish_pending", "q": "queued"}
    names |= {"r": "signed_rejected", "?": "settled"}
    return [item(first + n, names[status]) for n, status in enumerate(statuses)]


class UnusedStore:
    _run_contributor_transaction = _run_contributor_read = print


def make_resolver(verifier):
    return belvassor.DeliveryStatusRangeResolver(
        repository=UnusedStore(),
        wallet_address=WALLET.upper().replace("X", "x"),
        instance_id="one",
        fetch_status=print,
        rejection_verifier=verifier,
    )


@pytest.mark.parametrize(
    "answer, last, kind, verified",
    [
        (document(*items("arar")), 4, "terminal", [2, 4]),
        (document(*items("rrr")), 3, "untrusted_rejection", [1, 2, 3]),
        (document(*items("rrrr")), 4, "untrusted_rejection", [1, 2, 3]),
        (document(*items("aq")), 2, "pending", []),
        (document(*items("pra")), 3, "pending", [2]),
        (document(*items("rq?r")), 4, "invalid", [1]),
        (document(item(1, "queued", delivery_status=[])), 1, "invalid", []),
        (document(), 2, "pending", []),
        (document(), 2**64 - 1, "pending", []),
        (document(*items("aa")), 2**64 - 1, "split", []),
        (document(next_cursor="more"), 2, "split", []),
        (document(*items("ra"), next_cursor=0), 2, "split", []),
        (document(*items("ra")[::-1]), 2, "split", []),
        (document(*items("ra"), *items("a")), 2, "split", []),
        (document(*items("ra", 2)), 2, "split", []),
        (document(item(1.0, "queued")), 1, "invalid", []),
        (document({}), 1, "split", []),
        (document(*items("a"), "text"), 2, "invalid", []),
        (document(items={}), 1, "invalid", []),
        (document(*items("a"), extra=1), 1, "invalid", []),
        (document(*items("a"), schema_version=["v2"]), 1, "invalid", []),
        (document(*items("a"), wallet_address=WALLET.upper()), 1, "invalid", []),
        (document(*items("a"), instance_id="One"), 1, "invalid", []),
        ([], 1, "invalid", []),
        (None, 1, "invalid", []),
    ],
)
def test_verdicts(answer, last, kind, verified):
    """The third event is rejected with a proof that does not verify."""
    seen = []

    def verify(item):
        seen.append(item["instance_sequence"])
        if seen[-1] == 3:
            raise ConnectionError

    kept = tuple(answer["items"]) if kind in ("terminal", "untrusted_rejection") else ()
    assert make_resolver(verify)._classify_response(answer, 1, last) == (kind, kept)
    assert seen == verified


def test_a_rejection_needs_a_verifier():
    answer = document(*items("ar"))
    assert make_resolver(None)._classify_response(answer, 1, 2) == ("invalid", ())


@pytest.mark.parametrize("interrupt", [KeyboardInterrupt, SystemExit])
def test_an_interrupt_is_no_verdict(interrupt):
    def verify(item):
        raise interrupt

    with pytest.raises(interrupt):
        make_resolver(verify)._classify_response(document(*items("r")), 1, 1)


def test_nor_is_what_a_handler_raises(raise_by_signal):
    resolver = make_resolver(lambda item: raise_by_signal())
    with pytest.raises(TimeoutError):
        resolver._classify_response(document(*items("r")), 1, 1)


VALIDATORS = {
    "queued": belvassor._valid_nonterminal_status_item,
    "canonically_accepted": belvassor._valid_accepted_status_item,
    "signed_rejected": belvassor._valid_rejected_status_item,
}
FAULTS = {
    "instance_id": ["One", None],
    "instance_sequence": [0, 2**64, True, 7.0, "7"],
    "event_id": ["", "é" * 129, "\ud800", 1],
    "payload_sha256": ["0F" * 32, "0f" * 31 + "0", None],
    "final_envelope_sha256": ["0f" * 32 + "\n"],
    "resolution_id": ["", b"r"],
    "resolved_at_utc": ["2026-01-02T03:04:05+00:00", "2026-13-02T03:04:05Z", "2026-01-02"],
    "canonical_generation": [-1, 2**64, False, 1.0],
    "rejection_receipt_id": ["x" * 257],
    "rejection_proof": [[], None],
    "extra": [1],
}


@pytest.mark.parametrize("status", VALIDATORS)
def test_one_fault_spoils_an_item(status):
    valid = VALIDATORS[status]
    sound = item(2**64 - 1, status)
    assert valid(sound, "one")
    for name in sound.keys() - {"delivery_status"} | {"extra"}:
        for value in FAULTS[name]:
            assert not valid(sound | {name: value}, "one"), (name, value)
    for name in sound:
        less = {key: sound[key] for key in sound if key != name}
        assert not valid(less, "one"), name
        assert not valid(less | {"extra": sound[name]}, "one"), name


def test_replaced_checks_are_used(monkeypatch):
    def refuse(value, field):
        raise ValueError(field)

    sound = item(1, "canonically_accepted")
    valid = belvassor._valid_accepted_status_item
    for name in ("_lower_hash", "_trust_lower_hash", "_canonical_utc"):
        with monkeypatch.context() as patch:
            patch.setattr(belvassor, name, refuse)
            assert not valid(sound, "one")
        assert valid(sound, "one")
