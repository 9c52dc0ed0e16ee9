"""What an attacker between the service and the contributor can, and cannot, make one believe."""

import re

import pytest
from signing_service import (
    ATTESTATION_DOMAIN,
    SigningService,
    base64url,
    canonical,
    proof,
    rejected_event,
    sha256,
)

from quillmere.persistence import ambrecott as trust

EVENT = rejected_event()
ROLLED_BACK = "receipt trust snapshot rolled back below its durable checkpoint"
DETACHED = "receipt trust manifest is rollback, skipped, or detached"
STALE = "replacement attestation manifest binding is stale"
NEEDED = "revoked receipt key requires replacement attestation"
NOT_REVOKED = "replacement attestation is invalid for non-revoked key"
FAILED = "signed rejection proof verification failed"
NOT_BY_ROOT = "receipt trust manifest signature is invalid"
BACKWARD = "receipt trust key state moved backward"
REMOVED = "receipt trust manifest removed historical key material"
MOVED = "replacement original/revocation binding fails"
NOT_CURRENT = "replacement attestation key is not current-active"
OUTSIDE_WINDOW = "signed time is outside original signing window"


@pytest.fixture
def chain(service):
    """A signs under manifest 1, retires in 2 and is revoked in 3; 4 adds C. B stays active."""
    service.set_key("A")
    service.set_key("B")
    service.publish()
    service.set_key("A", "retired")
    service.publish()
    service.set_key("A", "revoked")
    service.publish()
    service.set_key("C")
    service.publish()
    return service


@pytest.fixture
def receipt(chain):
    return chain.receipt(EVENT, by="A", keyset_manifest_version=1)


def view(manifests, checkpoint=None):
    evidence = [trust.SignedTrustManifestEvidence(*manifest) for manifest in manifests]
    return trust.build_trust_snapshot(evidence, checkpoint=checkpoint)


def answer(given, manifests, event=EVENT):
    """The verified attestation or none, or the text of the refusal."""
    try:
        verified = trust.verify_signed_rejection_proof(
            proof=given, local_binding=event, trust_store=view(manifests)
        )
    except trust.ReceiptTrustValidationError as error:
        return str(error)
    assert verified.rejection_receipt_id == event["rejection_receipt_id"]
    assert verified.instance_sequence == event["instance_sequence"]
    return verified.replacement_attestation


def test_the_life_of_a_key(chain, receipt):
    def attested(version):
        attestation = chain.attestation(receipt, by="B", keyset_manifest_version=version)
        return proof(receipt, attestation)

    for newest, alone, with_that_for_3 in [
        (1, None, NOT_REVOKED),
        (2, None, NOT_REVOKED),
        (3, NEEDED, trust.VerifiedReplacementAttestation("B", 3, EVENT["rejection_receipt_id"])),
        (4, NEEDED, STALE),
    ]:
        manifests = chain.manifests[:newest]
        assert answer(proof(receipt), manifests) == alone
        assert answer(attested(3), manifests) == with_that_for_3
    assert answer(attested(4), chain.manifests).keyset_manifest_version == 4


def test_chains_that_an_attacker_hands_out(chain):
    """By the names that The Update Framework has for attacks; some need the root's signature."""
    manifests = chain.manifests
    checkpoint = view(manifests).checkpoint
    by_a_listed_key = chain.sign_manifest(manifests[0][0], by=chain.keys["B"])
    former = {"manifest_version": 4, "previous_manifest_sha256": sha256(manifests[2][0])}
    beside = chain.sign_manifest(chain.manifest(**former, keys=chain.manifest()["keys"][:2]))
    far_ahead = chain.sign_manifest(chain.manifest(manifest_version=2**64 - 1))
    other = SigningService(chain.root)
    other.set_key("A")
    other.publish()
    other.publish()
    chain.set_key("A", "active")
    active_again = chain.sign_manifest(chain.manifest())
    del chain.entries["A"]
    without_a = chain.sign_manifest(chain.manifest())

    for attack, given, message in [
        ("arbitrary installation", [by_a_listed_key], NOT_BY_ROOT),
        ("rollback", manifests[:3], ROLLED_BACK),
        ("rollback", [*manifests[:3], beside], ROLLED_BACK),
        ("rollback", [*manifests, manifests[1]], DETACHED),
        ("fast-forward", [*manifests, far_ahead], DETACHED),
        ("mix-and-match", [manifests[0], other.manifests[1]], DETACHED),
        ("key compromise", [*manifests, active_again], BACKWARD),
        ("key compromise", [*manifests, without_a], REMOVED),
    ]:
        with pytest.raises(trust.ReceiptTrustValidationError) as error:
            view(given, checkpoint)
        assert str(error.value) == message, attack


