import json
import math
import random

import pytest
from persistence import plain_receipts as plain

from quillmere.persistence import ambrecott as trust

HASH = "0123456789abcdef" * 4
WALLET = "0x" + "aB" * 20
UTF8 = "x must be 1-256 UTF-8 bytes"
ASCII = "x must be printable ASCII"
UINT64 = "x must be a positive unsigned 64-bit integer"
SHAPE = "timestamp must be canonical UTC RFC3339"
CANONICAL = "x is not canonical base64url"


def answer(call, *arguments, **keywords):
    """What a call returns, or the text of its refusal."""
    try:
        return call(*arguments, **keywords)
    except (trust.ReceiptTrustValidationError, plain.Refused) as error:
        return str(error)


@pytest.mark.parametrize(
    ("check", "value", "result"),
    [
        (trust._bounded_utf8, "é" * 128, None),
        (trust._bounded_utf8, "é" * 128 + "a", UTF8),
        (trust._bounded_utf8, "", UTF8),
        (trust._bounded_utf8, b"a", "x must be a string"),
        (trust._bounded_ascii, " ~" * 64, None),
        (trust._bounded_ascii, "a" * 129, "x must be 1-128 ASCII bytes"),
        (trust._bounded_ascii, "", ASCII),
        (trust._bounded_ascii, "a\x7f", ASCII),
        (trust._bounded_ascii, "é", ASCII),
        (trust._lower_hash, HASH, None),
        (trust._lower_hash, HASH.upper(), "x must be 64 lowercase hex characters"),
        (trust._lower_hash, HASH + "\n", "x must be 64 lowercase hex characters"),
        (trust._positive_uint64, 2**64 - 1, None),
        (trust._positive_uint64, 2**64, UINT64),
        (trust._positive_uint64, 0, UINT64),
        (trust._positive_uint64, True, UINT64),
        (trust._positive_uint64, 1.0, UINT64),
        (trust.canonical_utc, "2024-02-29T23:59:59Z", "2024-02-29T23:59:59.000000Z"),
        (trust.canonical_utc, "0001-01-01T00:00:00.1234569Z", "0001-01-01T00:00:00.123456Z"),
        (trust.canonical_utc, "2024-01-01T00:00:00.123456٣Z", "2024-01-01T00:00:00.123456Z"),
        (trust.canonical_utc, "2024-01-01T00:00:0٣Z", "timestamp is invalid"),
        (trust.canonical_utc, "2023-02-29T00:00:00Z", "timestamp is invalid"),
        (trust.canonical_utc, "0000-01-01T00:00:00Z", "timestamp is invalid"),
        (trust.canonical_utc, "2024-01-01T24:00:00Z", "timestamp is invalid"),
        (trust.canonical_utc, "2024-01-01T00:00:60Z", "timestamp is invalid"),
        (trust.canonical_utc, "2024-01-01T00:00:00.Z", SHAPE),
        (trust.canonical_utc, "2024-01-01T00:00:00.1234567890Z", SHAPE),
        (trust.canonical_utc, "2024-01-01T00:00:00+00:00", SHAPE),
        (trust.canonical_utc, "2" * 36, "x must be a bounded UTC timestamp"),
        (trust.decode_b64url, "-_8", b"\xfb\xff"),
        (trust.decode_b64url, "A" * 10923, bytes(8192)),
        (trust.decode_b64url, "A" * 10924, CANONICAL),
        (trust.decode_b64url, "AB", CANONICAL),
        (trust.decode_b64url, "A" * 10925, "x is invalid base64url"),
        (trust.decode_b64url, "AA==", "x must be unpadded base64url"),
        (trust.decode_b64url, "+/8", "x must be unpadded base64url"),
        (trust.decode_b64url, "", "x must be unpadded base64url"),
        (lambda value, _: trust._normalized_wallet(value), WALLET.upper(), WALLET.lower()),
        (
            lambda value, _: trust._normalized_wallet(value),
            WALLET[:-1],
            "wallet_address is invalid",
        ),
        (lambda value, _: trust._normalized_wallet(value), 5, "wallet_address must be a string"),
    ],
)
def test_checks(check, value, result):
    given = answer(check, value, "x")
    assert given is value if result is None else given == result


