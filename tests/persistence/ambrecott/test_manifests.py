import json
import random
from dataclasses import astuple

import pytest
from persistence import plain_receipts as plain
from signing_service import canonical, sha256

from quillmere.persistence import ambrecott as trust

Refused = trust.ReceiptTrustValidationError


def snapshot(manifests, checkpoint=None):
    evidence = [trust.SignedTrustManifestEvidence(*manifest) for manifest in manifests]
    return trust.build_trust_snapshot(evidence, checkpoint=checkpoint)


def change_key(**members):
    return lambda manifest: manifest["keys"][1].update(members)


def drop(*names):
    return lambda manifest: [manifest["keys"][1].pop(name) for name in names]


SHA256 = " must be 64 lowercase hex characters"
UNKNOWN = "manifest key has unknown or missing members"
BOUNDED = "manifest keys must be a bounded non-empty list"
WINDOW = "revocation instant is outside the immutable key window"

FAULTS = [
    (lambda m: m.update(x=1), "manifest has unknown members"),
    (
        lambda m: m.update(manifest_version=True),
        "manifest_version must be a positive unsigned 64-bit integer",
    ),
    (lambda m: m.update(previous_manifest_sha256="A" * 64), "previous_manifest_sha256" + SHA256),
    (lambda m: m.update(keys={}), BOUNDED),
    (lambda m: m.update(keys=[]), BOUNDED),
    (lambda m: m.update(keys=[0] * 257), BOUNDED),
    (lambda m: m.update(keys=[0] * 256), "manifest key must be an object"),
    (lambda m: m["keys"].pop(0), "a manifest with revoked keys requires a current active key"),
    (drop("revocation_reason"), UNKNOWN),
    (change_key(state="retired"), UNKNOWN),
    (change_key(key_id=""), "key_id must be 1-256 UTF-8 bytes"),
    (change_key(key_id="A", algorithm=""), "manifest key IDs must be unique"),
    (change_key(algorithm="ed25519", public_key_b64url=""), "manifest algorithm is unsupported"),
    (change_key(public_key_b64url="A" * 42), "manifest Ed25519 key must be 32 bytes"),
    (
        change_key(public_key_b64url="A" * 42 + "B"),
        "manifest public key is not canonical base64url",
    ),
    (change_key(not_before_utc="2024-01-01"), "timestamp must be canonical UTC RFC3339"),
    (change_key(not_after_utc="2024-01-01T00:00:00.0000009Z"), "manifest signing window is empty"),
    (change_key(revoked_at_utc="2030-01-01T00:00:00.000001Z"), WINDOW),
    (change_key(revoked_at_utc="2023-12-31T23:59:59.999999Z"), WINDOW),
    (change_key(revocation_reason="x" * 257), "revocation_reason must be 1-256 UTF-8 bytes"),
    (change_key(revocation_entry_sha256=None), "revocation_entry_sha256" + SHA256),
]


@pytest.mark.parametrize(("damage", "message"), FAULTS)
def test_faulty_manifests_are_refused(service, damage, message):
    """By themselves, and behind a sound one."""
    service.set_key("A")
    service.set_key("B", "revoked")
    service.publish()
    manifest = service.manifest()
    damage(manifest)
    with pytest.raises(Refused) as error:
        trust.parse_manifest(canonical(manifest))
    assert str(error.value) == message
    with pytest.raises(Refused) as error:
        snapshot([*service.manifests, service.sign_manifest(manifest)])
    assert str(error.value) == message


def test_keys_in_unknown_states(service):
    service.set_key("A")
    for state in ("Active", ["active"], None):
        service.set_key("B", state)
        with pytest.raises(Refused, match="^manifest key state is unsupported$"):
            trust.parse_manifest(canonical(service.manifest()))


def test_only_the_canonical_text_is_a_manifest(service):
    service.set_key("é")
    manifest = service.manifest()
    parsed = trust.parse_manifest(canonical(manifest))
    assert parsed == plain.parse_manifest(canonical(manifest))
    for raw in [
        json.dumps(manifest, sort_keys=True, ensure_ascii=False).encode(),
        json.dumps(manifest, separators=(",", ":"), ensure_ascii=False).encode(),
        json.dumps(manifest, separators=(",", ":"), sort_keys=True).encode(),
        canonical(manifest) + b"\n",
    ]:
        with pytest.raises(Refused, match="^manifest bytes are not canonical JSON$"):
            snapshot([service.sign_manifest(raw)])


def test_the_root_signature_comes_first(service):
    service.set_key("A")
    raw, signature = service.publish()
    invalid = "receipt trust manifest signature is invalid"
    for given, message in [
        ((raw, signature[:-1]), "root signature must be 64 bytes"),
        ((raw, bytearray(signature)), "root signature must be 64 bytes"),
        ((b"no JSON", signature), invalid),
        ((None, signature), invalid),
        (service.sign_manifest(raw, by=service.keys["A"]), invalid),
    ]:
        with pytest.raises(Refused, match=f"^{message}$"):
            trust.verify_release_manifest(*given)