def test_proofs_that_an_attacker_hands_out(chain, receipt):
    chain.set_key("D", window=("2024-01-01T00:00:00Z", "2024-02-01T00:00:00Z"))
    chain.publish()
    attestation = chain.attestation(receipt, by="B")
    by_a = chain.receipt(EVENT, by="A", rejected_at_utc="2024-05-01T00:00:00.000000Z")
    by_b = chain.receipt(EVENT, by="B")
    claims = {name: by_b[name] for name in trust.RECEIPT_CLAIM_FIELDS}
    other_domain = base64url(chain.keys["B"].sign(ATTESTATION_DOMAIN + canonical(claims)))
    elsewhere = chain.receipt(EVENT | {"event_id": "event of another machine"}, by="B")

    for attack, given, message in [
        ("mix-and-match", proof(by_a, attestation), MOVED),
        ("mix-and-match", proof(by_b | {"signature_b64url": other_domain}), FAILED),
        ("key compromise", proof(by_a), NEEDED),
        ("key compromise", proof(by_a, chain.attestation(by_a, by="A")), NOT_CURRENT),
        ("key compromise", proof(chain.receipt(EVENT, by="D")), OUTSIDE_WINDOW),
        ("wrong installation", proof(elsewhere), "receipt does not match local event_id"),
        ("endless data", bytes(2**15 + 1), "strict JSON size is invalid"),
    ]:
        assert answer(given, chain.manifests) == message, attack
    # An indefinite freeze: the attestation is ahead of what the victim knows.
    assert answer(proof(receipt, attestation), chain.manifests[:3]) == STALE
    with pytest.raises(RecursionError):
        answer(b"[" * 2**15, chain.manifests)


def test_a_receipt_that_was_written_anew_on_its_way(chain):
    """The service attests it as it knows it, or as it came."""
    receipt = chain.receipt(EVENT, by="A", keyset_manifest_version=1)
    for written in [
        {"wallet_address": EVENT["wallet_address"].upper().replace("X", "x")},
        {"rejected_at_utc": receipt["rejected_at_utc"].replace(".000000", "")},
    ]:
        for attested in (receipt, receipt | written):
            attestation = chain.attestation(
                attested, by="B", wallet_address=EVENT["wallet_address"]
            )
            verified = answer(proof(receipt | written, attestation), chain.manifests)
            assert verified == trust.VerifiedReplacementAttestation(
                "B", 4, EVENT["rejection_receipt_id"]
            )


def test_no_byte_of_a_proof_is_loose(chain, receipt):
    """But the letters of both wallets, which may be written in either case."""
    attestation = chain.attestation(receipt, by="B")
    raw = proof(receipt, attestation)
    trusted = view(chain.manifests)
    accepted = set()
    for at in range(len(raw)):
        for bit in (0x01, 0x20):
            damaged = bytearray(raw)
            damaged[at] ^= bit
            try:
                trust.verify_signed_rejection_proof(
                    proof=bytes(damaged), local_binding=EVENT, trust_store=trusted
                )
            except trust.ReceiptTrustValidationError:
                continue
            accepted.add(at)
    wallet = EVENT["wallet_address"]
    starts = [found.start() for found in re.finditer(wallet.encode(), raw)]
    assert accepted == {
        start + at for start in starts for at, digit in enumerate(wallet) if digit.isalpha()
    }


def test_no_byte_of_a_manifest_is_loose(chain):
    raw, signature = chain.manifests[-1]
    for at in range(0, len(raw)):
        for bit in (0x01, 0x20):
            damaged = bytearray(raw)
            damaged[at] ^= bit
            with pytest.raises(trust.ReceiptTrustValidationError):
                trust.verify_release_manifest(bytes(damaged), signature)