def test_lower_errors_stay_attached():
    for call, cause in [
        (lambda: trust.decode_b64url("A", "x"), ValueError),
        (lambda: trust.parse_utc("2024-13-01T00:00:00Z"), ValueError),
        (lambda: trust.canonical_json_bytes({1: 0, "a": 0}), TypeError),
        (lambda: trust.strict_json_object(b"\xff", maximum=1), UnicodeDecodeError),
        (lambda: trust.strict_json_object(b"{", maximum=1), json.JSONDecodeError),
    ]:
        with pytest.raises(trust.ReceiptTrustValidationError) as error:
            call()
        assert isinstance(error.value.__cause__, cause)
    with pytest.raises(UnicodeEncodeError):
        trust._bounded_utf8("\ud800", "x")


def random_value(rng, depth=0):
    kind = rng.randrange(8 if depth < 3 else 5)
    if kind == 0:
        return rng.choice([None, True, False, -0.0, 1e16, 1.5e-7, math.pi])
    if kind == 1:
        return rng.choice([1, -1]) * rng.randrange(10 ** rng.randrange(1, 30))
    if kind < 5:
        return "".join(rng.choices('ab "\\/\n\x1f\x7fé\u2028😀', k=rng.randrange(9)))
    items = [random_value(rng, depth + 1) for _ in range(rng.randrange(7))]
    if kind == 5:
        return items
    return {"".join(rng.choices('ab!"\\é', k=rng.randrange(4))): item for item in items}


def test_canonical_bytes_are_those_of_the_host():
    rng = random.Random(1)
    for _ in range(2000):
        value = random_value(rng)
        if rng.random() < 0.2:
            value = [value, rng.choice([math.nan, {1}, "\ud800", {1: 2, "a": 3}, {2: 1}, b""])]
        assert answer(trust.canonical_json_bytes, value) == answer(plain.canonical, value)


def test_damaged_documents_are_read_as_the_host_reads_them():
    """And those that are not in their canonical form are told from those that are."""
    rng = random.Random(2)
    layouts = [{}, {"indent": 1}, {"separators": (",", ":"), "sort_keys": True}]
    answers = set()
    for _ in range(20000):
        value = {name: random_value(rng) for name in "ab"}
        raw = bytearray(
            json.dumps(value, ensure_ascii=rng.random() < 0.3, **rng.choice(layouts)).encode()
        )
        for _ in range(rng.randrange(3)):
            at = rng.randrange(len(raw))
            raw[at : at + rng.randrange(3)] = rng.choice(
                [b"", b'"', b",", b"\\", b"0", b"NaN", b"a", b"\xc3"]
            )
        raw = bytes(raw)
        read = answer(plain.strict_object, raw)
        assert repr(answer(trust.strict_json_object, raw, maximum=2**15)) == repr(read)
        if isinstance(read, dict):
            canonical = answer(plain.canonical, read) == raw
            assert isinstance(answer(trust.parse_signed_rejection_proof, raw), dict) == canonical
            read = canonical
        answers.add(read)
    assert len(answers) == 5


def test_documents_are_bounded():
    size = "strict JSON size is invalid"
    for raw, maximum, result in [
        (b"{}", 2, {}),
        (b"{}", 1, size),
        (b"", 9, size),
        ("{}", 9, size),
        (bytearray(b"{}"), 9, size),
        (b"[]", 9, "JSON value must be an object"),
    ]:
        assert answer(trust.strict_json_object, raw, maximum=maximum) == result
    with pytest.raises(RecursionError):
        trust.strict_json_object(b'{"a":' + b"[" * 2**15, maximum=2**16)
    with pytest.raises(ValueError, match="4300 digits"):
        trust.strict_json_object(b'{"a":' + b"1" * 5000 + b"}", maximum=2**16)


def test_a_replaced_error_class_must_make_errors(monkeypatch):
    monkeypatch.setattr(trust, "ReceiptTrustValidationError", lambda message: message)
    with pytest.raises(TypeError, match="must derive from BaseException"):
        trust.decode_b64url("A", "x")
