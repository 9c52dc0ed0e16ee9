"""Reading a chain of key manifests, as a plain Python program.

The benchmark measures the compiled module against it, and the tests compare its answers to
mutated manifests.
"""

import base64
import hashlib
import json
import re
from dataclasses import dataclass
from datetime import datetime

from cryptography.exceptions import InvalidSignature
from cryptography.hazmat.primitives.asymmetric.ed25519 import Ed25519PublicKey

MAX_BYTES = 32 * 1024
MAX_DECODED_BYTES = 8 * 1024
HASH = re.compile(r"[0-9a-f]{64}")
ASCII = re.compile(r"[\x20-\x7e]+")
BASE64URL = re.compile(r"[A-Za-z0-9_-]+")
UTC = re.compile(r"\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d{1,9})?Z")
STATES = ("active", "retired", "revoked")

KEY = {"key_id", "algorithm", "state", "public_key_b64url", "not_before_utc", "not_after_utc"}
IMMUTABLE = ("algorithm", "public_key", "not_before_utc", "not_after_utc")
REVOCATION = ("revoked_at_utc", "revocation_reason", "revocation_entry_sha256")


@dataclass(frozen=True, slots=True)
class Key:
    manifest_version: int
    key_id: str
    algorithm: str
    state: str
    public_key: bytes
    not_before_utc: str
    not_after_utc: str
    revoked_at_utc: str | None = None
    revocation_reason: str | None = None
    revocation_entry_sha256: str | None = None


class Refused(ValueError):
    pass


def require(holds, message):
    if not holds:
        raise Refused(message)


def canonical(value):
    try:
        return json.dumps(
            value, sort_keys=True, separators=(",", ":"), ensure_ascii=False, allow_nan=False
        ).encode()
    except (TypeError, ValueError) as error:
        raise Refused("value is not canonical-JSON encodable") from error


def strict_object(raw, maximum=MAX_BYTES):
    def pairs(values):
        members = {}
        for name, value in values:
            require(name not in members, "JSON object contains duplicate keys")
            members[name] = value
        return members

    def constant(token):
        raise Refused("invalid JSON constant " + token)

    require(isinstance(raw, bytes) and 0 < len(raw) <= maximum, "strict JSON size is invalid")
    try:
        value = json.loads(raw.decode(), object_pairs_hook=pairs, parse_constant=constant)
    except (UnicodeDecodeError, json.JSONDecodeError) as error:
        raise Refused("value is not strict UTF-8 JSON") from error
    require(isinstance(value, dict), "JSON value must be an object")
    return value


def utf8(value, name):
    require(isinstance(value, str), name + " must be a string")
    require(1 <= len(value.encode()) <= 256, name + " must be 1-256 UTF-8 bytes")
    return value


def ascii_text(value, name):
    require(isinstance(value, str) and ASCII.fullmatch(value), name + " must be printable ASCII")
    require(len(value) <= 128, name + " must be 1-128 ASCII bytes")
    return value


def sha256(value, name):
    require(
        isinstance(value, str) and HASH.fullmatch(value),
        name + " must be 64 lowercase hex characters",
    )
    return value


def count(value, name):
    require(
        type(value) is int and 1 <= value < 2**64,
        name + " must be a positive unsigned 64-bit integer",
    )
    return value


def instant(value):
    require(
        isinstance(value, str) and UTC.fullmatch(value), "timestamp must be canonical UTC RFC3339"
    )
    try:
        return datetime.fromisoformat(value[:-1] + "+00:00")
    except ValueError as error:
        raise Refused("timestamp is invalid") from error


def utc(value, name):
    require(
        isinstance(value, str) and len(value.encode()) <= 35,
        name + " must be a bounded UTC timestamp",
    )
    return instant(value).isoformat(timespec="microseconds").replace("+00:00", "Z")


def unpadded(value):
    return base64.urlsafe_b64encode(value).decode().rstrip("=")


def decoded(value, name):
    require(
        isinstance(value, str) and BASE64URL.fullmatch(value), name + " must be unpadded base64url"
    )
    try:
        result = base64.urlsafe_b64decode(value + "=" * (-len(value) % 4))
    except ValueError as error:
        raise Refused(name + " is invalid base64url") from error
    require(
        len(result) <= MAX_DECODED_BYTES and unpadded(result) == value,
        name + " is not canonical base64url",
    )
    return result


