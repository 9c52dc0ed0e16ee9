/*
 * Checks and converts values, mostly by passing them to functions that are looked up by name at
 * each call. The checks of wallets, bounded texts, hashes and positive integers go through
 * check_plainly, which turns a receipt refusal into a ValueError; the rest let errors through
 * unchanged. The tests for exact integers and the conversion to bytes are done here on the Python
 * objects themselves. Nothing is kept between calls.
 */
#include "values.hpp"

#include <algorithm>

namespace belvassor {
namespace {

// What a receipt check returns; its refusal as a plain ValueError.
template <class... A>
Object check_plainly(Ref name, A&&... arguments) {
  try {
    return bound(name)(std::forward<A>(arguments)...);
  } catch (const Error&) {
    const Caught error;
    // Only a receipt refusal is reworded. Other errors go on as they were, so a fault inside a
    // check does not look like a bad value.
    if (!error.is(bound("ReceiptTrustValidationError"_n))) error.rethrow();
    raise(PyExc_ValueError, error.value());
  }
}

}  // namespace

Function<Object(Ref)> normalized_wallet{"_normalized_wallet(value: object) -> str", [](Ref value) {
  return check_plainly("_trust_normalized_wallet"_n, value);
}};

Function<Object(Ref, Ref)> bounded_utf8{
    "_bounded_utf8(value: object, field: str) -> str",
    [](Ref value, Ref field) { return check_plainly("_trust_bounded_utf8"_n, value, field); }};

Function<Object(Ref, Ref)> bounded_ascii{
    "_bounded_ascii(value: object, field: str) -> str",
    [](Ref value, Ref field) { return check_plainly("_trust_bounded_ascii"_n, value, field); }};

Function<Object(Ref, Ref)> lower_hash{
    "_lower_hash(value: object, field: str) -> str",
    [](Ref value, Ref field) { return check_plainly("_trust_lower_hash"_n, value, field); }};

Function<Object(Ref, Ref)> positive_uint64{
    "_positive_uint64(value: object, field: str) -> int",
    [](Ref value, Ref field) { return check_plainly("_trust_positive_uint64"_n, value, field); }};

Function<Object(Ref)> canonical_json_bytes{
    "_canonical_json_bytes(value: object) -> bytes",
    [](Ref value) { return bound("_trust_canonical_json_bytes"_n)(value); }};

Function<Object(Ref)> strict_json_object{"_strict_json_object(raw: bytes) -> dict[str, Any]",
                                         [](Ref raw) {
  // The limit is the input's own size, so it is never smaller than the input: 40 bytes get 40, and
  // an empty input gets 1 instead of 0.
  const Py_ssize_t size = std::max<Py_ssize_t>(raw.size(), 1);
  return bound("_canonical_strict_json_object"_n)(raw, "maximum"_k = size);
}};

Function<Object(Ref, Ref)> canonical_utc{
    "_canonical_utc(value: object, field: str) -> str",
    [](Ref value, Ref field) { return bound("_trust_canonical_utc"_n)(value, field); }};

Object optional_utc(Ref value, Ref field) {
  return value.is_none() ? Object{value} : canonical_utc(value, field);
}

Function<Object(Ref)> parse_utc{"_parse_utc(value: str) -> datetime",
                                [](Ref value) { return bound("_trust_parse_utc"_n)(value); }};

Function<Object(Ref, Ref)> decode_b64url{
    "_decode_b64url(value: object, field: str) -> bytes",
    [](Ref value, Ref field) { return bound("_trust_decode_b64url"_n)(value, field); }};

Function<Object()> utc_now{"_utc_now() -> str", [] {
  // A time in UTC is written with the offset +00:00, which becomes Z: 03:04:05+00:00 turns into
  // 03:04:05Z.
  return bound("datetime"_n)
      .call("now"_n, bound("UTC"_n))
      .call("isoformat"_n)
      .call("replace"_n, "+00:00", "Z");
}};

Object to_bytes(Ref value) {
  if (PyBytes_CheckExact(value.get())) return value;
  // The memory view comes first because PyBytes_FromObject alone would also take a list of
  // integers, making two bytes of [65, 66].
  return Object::take(PyBytes_FromObject(Object::take(PyMemoryView_FromObject(value.get())).get()));
}

bool is_hash(Ref value) {
  return is_text(value) && bound("_HASH_RE"_n).call("fullmatch"_n, value).truth();
}

bool is_exact_integer(Ref value, long long at_least) {
  // The exact type is tested first, which keeps out bool and lets the comparison meet integers
  // only. It compares Python objects, so large values do not overflow.
  return PyLong_CheckExact(value.get()) && !value.less(to_object(at_least));
}

bool is_exact_integer(Ref value, long long at_least, long long at_most) {
  return is_exact_integer(value, at_least) && !value.greater(to_object(at_most));
}

Object successor(Ref integer) { return plus(integer, 1); }

void bind_values(Module& module) {
  module.bind(normalized_wallet, bounded_utf8, bounded_ascii, lower_hash, positive_uint64,
              canonical_json_bytes, strict_json_object, canonical_utc, parse_utc, decode_b64url,
              utc_now);
}

}  // namespace belvassor
