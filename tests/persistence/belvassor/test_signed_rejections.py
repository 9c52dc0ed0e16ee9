"""A rejection is believed only with proof, and only as long as its key is trusted."""

import dataclasses
import json
import math
import random
from bisect import bisect_left
from contextlib import contextmanager, suppress
from multiprocessing import get_context

import pytest
from contributor_service import rejected_item
from contributor_store import WALLET, capture, event, open_store, rows, write
from signing_service import SigningService, canonical

from quillmere.persistence import ambrecott, belvassor
from quillmere.persistence.belvassor import (
    RejectionProofVerificationError,
    RejectionTrustManifestError,
)

REVOKED = "receipt trust revocation quarantined compacted rejection proofs"
KEPT = "receipt trust refresh left quarantined full rejection rows"
UNHEALTHY = "receipt trust has unresolved quarantined rejection evidence"


class Client:
    """An uploader whose service signs with the keys "a" and "b"."""

    def __init__(self, uploader, service):
        self.uploader, self.service = uploader, service
        self.store, self.trust, self.signing = uploader.store, uploader.trust, service.signing
        for key in "ab":
            self.signing.set_key(key)
        self.install()

    def install(self, *changes):
        """The next manifest, in which keys have other states."""
        for key, state in changes:
            self.signing.set_key(key, state)
        self.install_again(self.signing.publish())

    def install_again(self, manifest):
        self.trust.install_manifest(
            canonical_manifest_bytes=manifest[0], root_signature=manifest[1]
        )

    def deliver(self, count, rejecting_keys=None):
        """Uploads new events; some are rejected with a key."""
        self.service.rejecting_key = (rejecting_keys or {}).get
        first = rows(self.store, "SELECT MAX(next_sequence) FROM contributor_event_sequences")
        first = first[0][0] or 1
        capture(self.store, *map(event, range(first, first + count)))
        self.uploader.upload_all(WALLET)

    def resolve(self, first, last):
        result = self.uploader.resolver(WALLET, "one").resolve(
            sequence_start=first, sequence_end=last
        )
        return result.confirmed_through, result.blocked_reason

    def attest(self, sequence, **claims):
        ((event_id, proof),) = rows(
            self.store,
            "SELECT event_id, canonical_proof_bytes FROM contributor_rejection_proofs"
            " WHERE instance_sequence = ?",
            sequence,
        )
        attestation = self.service.attestation(canonical(json.loads(proof)["receipt"]))
        self.trust.recover_compacted_rejection(
            event_id=event_id, replacement_attestation=attestation | claims
        )


@pytest.fixture
def client(uploader, service):
    return Client(uploader, service)


# --- the verifiers ----------------------------------------------------------------------


def change_event(client, item):
    write(client.store, "UPDATE contributor_events SET payload_sha256 = ?", "0" * 64)


def remove_event(client, item):
    write(client.store, "DELETE FROM contributor_events")


def remove_keys(client, item):
    write(client.store, "DELETE FROM ambrecott_keys")


def revoke_key(client, item):
    client.install(("a", "revoked"))


def in_receipt(**members):
    return lambda client, item: item["rejection_proof"]["receipt"].update(members)


def in_item(**members):
    return lambda client, item: item.update(members)


NO_BINDING = "signed rejection status item has no exact local binding"
NOT_VERIFIED = "signed rejection proof verification failed"


