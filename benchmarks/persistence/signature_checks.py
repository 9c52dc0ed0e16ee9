"""What every check of a signed object costs at least, on this machine and at this moment."""

from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PublicKey
from persistence.plain_receipts import decoded


def signed_parts(signing, signed):
    """The key, signature and message of a receipt or an attestation."""
    return (
        signing.keys[signed["signing_key_id"]].public_key().public_bytes_raw(),
        decoded(signed["signature_b64url"], "signature"),
        decoded(signed["canonical_signed_bytes_b64url"], "message"),
    )


def check_signatures(parts):
    for key, signature, message in parts:
        Ed25519PublicKey.from_public_bytes(key).verify(signature, message)
