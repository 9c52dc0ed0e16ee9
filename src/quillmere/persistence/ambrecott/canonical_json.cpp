// The one byte string that stands for a value, and the strict way back.

#include "ambrecott.hpp"
#include "host/json.hpp"

namespace ambrecott {
namespace {

// Turns values into canonical JSON bytes and reads bytes back under strict rules. Reading checks
// type and size, decodes with hooks that refuse repeated keys and non-standard constants, and then
// requires an object at the top level. read_canonical_object joins both directions by encoding
// what it read and comparing that with the input. Bad input ends in the module's one refusal
// error, with the decoder's or encoder's own error kept as the cause where there was one.
Object pairs_without_repetition(Ref pairs) {
  const Object object = to_dict(pairs);
  // Building a dict keeps one member for each key, so a repeat shows as a smaller size:
  // {"a":1,"a":2} gives two pairs but one member.
  if (object.size() != pairs.size()) refuse("JSON object contains duplicate keys");
  return object;
}

// By the host's decoder, which says what is wrong with a text.
Object decode(std::string_view raw) {
  const Object pairs = make_closure("pairs(values: list[tuple[str, Any]]) -> dict[str, Any]",
                                    [](Ref pairs) { return pairs_without_repetition(pairs); });
  // Python's decoder accepts NaN, Infinity and -Infinity by default and passes them to this hook,
  // which refuses them.
  const Object constant = make_closure("reject_constant(token: str)",
                                       [](Ref token) { refuse("invalid JSON constant ", token); });
  const Object json = bound("json"_n);
  try {
    return json.call("loads"_n, raw, "object_pairs_hook"_k = pairs, "parse_constant"_k = constant);
  } catch (const Error&) {
    const Caught error;
    // Only errors about the text itself are turned into the refusal; others, such as running out
    // of memory, go on unchanged.
    if (!error.is(PyExc_UnicodeDecodeError) && !error.is(json.attr("JSONDecodeError"_n)))
      error.rethrow();
    refuse_because(error, "value is not strict UTF-8 JSON");
  }
}

}  // namespace

const Constant<long long> max_proof_bytes{"MAX_PROOF_BYTES", 32 * 1024};
const Constant<long long> max_manifest_bytes{"MAX_MANIFEST_BYTES", 32 * 1024};

Function<Object(Ref)> canonical_json_bytes{"canonical_json_bytes(value: Any) -> bytes",
                                           [](Ref value) {
  try {
    const Object json = bound("json"_n);
    // Non-ASCII characters stay as they are and become UTF-8 below, and NaN or an infinity raises
    // ValueError. A lone surrogate cannot be encoded as UTF-8; that error is also a ValueError, so
    // it ends in the same refusal.
    const Object text =
        canonical_json(json, value, "ensure_ascii"_k = false, "allow_nan"_k = false);
    return Object::take(PyUnicode_AsUTF8String(text.get()));
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_TypeError) && !error.is(PyExc_ValueError)) error.rethrow();
    refuse_because(error, "value is not canonical-JSON encodable");
  }
}};

Function<Object(Ref, Ref)> strict_json_object{
    "strict_json_object(raw: bytes, *, maximum: int) -> dict[str, Any]", [](Ref raw, Ref maximum) {
  // Must come before characters, which reads the object with macros that do not check for bytes.
  if (!PyBytes_Check(raw.get())) refuse("strict JSON size is invalid");
  const std::string_view text = characters(raw);
  // The limit is inclusive and is applied before any decoding: with a maximum of 32768, that many
  // bytes pass and 32769 are refused.
  if (text.empty() || to_object(text.size()).greater(maximum))
    refuse("strict JSON size is invalid");
  const Object value = decode(text);
  if (!PyDict_Check(value.get())) refuse("JSON value must be an object");
  return value;
}};

Object read_canonical_object(Ref raw, Ref maximum, const char* refusal) {
  const Object value = strict_json_object(raw, maximum);
  // The comparison is byte for byte, so the same object with other spacing or key order than the
  // canonical form is refused.
  if (!canonical_json_bytes(value).equals(raw)) refuse(refusal);
  return value;
}

}  // namespace ambrecott