@pytest.mark.parametrize(
    "change, message",
    [
        (change_event, "signed rejection status item mismatches its local event"),
        (in_item(event_id=None), "signed rejection status item mismatches its local event"),
        (remove_event, "signed rejection has no matching immutable local event"),
        (in_item(instance_sequence=2**63), "no matching immutable local event"),
        (in_item(instance_sequence="1"), NO_BINDING),
        (in_item(rejection_proof={}), NO_BINDING),
        (in_item(rejection_proof=[]), NO_BINDING),
        (in_item(rejection_receipt_id="other"), NOT_VERIFIED),
        (in_receipt(rejection_code="other"), NOT_VERIFIED),
        (in_receipt(signature_b64url="A" * 86), NOT_VERIFIED),
        (revoke_key, NOT_VERIFIED),
        (remove_keys, "receipt signing key is unknown in the claimed manifest"),
    ],
)
def test_changed_facts(client, change, message):
    capture(client.store, event(1))
    ((envelope,),) = rows(client.store, "SELECT final_envelope_bytes FROM contributor_events")
    item = rejected_item(envelope, client.signing, "a")

    def verify():
        return belvassor.verify_rejected_status_item_against_local_event(
            repository=client.store, item=item, trust_store=client.trust
        )

    def verify_in_transaction():
        return client.store._run_contributor_transaction(
            lambda cursor, dialect: belvassor.verify_rejected_status_item_in_transaction(
                cursor, dialect, item
            )
        )

    assert verify() == verify_in_transaction()
    assert verify().instance_sequence == 1
    change(client, item)
    for check in (verify, verify_in_transaction):
        with pytest.raises(RejectionProofVerificationError, match=message):
            check()


def test_only_the_stored_chain_is_asked(client):
    with pytest.raises(RejectionProofVerificationError, match=NOT_VERIFIED) as caught:
        belvassor.verify_signed_rejection_proof(proof={}, local_binding={}, trust_store=object())
    assert str(caught.value.__cause__) == "trust_store must be ReceiptTrustStore"


# --- the chain of manifests -------------------------------------------------------------


def test_lookups(client):
    client.install(("a", "revoked"))
    client.install()
    trust = client.trust
    in_transaction = client.store._run_contributor_transaction

    def answers(view):
        return [
            view.latest_manifest_version(),
            view.key_at(1, "a").state,
            view.latest_key("a").manifest_version,
            view.revocation_transition("a").manifest_version,
        ]

    def ask_view(cursor, dialect):
        return answers(belvassor._CursorReceiptTrustStore(cursor, dialect))

    assert answers(trust) == in_transaction(ask_view) == [3, "active", 3, 2]
    for miss in (4, 2**63, 2**64 - 1):
        with pytest.raises(RejectionProofVerificationError, match="unknown in the claimed"):
            trust.key_at(miss, "a")
    with pytest.raises(RejectionProofVerificationError, match="unknown in the claimed"):
        trust.latest_key("a\0")
    with pytest.raises(RejectionProofVerificationError, match="no immutable revocation"):
        trust.revocation_transition("b")


def test_a_stored_key_is_read_as_it_is():
    values = (1, "a", "Ed25519", "active", b"k" * 32, "from", "to", None, None, None)
    names = [field.name for field in dataclasses.fields(ambrecott.TrustKey)]
    key = ambrecott.TrustKey(*values)
    read = belvassor._trust_key_from_row
    assert read(values) == read(dict(zip(names, values, strict=True))) == key
    assert read((*values[:4], memoryview(b"k" * 32), *values[5:])) == key
    for no_bytes in (5, None, "k" * 32):
        with pytest.raises(TypeError):
            read((*values[:4], no_bytes, *values[5:]))


def other_root(signing, manifest):
    return signing.sign_manifest(manifest, by=SigningService().root)


DETACHED = "receipt trust manifest is rollback, skipped, or detached"


@pytest.mark.parametrize(
    "change, message",
    [
        ({"manifest_version": 1, "previous_manifest_sha256": None}, DETACHED),
        ({"manifest_version": 4}, DETACHED),
        ({"previous_manifest_sha256": "0" * 64}, DETACHED),
        ({"more": 1}, "receipt trust manifest signature or encoding is invalid"),
        (other_root, "receipt trust manifest signature or encoding is invalid"),
        ("remove", "receipt trust manifest removed historical key material"),
        ("retired", "receipt trust key state moved backward"),
    ],
)
def test_refused_manifests_change_nothing(client, change, message):
    client.install(("a", "revoked"))
    signing = client.signing
    if change == "remove":
        del signing.entries["a"]
    elif change == "retired":
        signing.set_key("a", "retired")
    if callable(change):
        manifest = change(signing, signing.manifest())
    else:
        manifest = signing.sign_manifest(
            signing.manifest(**(change if isinstance(change, dict) else {}))
        )
    with pytest.raises(RejectionTrustManifestError, match=message):
        client.install_again(manifest)
    assert rows(client.store, "SELECT COUNT(*) FROM ambrecott_keys") == [(4,)]
    client.install_again(signing.manifests[-1])
    assert client.trust.latest_manifest_version() == 2


