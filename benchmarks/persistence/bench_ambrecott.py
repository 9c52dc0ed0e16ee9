"""A long chain of key manifests, and a proof as it comes with a revoked key."""

from datetime import UTC, datetime

from comparison import compare
from persistence import plain_receipts as plain
from persistence.signature_checks import check_signatures, signed_parts
from securesystemslib.signer import CryptoSigner
from signing_service import SigningService, proof, rejected_event
from tuf.api.metadata import Metadata, Root
from tuf.ngclient._internal.trusted_metadata_set import EnvelopeType, TrustedMetadataSet

from quillmere.persistence import ambrecott as trust

MANIFESTS, KEYS = 50, 115


def long_chain():
    """In each manifest a key is revoked, until a third of them are."""
    service = SigningService()
    for number in range(KEYS):
        service.set_key(f"receipt-key-{number:04d}")
    for number in range(MANIFESTS):
        if 3 * number < KEYS:
            service.set_key(f"receipt-key-{3 * number:04d}", "revoked")
        service.publish()
    return service


def tuf_roots():
    """As many roots with as many keys, each signed by the same key."""
    signer = CryptoSigner.generate_ed25519()
    root = Root(expires=datetime(2100, 1, 1, tzinfo=UTC))
    root.add_key(signer.public_key, Root.type)
    for _ in range(KEYS - 1):
        key = CryptoSigner.generate_ed25519().public_key
        root.keys[key.keyid] = key
    roots = []
    for version in range(1, MANIFESTS + 1):
        root.version = version
        metadata = Metadata(root)
        metadata.sign(signer)
        roots.append(metadata.to_bytes())
    return roots


def update_roots(roots):
    trusted = TrustedMetadataSet(roots[0], EnvelopeType.METADATA)
    for root in roots[1:]:
        trusted.update_root(root)
    return trusted.root.version


chain = long_chain()
trust.RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL = chain.root_text
evidence = [trust.SignedTrustManifestEvidence(*manifest) for manifest in chain.manifests]


def snapshot():
    return trust.build_trust_snapshot(evidence, checkpoint=None)


title = f"trust view from {MANIFESTS} manifests of {KEYS} keys"
compare(
    title,
    snapshot,
    lambda: plain.Snapshot(chain.manifests, chain.root_text),
    same=lambda ours, theirs: str(list(ours.keys_by_version.values()))
    == str(list(theirs.keys.values())).replace("Key(", "TrustKey("),
    target=2,
)
roots = tuf_roots()
compare(
    title,
    lambda: snapshot().latest_manifest_version(),
    lambda: update_roots(roots),
    name="python-tuf with as many roots",
    target=1.5,
)

event = rejected_event()
receipt = chain.receipt(event, by="receipt-key-0000", keyset_manifest_version=1)
attestation = chain.attestation(receipt, by="receipt-key-0001")
raw = proof(receipt, attestation)
view = snapshot()
signed = [signed_parts(chain, one) for one in (receipt, attestation)]
compare(
    "proof with attestation",
    lambda: trust.verify_signed_rejection_proof(proof=raw, local_binding=event, trust_store=view),
    lambda: check_signatures(signed),
    same=lambda verified, _: verified.replacement_attestation is not None,
    name="its two signature checks alone",
    target=1 / 2,
)
