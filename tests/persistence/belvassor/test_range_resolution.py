"""A range is settled part by part, and what is settled stays so."""

import pytest
from contributor_service import accepted_item
from contributor_store import WALLET, capture, event, rows

from quillmere.persistence import belvassor
from quillmere.persistence.belvassor import DeliveryStatusResolutionError


class Lane:
    """A lane with events, and a service that says of each what one letter stands for.

    "a": accepted, "p": pending, "r": rejected, "!": rejected without trust, "x": nonsense.
    """

    def __init__(self, store, fates):
        self.store = store
        self.fates = fates
        self.requests = []
        self.calls = []
        self.changed_trust = False
        capture(store, *map(event, range(len(fates))))
        envelopes = rows(
            store,
            "SELECT final_envelope_bytes FROM contributor_events ORDER BY instance_sequence",
        )
        self.accepted = [accepted_item(envelope) for (envelope,) in envelopes]
        self.resolver = belvassor.DeliveryStatusRangeResolver(
            repository=store,
            wallet_address=WALLET,
            instance_id="one",
            fetch_status=self.fetch_status,
            rejection_verifier=self.verify,
            transaction_rejection_verifier=self.verify_again,
            lease_fence=lambda: self.calls.append("fence"),
            transaction_lease_fence=lambda cursor, dialect: self.calls.append(dialect),
        )

    def item(self, sequence):
        item = self.accepted[sequence - 1]
        fate = self.fates[sequence - 1]
        if fate == "a":
            return item
        if fate == "x":
            return item | {"payload_sha256": "?"}
        resolved = {"resolution_id", "resolved_at_utc"}
        if fate == "p":
            left = item.keys() - resolved - {"canonical_generation"}
            return {name: item[name] for name in left} | {"delivery_status": "queued"}
        receipt = {"rejection_code": "c", "signing_key_id": "k", "keyset_manifest_version": 1}
        return {name: item[name] for name in item if name != "canonical_generation"} | {
            "delivery_status": "signed_rejected",
            "rejection_receipt_id": f"receipt-{sequence}",
            "rejection_proof": {"receipt": receipt, "trusted": fate == "r"},
        }

    def fetch_status(self, *, sequence_start, sequence_end, cursor):
        assert cursor is None
        self.requests.append((sequence_start, sequence_end))
        return {
            "schema_version": "contributor_delivery_status.v2",
            "wallet_address": WALLET,
            "instance_id": "one",
            "items": [self.item(n) for n in range(sequence_start, sequence_end + 1)],
            "next_cursor": None,
        }

    def verify(self, item):
        assert item["rejection_proof"]["trusted"]

    def verify_again(self, cursor, dialect, item):
        if self.changed_trust:
            raise belvassor.RejectionProofVerificationError

    def resolve(self, start=1, end=None):
        result = self.resolver.resolve(sequence_start=start, sequence_end=end or len(self.fates))
        return (
            result.confirmed_through,
            result.committed_ranges,
            result.blocked_reason,
            result.quarantined_sequence,
        )

    def states(self, table="contributor_status_range_work", columns="sequence_start, sequence_end"):
        return rows(self.store, f"SELECT {columns}, state FROM {table} ORDER BY 1")


@pytest.mark.parametrize(
    "fates, requests, result",
    [
        ("a", [(1, 1)], (1, ((1, 1),), None, None)),
        ("ararr", [(1, 5)], (5, ((1, 5),), None, None)),
        ("p", [(1, 1)], (0, (), "pending_or_gap", None)),
        (
            "aapa",
            [(1, 4), (1, 2), (3, 4), (3, 3)],
            (2, ((1, 2),), "pending_or_gap", None),
        ),
        (
            "aaxaa",
            [(1, 5), (1, 3), (1, 2), (3, 3)],
            (2, ((1, 2),), "security_quarantine", 3),
        ),
        ("aar!", [(1, 4)], (0, (), "security_quarantine", 1)),
        ("axa!", [(1, 4), (1, 2), (1, 1), (2, 2)], (1, ((1, 1),), "security_quarantine", 2)),
    ],
)
def test_scripted_answers(store, fates, requests, result):
    lane = Lane(store, fates)
    assert lane.resolve() == result
    assert lane.requests == requests


def test_it_goes_on_where_it_stopped(store):
    lane = Lane(store, "aapaa")
    assert lane.resolve() == (2, ((1, 2),), "pending_or_gap", None)
    lane.fates = "aaaaa"
    del lane.requests[:]
    done = (5, ((1, 2), (3, 3), (4, 5)), None, None)
    assert lane.resolve() == done
    assert lane.requests == [(3, 3), (4, 5)]
    assert lane.resolve() == done
    assert lane.requests == [(3, 3), (4, 5)]
    assert rows(store, "SELECT * FROM contributor_events") == []