def test_two_processes_install_the_same_manifest(place, client):
    context = get_context("fork")
    ready = context.Barrier(2)
    manifest, signature = client.signing.publish()

    def install():
        store = open_store(*place.arguments)
        ready.wait(60)
        belvassor.ReceiptTrustStore(repository=store).install_manifest(
            canonical_manifest_bytes=manifest, root_signature=signature
        )
        store.close()

    processes = [context.Process(target=install) for _ in range(2)]
    for process in processes:
        process.start()
    for process in processes:
        process.join(60)
    assert [process.exitcode for process in processes] == [0, 0]
    versions = "SELECT manifest_version FROM ambrecott_manifests ORDER BY 1"
    assert rows(client.store, versions) == [(1,), (2,)]


# --- keys change ------------------------------------------------------------------------


def test_a_lane_goes_on_after_a_revocation(client):
    client.deliver(4, {2: "a", 3: "a"})
    assert client.resolve(1, 4) == (4, None)
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install(("a", "revoked"))
    with pytest.raises(RejectionTrustManifestError, match=UNHEALTHY):
        client.trust.check_health()
    blocks = "SELECT earliest_quarantined_sequence FROM contributor_rejection_trust_blocks"
    assert rows(client.store, blocks) == [(2,)]

    client.deliver(6, {9: "b"})
    assert client.resolve(5, 7) == (4, "security_quarantine")
    assert client.resolve(8, 10) == (7, "security_quarantine")
    client.attest(2)
    assert rows(client.store, blocks) == [(3,)]
    assert client.resolve(5, 7) == (4, None)  # still set aside
    client.attest(3)
    assert rows(client.store, blocks) == []
    assert belvassor.original_wallet_lanes(client.store) == (WALLET,)
    assert client.resolve(5, 7) == (7, None)
    assert client.resolve(8, 10) == (10, None)
    client.trust.check_health()
    client.install_again(client.signing.manifests[-1])

    # With the next manifest the attestations are those of a former one.
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install()
    client.uploader.update_trust()
    client.trust.check_health()


def test_a_damaged_proof_stops_no_keys(client):
    client.deliver(4, {1: "a", 2: "a", 3: "a", 4: "b"})
    assert client.resolve(1, 4) == (4, None)
    damage = "UPDATE contributor_rejection_proofs SET {} WHERE instance_sequence = ?"
    write(client.store, damage.format("canonical_proof_bytes = 'text'"), 1)  # in SQLite, no bytes
    write(client.store, damage.format("payload_sha256 = 'x'"), 2)
    write(client.store, damage.format("canonical_proof_bytes = ?"), b"[" * 100_000, 3)
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install()
    assert client.trust.latest_manifest_version() == 2
    states = "SELECT trust_state FROM contributor_rejection_proofs ORDER BY instance_sequence"
    assert rows(client.store, states) == [("quarantined",)] * 3 + [("verified",)]


def test_each_lane_is_blocked_by_itself(client):
    for instance, rejected in (("one", [1]), ("two", [3, 4]), ("three", [2])):
        client.service.rejecting_key = dict.fromkeys(rejected, "a").get
        capture(client.store, *(event(n, instance=instance) for n in range(4)))
        client.uploader.upload_all(WALLET)
        client.uploader.resolver(WALLET, instance).resolve(sequence_start=1, sequence_end=4)
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install(("a", "revoked"))

    columns = "instance_id, earliest_quarantined_sequence"
    blocks = f"SELECT {columns} FROM contributor_rejection_trust_blocks"
    assert sorted(rows(client.store, blocks)) == [("one", 1), ("three", 2), ("two", 3)]
    client.attest(2)
    assert sorted(rows(client.store, blocks)) == [("one", 1), ("two", 3)]
    client.attest(3)
    assert sorted(rows(client.store, blocks)) == [("one", 1), ("two", 4)]
    client.attest(4)
    assert sorted(rows(client.store, blocks)) == [("one", 1)]


