import sys

import pytest
from signing_service import canonical, proof, rejected_event

from quillmere.persistence import ambrecott as trust

Refused = trust.ReceiptTrustValidationError


@pytest.fixture
def receipt(service):
    service.set_key("A")
    service.set_key("B")
    service.publish()
    service.set_key("A", "revoked")
    service.publish()
    return service.receipt(rejected_event(), by="A", keyset_manifest_version=1)


@pytest.fixture
def attestation(service, receipt):
    return service.attestation(receipt, by="B")


def without(mapping, *names):
    return {name: value for name, value in mapping.items() if name not in names}


def claims_of(signed):
    return without(signed, "canonical_signed_bytes_b64url", "signature_b64url")


def signature_of(signed):
    return trust.decode_b64url(signed["signature_b64url"], "signature")


def test_a_signature_made_outside_is_bound_to_its_claims(receipt, attestation):
    written_loosely = {"wallet_address": receipt["wallet_address"].upper()}
    claims = trust.build_rejection_receipt_claims(
        **without(claims_of(receipt), "receipt_protocol_version", "signing_algorithm")
        | written_loosely
        | {"rejected_at_utc": "2024-06-01T12:00:00Z"}
    )
    assert list(claims) == list(trust.RECEIPT_CLAIM_FIELDS)
    assembled = trust.assemble_signed_rejection_proof(claims, signature=signature_of(receipt))
    assert trust.canonical_json_bytes(assembled) == proof(receipt)

    claims = trust.build_replacement_attestation_claims(
        **without(
            claims_of(attestation),
            "attestation_protocol_version",
            "rejection_result",
            "signing_algorithm",
        )
        | written_loosely
    )
    assert list(claims) == list(trust._ATTESTATION_CLAIM_FIELDS)
    assert attestation == trust.assemble_signed_replacement_attestation(
        claims, signature=signature_of(attestation)
    )


def test_what_cannot_be_assembled(receipt, attestation):
    for assemble, signed, name in [
        (trust.assemble_signed_rejection_proof, receipt, "receipt"),
        (trust.assemble_signed_replacement_attestation, attestation, "replacement attestation"),
    ]:
        for signature in (bytes(63), "a" * 64, bytearray(64)):
            with pytest.raises(Refused, match=f"^{name} signature must be 64 bytes$"):
                assemble(claims_of(signed), signature=signature)
            with pytest.raises(Refused, match="unknown members"):
                assemble(signed, signature=signature)


def test_proof_objects_are_bounded(receipt, monkeypatch):
    large = {"receipt": {**receipt, "x": ""}}
    large["receipt"]["x"] = "x" * (2**15 - len(canonical(large)))
    assert trust.parse_signed_rejection_proof(large) == large
    assert trust.parse_signed_rejection_proof(canonical(large)) == large
    large["receipt"]["x"] += "x"
    for given, message in [
        (large, "signed rejection proof exceeds 32 KiB"),
        (canonical(large), "strict JSON size is invalid"),
        ([], "signed rejection proof must be an object"),
        (bytearray(b"{}"), "signed rejection proof must be an object"),
    ]:
        with pytest.raises(Refused, match=message):
            trust.parse_signed_rejection_proof(given)
    monkeypatch.setattr(trust, "MAX_PROOF_BYTES", sys.maxsize)
    assert trust.parse_signed_rejection_proof(large) == large


# Each has two faults. The message names the one that is looked for first.
BAD_WALLET = {"wallet_address": "0x"}
BAD_HASH = {"payload_sha256": "A" * 64}
BAD_COUNT = {"instance_sequence": 0}
BAD_TEXT = {"event_id": ""}
BAD_ASCII = {"rejection_code": "é"}
BAD_ALGORITHM = {"signing_algorithm": "ed25519"}


@pytest.mark.parametrize(
    ("kind", "faults", "message"),
    [
        (
            "receipt",
            {"receipt_protocol_version": 2} | BAD_WALLET,
            "unsupported receipt protocol version",
        ),
        ("receipt", BAD_HASH | BAD_WALLET, "wallet_address is invalid"),
        ("receipt", BAD_HASH | BAD_TEXT, "event_id must be 1-256 UTF-8 bytes"),
        ("receipt", BAD_COUNT | BAD_HASH, "payload_sha256 must be 64 lowercase hex characters"),
        (
            "receipt",
            BAD_ASCII | BAD_COUNT,
            "instance_sequence must be a positive unsigned 64-bit integer",
        ),
        ("receipt", BAD_ALGORITHM | BAD_ASCII, "rejection_code must be printable ASCII"),
        (
            "receipt",
            {"rejected_at_utc": "now"} | BAD_ALGORITHM,
            "unsupported receipt signing algorithm",
        ),
        (
            "attestation",
            {"attestation_protocol_version": "1"} | BAD_HASH,
            "unsupported attestation protocol version",
        ),
        (
            "attestation",
            BAD_HASH | BAD_WALLET,
            "payload_sha256 must be 64 lowercase hex characters",
        ),
        ("attestation", BAD_TEXT | BAD_WALLET, "wallet_address is invalid"),
        ("attestation", BAD_TEXT | BAD_COUNT, "event_id must be 1-256 UTF-8 bytes"),
        (
            "attestation",
            BAD_ASCII | BAD_COUNT,
            "instance_sequence must be a positive unsigned 64-bit integer",
        ),
        (
            "attestation",
            {"rejection_result": "accepted"} | BAD_ASCII,
            "rejection_code must be printable ASCII",
        ),
        (
            "attestation",
            {"rejection_result": "accepted"} | BAD_ALGORITHM,
            "replacement result must be signed_rejected",
        ),
        (
            "attestation",
            {"issued_at_utc": "now"} | BAD_ALGORITHM,
            "unsupported attestation signing algorithm",
        ),
        ("binding", BAD_HASH | BAD_WALLET, "wallet_address is invalid"),
        ("binding", BAD_HASH | BAD_TEXT, "event_id must be 1-256 UTF-8 bytes"),
        ("binding", BAD_COUNT | BAD_HASH, "payload_sha256 must be 64 lowercase hex characters"),
        (
            "binding",
            BAD_COUNT | BAD_ASCII,
            "instance_sequence must be a positive unsigned 64-bit integer",
        ),
        ("binding", {"signing_key_id": "A"} | BAD_WALLET, "local rejection binding is not exact"),
    ],
)
def test_the_first_fault_decides(receipt, attestation, kind, faults, message):
    validate, claims = {
        "receipt": (trust.validate_receipt_claims, claims_of(receipt)),
        "attestation": (trust.validate_attestation_claims, claims_of(attestation)),
        "binding": (trust.validate_local_binding, rejected_event()),
    }[kind]
    assert validate(claims) == claims
    with pytest.raises(Refused) as error:
        validate(claims | faults)
    assert str(error.value) == message