def test_each_step_is_fenced(store):
    lane = Lane(store, "a")
    lane.resolve()
    own = store.dialect
    assert lane.calls == ["fence", own, "fence", "fence", "fence", own, "fence"]


@pytest.mark.parametrize("fates", ["a", "ap", "x", "!"])
def test_a_lease_that_is_lost_while_the_service_answers(store, fates):
    """The part is another uploader's by then: it is neither settled, split nor set aside."""
    lane = Lane(store, fates)

    def contents():
        tables = ("status_range_work", "quarantined_rejections", "event_outbox", "events")
        return [sorted(rows(store, f"SELECT * FROM contributor_{table}")) for table in tables]

    def fence(cursor, dialect):
        assert not lane.requests, "the lease is lost"

    lane.resolver._transaction_lease_fence = fence
    lane.resolver._ensure_root(1, len(fates))
    before = contents()
    with pytest.raises(AssertionError, match="the lease is lost"):
        lane.resolve()
    assert contents() == before
    with pytest.raises(AssertionError, match="the lease is lost"):
        lane.resolver._ensure_root(1, 9)


def test_an_error_leaves_the_part_open(store):
    lane = Lane(store, "aa")
    fetch, lane.resolver._fetch_status = lane.resolver._fetch_status, None
    with pytest.raises(TypeError):
        lane.resolve()
    lane.resolver._fetch_status = fetch
    with pytest.raises(DeliveryStatusResolutionError, match="not the next contiguous"):
        lane.resolve(2, 2)
    assert lane.resolve() == (2, ((1, 2),), None, None)


def test_a_lost_trust_sets_the_part_aside(store):
    lane = Lane(store, "arar")
    lane.changed_trust = True
    assert lane.resolve() == (0, (), "security_quarantine", 1)
    assert lane.states() == [(1, 4, "quarantined")]
    kept = "SELECT instance_sequence, range_sequence_end, quarantine_code FROM contributor_quarantined_rejections"
    reason = "rejection_trust_changed_before_compaction"
    assert sorted(rows(store, kept)) == [(2, 4, reason), (4, 4, reason)]
    outbox = rows(store, "SELECT state, quarantine_code FROM contributor_event_outbox")
    assert outbox == [("quarantined", reason)] * 4
    # It waits: nothing is asked again.
    assert lane.resolve() == (0, (), None, None)
    assert lane.requests == [(1, 4)]


@pytest.mark.parametrize("end", ["split", "commit"])
def test_a_part_changes_once(store, end):
    lane = Lane(store, "aaaa")
    resolver = lane.resolver
    resolver._ensure_root(1, 4)
    resolver._split_range(1, 4, 1, 4, 2)
    with pytest.raises(DeliveryStatusResolutionError, match=f"work changed during {end}"):
        if end == "split":
            resolver._split_range(1, 4, 1, 4, 2)
        else:
            resolver._commit_range(1, 4, 1, 4, [lane.item(n) for n in range(1, 5)])
    assert lane.states() == [(1, 2, "pending"), (3, 4, "pending")]
    assert len(rows(store, "SELECT * FROM contributor_events")) == 4


def test_the_top_of_the_range():
    """No column holds such sequences, but nothing overflows on the way there."""

    class Resolver(belvassor.DeliveryStatusRangeResolver):
        def _ensure_root(self, lo, hi):
            self.parts = [(lo, hi)]

        def _first_pending(self, lo, hi):
            return self.parts[0]

        def _split_range(self, lo, hi, part_lo, part_hi, midpoint):
            self.parts = [(part_lo, midpoint), (midpoint + 1, part_hi)]

        def _resolution(self, lo, hi):
            return belvassor.DeliveryStatusResolution(lo - 1, tuple(self.parts))

    class UnusedStore:
        _run_contributor_transaction = _run_contributor_read = print

    top = 2**64 - 1
    resolver = Resolver(
        repository=UnusedStore(),
        wallet_address=WALLET,
        instance_id="one",
        fetch_status=lambda **part: {
            "schema_version": "contributor_delivery_status.v2",
            "wallet_address": WALLET,
            "instance_id": "one",
            "items": [],
            "next_cursor": None,
        },
    )
    result = resolver.resolve(sequence_start=top - 1, sequence_end=top)
    assert result.committed_ranges == ((top - 1, top - 1), (top, top))
    for start, end, message in (
        (0, 1, "sequence_start must be a positive unsigned 64-bit integer"),
        (1, top + 1, "sequence_end must be a positive unsigned 64-bit integer"),
        (2, 1, "sequence_end must be at least sequence_start"),
    ):
        with pytest.raises(ValueError, match=message):
            resolver.resolve(sequence_start=start, sequence_end=end)