def test_an_attestation_uses_a_replaced_rebuild(client, monkeypatch):
    client.deliver(1, {1: "a"})
    client.resolve(1, 1)
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install(("a", "revoked"))
    calls = []

    def rebuild(cursor, *, dialect, manifest_version):
        calls.append(manifest_version)

    monkeypatch.setattr(belvassor, "_rebuild_rejection_trust_blocks", rebuild)
    client.attest(1)
    assert calls == [2]


def test_a_replaced_reconciliation_is_used(client, monkeypatch):
    calls = []

    def reconcile(cursor, *, dialect, manifest_version):
        calls.append(manifest_version)
        return 0, 1

    monkeypatch.setattr(belvassor, "_reconcile_receipt_trust_state", reconcile)
    with pytest.raises(RejectionTrustManifestError, match=KEPT):
        client.install()
    assert calls == [2]


def test_a_handler_breaks_off_an_installation(client, monkeypatch, raise_by_signal):
    client.deliver(1, {1: "a"})
    client.resolve(1, 1)
    with monkeypatch.context() as patch:
        check = belvassor._canonical_verify_signed_rejection_proof
        calls = [raise_by_signal]

        def interrupted_check(**arguments):
            if calls:
                calls.pop()()
            return check(**arguments)

        patch.setattr(belvassor, "_canonical_verify_signed_rejection_proof", interrupted_check)
        with pytest.raises(TimeoutError):
            client.install()
    assert client.trust.latest_manifest_version() == 1
    install_latest(client)
    assert client.trust.latest_manifest_version() == 2


def test_a_refused_attestation_changes_nothing(client):
    client.deliver(1, {1: "a"})
    client.resolve(1, 1)
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install(("a", "revoked"))
    proofs = "SELECT * FROM contributor_rejection_proofs"
    before = rows(client.store, proofs)
    with pytest.raises(RejectionProofVerificationError, match=NOT_VERIFIED):
        client.attest(1, rejection_code="other")
    with pytest.raises(RejectionProofVerificationError, match="does not exist"):
        client.trust.recover_compacted_rejection(event_id="x", replacement_attestation={})
    with pytest.raises(TypeError, match="replacement_attestation must be an object"):
        client.trust.recover_compacted_rejection(event_id="x", replacement_attestation=[])
    assert rows(client.store, proofs) == before
    client.attest(1)
    client.trust.check_health()


def reject_twice(client):
    """Captured again after its compaction, an event has another number and another proof."""
    for sequence in (1, 2):
        client.service.rejecting_key = {sequence: "a"}.get
        capture(client.store, event("same"))
        client.uploader.upload_all(WALLET)
        assert client.resolve(sequence, sequence) == (sequence, None)


def test_an_event_may_be_rejected_twice(client):
    reject_twice(client)
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install(("a", "revoked"))
    client.attest(2)
    states = "SELECT instance_sequence, trust_state FROM contributor_rejection_proofs ORDER BY 1"
    assert rows(client.store, states) == [(1, "quarantined"), (2, "verified")]
    client.attest(1)
    client.trust.check_health()


def test_a_table_with_one_proof_for_each_event_keeps_the_first(client):
    write(client.store, "CREATE UNIQUE INDEX one_each ON contributor_rejection_proofs (event_id)")
    reject_twice(client)
    proofs = "SELECT instance_sequence, trust_state FROM contributor_rejection_proofs"
    assert rows(client.store, proofs) == [(1, "verified")]


def test_a_rejection_under_a_key_that_is_still_unknown(client):
    """Two of them in one part: the first one that is trusted opens it again."""
    client.signing.set_key("c")
    manifest = client.signing.publish()
    client.deliver(3, {1: "c", 3: "c"})
    assert client.resolve(1, 3) == (0, "security_quarantine")
    with pytest.raises(RejectionTrustManifestError, match=KEPT):
        client.install_again(manifest)
    assert client.resolve(1, 3) == (3, None)
    client.install_again(manifest)
    client.trust.check_health()