def test_the_pinned_root_is_read_at_every_use(service, monkeypatch):
    service.set_key("A")
    manifest = service.publish()
    monkeypatch.undo()
    for root, message in [
        (trust.RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL, "manifest signature is invalid"),
        ("AA", "release-pinned Ed25519 root public key is invalid"),
        ("=", "release-pinned receipt root must be unpadded base64url"),
    ]:
        monkeypatch.setattr(trust, "RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL", root)
        with pytest.raises(Refused, match=message):
            trust.verify_release_manifest(*manifest)


def test_a_full_manifest(service, monkeypatch):
    """The bound of 32 KiB leaves no room for 256 keys."""
    monkeypatch.setattr(trust, "MAX_MANIFEST_BYTES", 2**17)
    for number in range(256):
        service.set_key(str(number))
    service.publish()
    service.publish()
    assert len(snapshot(service.manifests).keys_by_version) == 512


def test_a_snapshot_answers_for_the_whole_chain(service):
    service.set_key("A")
    service.publish()
    service.set_key("B")
    service.publish()
    service.set_key("A", "revoked")
    service.publish()
    service.set_key("C", "retired")
    service.publish()
    view = snapshot(service.manifests)

    model = plain.Snapshot(service.manifests, service.root_text)
    assert list(map(astuple, view.keys_by_version.values())) == list(
        map(astuple, model.keys.values())
    )
    assert view.checkpoint == trust.TrustCheckpoint(4, sha256(service.manifests[-1][0]))
    assert view.latest_manifest_version() == 4
    assert view.revocation_transition("A") is view.key_at(3, "A")
    assert view.latest_key("A") is view.key_at(4, "A")
    for ask, message in [
        (lambda: view.key_at(1, "B"), "receipt signing key is unknown in the claimed manifest"),
        (lambda: view.latest_key("D"), "receipt signing key is absent from current trust"),
        (
            lambda: view.revocation_transition("B"),
            "receipt key has no immutable revocation transition",
        ),
    ]:
        with pytest.raises(Refused, match=f"^{message}$") as error:
            ask()
        assert isinstance(error.value.__cause__, KeyError)


@pytest.mark.parametrize(
    ("former", "entry", "message"),
    [
        (
            "active",
            {"window": ("2024-01-01T00:00:00Z", "2031-01-01T00:00:00Z")},
            "receipt trust manifest changed immutable key binding",
        ),
        (
            "active",
            {"public_key_b64url": "A" * 43},
            "receipt trust manifest changed immutable key binding",
        ),
        ("retired", {"state": "active"}, "receipt trust key state moved backward"),
        ("revoked", {"state": "retired"}, "receipt trust key state moved backward"),
        (
            "revoked",
            {"state": "revoked", "revocation_reason": "lost"},
            "receipt trust manifest changed immutable revocation binding",
        ),
        ("active", None, "receipt trust manifest removed historical key material"),
        ("active", {"state": "revoked"}, None),
    ],
)
def test_what_a_manifest_may_change(service, former, entry, message):
    service.set_key("A", former)
    service.set_key("B")
    service.publish()
    service.entries = dict(reversed(service.entries.items()))  # the order is free
    service.publish()
    if entry is None:
        del service.entries["A"]
    else:
        service.set_key("A", **entry)
    service.publish()
    if message is None:
        assert snapshot(service.manifests).latest_key("A").state == "revoked"
        return
    with pytest.raises(Refused, match=f"^{message}$"):
        snapshot(service.manifests)


def publish_randomly(service, rng):
    """A chain that mostly changes what it may, and sometimes something else."""
    service.entries, service.manifests = {}, []
    service.set_key("always active")
    for _ in range(rng.randrange(1, 6)):
        for name in rng.sample(["a", 'b"', "é", "},{"], rng.randrange(3)):
            entry = service.entries.get(name, {"state": "active"})
            later = plain.STATES[plain.STATES.index(entry["state"]) :]
            service.set_key(name, rng.choice(later if rng.random() < 0.95 else plain.STATES))
        entries = list(service.entries.items())
        if rng.random() < 0.05:
            rng.choice(entries)[1]["not_before_utc"] = rng.choice(["2025-01-01T00:00:00Z", ""])
        if rng.random() < 0.1:
            rng.shuffle(entries)
        if rng.random() < 0.05:
            entries = entries[:-1] or entries
        service.entries = dict(entries)
        service.publish()


def test_random_chains_agree_with_the_plain_program(service):
    def answer(keys):
        try:
            return [astuple(key) for key in keys().values()]
        except (Refused, plain.Refused) as error:
            return str(error)

    rng = random.Random(3)
    refusals = set()
    for _ in range(300):
        publish_randomly(service, rng)
        ours = answer(lambda: snapshot(service.manifests).keys_by_version)
        assert ours == answer(lambda: plain.Snapshot(service.manifests, service.root_text).keys)
        if isinstance(ours, str):
            refusals.add(ours)
    assert len(refusals) > 3


def test_evidence_of_another_kind(service):
    service.set_key("A")
    for evidence, message in [
        ([], "receipt trust chain is empty"),
        ([service.publish()], "receipt trust evidence type is invalid"),
    ]:
        with pytest.raises(Refused, match=message):
            trust.build_trust_snapshot(evidence, checkpoint=None)