def manifest_key(entry, seen):
    require(isinstance(entry, dict), "manifest key must be an object")
    state = entry.get("state")
    names = KEY | set(REVOCATION) if state == "revoked" else KEY
    require(set(entry) == names, "manifest key has unknown or missing members")
    key_id = utf8(entry["key_id"], "key_id")
    require(key_id not in seen, "manifest key IDs must be unique")
    seen.add(key_id)
    algorithm = ascii_text(entry["algorithm"], "algorithm")
    require(algorithm == "Ed25519", "manifest algorithm is unsupported")
    require(isinstance(state, str) and state in STATES, "manifest key state is unsupported")
    public_key = decoded(entry["public_key_b64url"], "manifest public key")
    require(len(public_key) == 32, "manifest Ed25519 key must be 32 bytes")
    start = utc(entry["not_before_utc"], "not_before_utc")
    end = utc(entry["not_after_utc"], "not_after_utc")
    require(instant(start) < instant(end), "manifest signing window is empty")
    key = {
        "key_id": key_id,
        "algorithm": algorithm,
        "state": state,
        "public_key": public_key,
        "not_before_utc": start,
        "not_after_utc": end,
    }
    if state == "revoked":
        revoked = key["revoked_at_utc"] = utc(entry["revoked_at_utc"], "revoked_at_utc")
        require(
            instant(start) <= instant(revoked) <= instant(end),
            "revocation instant is outside the immutable key window",
        )
        key["revocation_reason"] = utf8(entry["revocation_reason"], "revocation_reason")
        key["revocation_entry_sha256"] = sha256(
            entry["revocation_entry_sha256"], "revocation_entry_sha256"
        )
    return key


def parse_manifest(raw):
    manifest = strict_object(raw)
    require(canonical(manifest) == raw, "manifest bytes are not canonical JSON")
    require(
        set(manifest) == {"manifest_version", "previous_manifest_sha256", "keys"},
        "manifest has unknown members",
    )
    count(manifest["manifest_version"], "manifest_version")
    if manifest["previous_manifest_sha256"] is not None:
        sha256(manifest["previous_manifest_sha256"], "previous_manifest_sha256")
    entries = manifest["keys"]
    require(
        isinstance(entries, list) and 1 <= len(entries) <= 256,
        "manifest keys must be a bounded non-empty list",
    )
    seen = set()
    manifest["keys"] = [manifest_key(entry, seen) for entry in entries]
    states = {key["state"] for key in manifest["keys"]}
    require(
        "revoked" not in states or "active" in states,
        "a manifest with revoked keys requires a current active key",
    )
    return manifest


def verify_manifest(raw, signature, root):
    require(
        isinstance(signature, bytes) and len(signature) == 64, "root signature must be 64 bytes"
    )
    root = decoded(root, "release-pinned receipt root")
    require(len(root) == 32, "release-pinned Ed25519 root public key is invalid")
    try:
        Ed25519PublicKey.from_public_bytes(root).verify(signature, raw)
    except (InvalidSignature, TypeError, ValueError) as error:
        raise Refused("receipt trust manifest signature is invalid") from error
    return parse_manifest(raw)


def check_transitions(prior, entries):
    new = {entry["key_id"]: entry for entry in entries}
    require(
        not prior or prior.keys() <= new.keys(),
        "receipt trust manifest removed historical key material",
    )
    for key_id, key in prior.items():
        entry = new[key_id]
        require(
            all(entry[name] == getattr(key, name) for name in IMMUTABLE),
            "receipt trust manifest changed immutable key binding",
        )
        require(
            STATES.index(entry["state"]) >= STATES.index(key.state),
            "receipt trust key state moved backward",
        )
        require(
            key.state != "revoked"
            or all(entry.get(name) == getattr(key, name) for name in REVOCATION),
            "receipt trust manifest changed immutable revocation binding",
        )


class Snapshot:
    """The trust view of a whole chain: (version, key) → `Key`, and what is newest."""

    def __init__(self, evidence, root, checkpoint=None):
        require(evidence, "receipt trust chain is empty")
        self.keys, self.latest, self.revocations = {}, {}, {}
        digest = None
        for version, (raw, signature) in enumerate(evidence, 1):
            manifest = verify_manifest(raw, signature, root)
            require(
                manifest["manifest_version"] == version
                and manifest["previous_manifest_sha256"] == digest,
                "receipt trust manifest is rollback, skipped, or detached",
            )
            digest = hashlib.sha256(raw).hexdigest()
            check_transitions(self.latest, manifest["keys"])
            self.latest = {}
            for entry in manifest["keys"]:
                key = Key(version, **entry)
                self.latest[key.key_id] = self.keys[version, key.key_id] = key
                if key.state == "revoked":
                    self.revocations.setdefault(key.key_id, key)
        self.checkpoint = version, digest
        require(
            checkpoint is None or version > checkpoint[0] or (version, digest) == tuple(checkpoint),
            "receipt trust snapshot rolled back below its durable checkpoint",
        )