def test_a_key_comes_after_an_installation_that_did_not_help(client):
    client.signing.set_key("c")
    manifest = client.signing.publish()
    client.deliver(3, {1: "c"})
    assert client.resolve(1, 3) == (0, "security_quarantine")
    with pytest.raises(RejectionTrustManifestError, match=KEPT):
        client.install_again(client.signing.manifests[-2])
    client.install_again(manifest)
    client.trust.check_health()
    assert client.resolve(1, 3) == (3, None)


def test_a_key_is_revoked_while_its_rejection_is_kept(client):
    """It was kept without an attestation; only a new answer brings one."""
    client.signing.set_key("c")
    client.deliver(4, {1: "a", 3: "b"})
    assert client.resolve(1, 2) == (2, None)
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install(("a", "revoked"))
    assert client.resolve(3, 4) == (2, "security_quarantine")
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install(("b", "revoked"))
    client.attest(1)
    assert client.resolve(3, 4) == (4, None)
    client.trust.check_health()


def test_a_rejection_that_arrives_again_after_compaction(client):
    """Without its event it can never be verified."""
    client.deliver(2, {2: "a"})
    assert client.resolve(1, 2) == (2, None)
    assert client.resolve(2, 2) == (1, "security_quarantine")
    client.install()
    client.trust.check_health()


@contextmanager
def changed_answers(client, change):
    """Changes the service's answers about events on their way, or returns others."""

    def request(path, body):
        answer = client.uploader.__class__.request(client.uploader, path, body)
        changed = change(answer) if path == "status" else None
        return answer if changed is None else changed

    client.uploader.request = request
    yield
    del client.uploader.request


def forged(**members):
    return lambda answer: answer["items"][0]["rejection_proof"]["receipt"].update(members)


def forged_before(**members):
    """Behind a rejection that is not believed, an item is not checked."""

    def change(answer):
        forged(rejection_code="other")(answer)
        answer["items"][1].update(members)

    return change


def install_latest(client):
    """As an uploader does, which goes on when evidence is left in doubt."""
    client.uploader.install(*client.signing.manifests[-1])


@pytest.mark.parametrize(
    "change",
    [
        lambda answer: {},
        lambda answer: {"schema_version": "contributor_delivery_status.v3"},
        forged(rejection_code="other"),
        forged(signing_key_id="b"),
        forged(signing_key_id="unknown"),
        lambda answer: answer["items"][0].update(event_id="unknown"),
        forged_before(instance_id="one\0"),
        forged_before(event_id=random.Random(1).randbytes(1300).hex()),
    ],
)
def test_one_altered_answer_stops_no_lane(client, change):
    client.deliver(2, {1: "a", 2: "a"})
    with changed_answers(client, change):
        assert client.resolve(1, 2)[1] == "security_quarantine"
    install_latest(client)
    assert belvassor.original_wallet_lanes(client.store) == (WALLET,)
    assert client.resolve(1, 2) == (2, None)
    client.trust.check_health()


def test_altered_answers_fill_no_disk(client):
    client.deliver(1, {1: "a"})
    for name in "abc":
        with changed_answers(
            client, lambda answer, name=name: answer["items"][0].update(event_id=name)
        ):
            client.resolve(1, 1)
        install_latest(client)
    kept = rows(client.store, "SELECT event_id FROM contributor_quarantined_rejections")
    assert kept == [("c",)]


def test_an_answer_that_names_another_event(client):
    """It does not replace what is kept of that event."""
    client.signing.set_key("c")
    manifest = client.signing.publish()
    client.deliver(2, {1: "c", 2: "c"})
    capture(client.store, event(1, instance="two"))
    client.uploader.upload_all(WALLET)
    assert client.resolve(1, 1) == (0, "security_quarantine")

    ((event_id,),) = rows(client.store, "SELECT event_id FROM contributor_quarantined_rejections")
    with changed_answers(client, lambda answer: answer["items"][0].update(event_id=event_id)):
        client.resolve(2, 2)
        client.uploader.resolver(WALLET, "two").resolve(sequence_start=1, sequence_end=1)
    client.install_again(manifest)
    assert client.resolve(1, 1) == (1, None)


