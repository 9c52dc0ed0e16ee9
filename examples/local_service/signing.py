"""How the service signs: a root, signing keys, manifests that list them, receipts.

Every signed byte is built here, with the host's own encoder. The times are as made up as the rest.

Contributors take a manifest only if it names the one before, and lists all keys of that as they were.
A key may only be retired or revoked, and never comes back. Where some are revoked, another has to be
active, so add the new key in the same manifest. It has at most 32 KiB: some 80 revoked keys. After each
manifest, all that revoked keys have signed needs a new attestation.
"""

import base64
import hashlib
import json

from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PrivateKey

WINDOW = ("2024-01-01T00:00:00Z", "2030-01-01T00:00:00Z")
RECEIPT_DOMAIN = b"quillmere:contributor-rejection-receipt:v1\0"
ATTESTATION_DOMAIN = b"quillmere:contributor-replacement-attestation:v1\0"


def canonical(value):
    return json.dumps(value, sort_keys=True, separators=(",", ":"), ensure_ascii=False).encode()


def base64url(value):
    return base64.urlsafe_b64encode(value).decode().rstrip("=")


def sha256(value):
    return hashlib.sha256(value).hexdigest()


def public_text(key):
    return base64url(key.public_key().public_bytes_raw())


class SigningService:
    """Publishes one chain of manifests and signs for the keys that it lists.

    Claims that a caller names replace the usual ones, sound or not.
    """

    def __init__(self, root=None):
        self.root = root or Ed25519PrivateKey.generate()
        self.root_text = public_text(self.root)
        self.keys = {}  # name → private key
        self.entries = {}  # name → its entry in the next manifest
        self.manifests = []  # (canonical bytes, root signature)

    def set_key(self, name, state="active", *, window=WINDOW, **entry):
        """Lists a key in the manifests from the next one on, or changes its state."""
        # Made from the root, which is all that has to be kept.
        seed = hashlib.sha256(self.root.private_bytes_raw() + name.encode()).digest()
        key = self.keys[name] = Ed25519PrivateKey.from_private_bytes(seed)
        if state == "revoked":
            entry = {
                "revoked_at_utc": "2025-01-01T00:00:00Z",
                "revocation_reason": "stolen",
                "revocation_entry_sha256": sha256(name.encode()),
            } | entry
        self.entries[name] = {
            "key_id": name,
            "algorithm": "Ed25519",
            "state": state,
            "public_key_b64url": public_text(key),
            "not_before_utc": window[0],
            "not_after_utc": window[1],
        } | entry

    def manifest(self, **members):
        """The next manifest, as an object."""
        previous = sha256(self.manifests[-1][0]) if self.manifests else None
        return {
            "manifest_version": len(self.manifests) + 1,
            "previous_manifest_sha256": previous,
            "keys": [dict(entry) for entry in self.entries.values()],
        } | members

    def sign_manifest(self, manifest, *, by=None):
        raw = manifest if isinstance(manifest, bytes) else canonical(manifest)
        return raw, (by or self.root).sign(raw)

    def publish(self):
        self.manifests.append(self.sign_manifest(self.manifest()))
        return self.manifests[-1]

    def _signed(self, domain, claims, by):
        message = domain + canonical(claims)
        return claims | {
            "canonical_signed_bytes_b64url": base64url(message),
            "signature_b64url": base64url(self.keys[by].sign(message)),
        }

    def receipt(self, event, *, by, **claims):
        """A signed rejection of an event, which is given by the nine values of its binding."""
        return self._signed(
            RECEIPT_DOMAIN,
            {
                "receipt_protocol_version": 1,
                "rejected_at_utc": "2024-06-01T12:00:00.000000Z",
                "signing_algorithm": "Ed25519",
                "signing_key_id": by,
                "keyset_manifest_version": len(self.manifests),
            }
            | event
            | claims,
            by,
        )

    def attestation(self, receipt, *, by, **claims):
        """What stands in for a receipt whose key is revoked in the newest manifest."""
        signer = receipt["signing_key_id"]
        revoked_in, entry = next(
            (version, key)
            for version, (raw, _) in enumerate(self.manifests, 1)
            for key in json.loads(raw)["keys"]
            if key["key_id"] == signer and key["state"] == "revoked"
        )
        same = (
            "wallet_address instance_id event_id payload_sha256 final_envelope_sha256"
            " instance_sequence rejection_code"
        )
        return self._signed(
            ATTESTATION_DOMAIN,
            {
                "attestation_protocol_version": 1,
                "original_receipt_sha256": sha256(canonical(receipt)),
                "original_rejection_receipt_id": receipt["rejection_receipt_id"],
                "original_signing_key_id": signer,
                "original_keyset_manifest_version": receipt["keyset_manifest_version"],
                "revocation_manifest_version": revoked_in,
                "revocation_entry_sha256": entry["revocation_entry_sha256"],
                "revocation_reason": entry["revocation_reason"],
                "rejection_result": "signed_rejected",
                "issued_at_utc": "2025-02-01T00:00:00.000000Z",
                "signing_algorithm": "Ed25519",
                "signing_key_id": by,
                "keyset_manifest_version": len(self.manifests),
            }
            | {name: receipt[name] for name in same.split()}
            | claims,
            by,
        )