def nested(depth):
    value = []
    for _ in range(depth):
        value = [value]
    return value


def is_too_deep(depth):
    try:
        belvassor._canonical_json_bytes(nested(depth))
    except RecursionError:
        return True
    return False


def resolve_as_deep_as_can_be_kept(client):
    depth = bisect_left(range(100_000), True, key=is_too_deep)
    while True:
        with changed_answers(client, forged(more=nested(depth))), suppress(RecursionError):
            return client.resolve(1, 1)
        depth -= 1  # inside the resolver there is less room


@pytest.mark.parametrize(
    "members", [{"keyset_manifest_version": 2**63}, {"signing_key_id": "a\0"}, "nested"]
)
def test_a_forged_rejection_stops_no_manifest(client, members):
    """It is kept before any signature can be checked."""
    client.deliver(1, {1: "a"})
    if members == "nested":
        result = resolve_as_deep_as_can_be_kept(client)
    else:
        with changed_answers(client, forged(**members)):
            result = client.resolve(1, 1)
    assert result == (0, "security_quarantine")
    with pytest.raises(RejectionTrustManifestError, match=KEPT):
        client.install()
    assert client.trust.latest_manifest_version() == 2


@pytest.mark.parametrize(
    "members",
    [
        {"event_id": "\0"},
        {"event_id": "\ud800"},
        {"event_id": random.Random(1).randbytes(5000).hex()},
        {"more": math.nan},
        {"more": nested(100_000)},
    ],
)
def test_an_answer_that_cannot_be_kept_is_asked_for_again(client, members):
    client.deliver(2, {1: "a", 2: "a"})
    with changed_answers(client, forged_before(**members)):
        try:
            client.resolve(1, 2)
        except (ValueError, RecursionError):
            client.trust.check_health()
        else:
            assert client.store.dialect == "sqlite" and "event_id" in members  # it keeps any text
            install_latest(client)
    assert client.resolve(1, 2) == (2, None)


def test_a_rejection_that_is_too_long(client, monkeypatch):
    """It is never believed: a change of keys need not read it, nor has the disk to hold it."""
    client.deliver(1, {1: "a"})
    with changed_answers(client, forged(rejection_code="x" * 1_000_000)):
        client.resolve(1, 1)
    kept = "SELECT LENGTH(canonical_status_item_bytes) FROM contributor_quarantined_rejections"
    assert rows(client.store, kept) < [(100_000,)]
    read = []
    monkeypatch.setattr(belvassor, "_strict_json_object", read.append)
    with pytest.raises(RejectionTrustManifestError, match=KEPT):
        client.install()
    assert read == []


def test_ranges_overlap_and_are_set_aside_for_different_reasons(client):
    client.deliver(3, {1: "a", 3: "b"})
    assert client.resolve(1, 1) == (1, None)
    with pytest.raises(RejectionTrustManifestError, match=REVOKED):
        client.install(("a", "revoked"))
    client.uploader.verify_rejection = lambda item: 1 / 0
    assert client.resolve(2, 3) == (1, "security_quarantine")
    del client.uploader.verify_rejection
    assert client.resolve(3, 3) == (2, "security_quarantine")
    client.attest(1)
    assert client.resolve(2, 3) == (3, None)
    client.trust.check_health()


def test_an_event_that_the_service_never_took(client):
    """It is uploaded once the range around it is asked about again."""
    client.service.next_answers.append(lambda words: [words[0], "retryable"])
    capture(client.store, event(1), event(2))
    client.uploader.upload(client.uploader.claim(WALLET))
    with changed_answers(client, lambda answer: {}):
        client.resolve(1, 1)
        client.resolve(1, 2)
    install_latest(client)
    assert client.resolve(1, 2) == (1, "pending_or_gap")
    client.uploader.clock.seconds += 1
    client.uploader.upload_all(WALLET)
    assert client.resolve(1, 2) == (2, None)
