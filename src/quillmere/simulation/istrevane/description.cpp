// What is told of a mismatch: a reason code, a short hash of the projection, and tags of bounded
// length, however large the projection is.

#include "istrevane.hpp"

namespace istrevane {
namespace {

// A plain search for substrings: the phrases must be in lower case, as the text from
// mismatch_reason is.
bool mentions_any(Ref text, std::initializer_list<const char*> phrases) {
  for (const char* phrase : phrases)
    if (text.contains(phrase)) return true;
  return false;
}

}  // namespace

Function<Object(Ref)> mismatch_reason{
    "projection_mismatch_reason(mismatches: Sequence[str]) -> str\n"
    "Return the code of the gravest reason that the mismatch texts name.",
    [](Ref mismatches) -> Object {
  Object texts = make_list();
  for (const Object& mismatch : iterate(mismatches))
    append(texts, to_text(mismatch).call("lower"_n));
  const Object all = Object::take(PyUnicode_Join(" "_n.get(), texts.get()));
  // The order of these tests is the order of gravity. Texts that name both "missing" and
  // "shape_key" give "invalid_projection", because the first match returns. An empty list, or
  // texts without a known phrase, give "projection_mismatch".
  if (mentions_any(all, {"not an object", "missing"})) return "invalid_projection"_n;
  if (mentions_any(all, {"market_id", "era_number"})) return "market_era_mismatch"_n;
  if (mentions_any(all, {"shape_key"})) return "shape_mismatch"_n;
  return "projection_mismatch"_n;
}};

// Rebuilds the value from dictionaries with text keys, lists and scalars, so that json.dumps can
// take it. Tuples become lists, and whatever else there is becomes its text. Booleans pass as they
// are, because bool is a kind of int.
Function<Object(Ref)> json_safe{"_json_safe(value: Any) -> Any", [](Ref value) -> Object {
  // Each level of nesting takes the guard, since a value that contains itself would otherwise
  // recurse without end.
  const RecursionGuard guard;
  if (is_mapping(value)) {
    Object result = make_dict();
    for (const auto [key, item] : entries(value)) {
      // Keys of mixed types could not be sorted in projection_hash. Two keys with the same text,
      // such as 1 and "1", fall together, and the later one stays.
      const Object name = to_text(key);
      result.set_item(name, json_safe(item));
    }
    return result;
  }
  if (is_list_or_tuple(value)) {
    Object result = make_list();
    for (const Object& item : iterate(value)) append(result, json_safe(item));
    return result;
  }
  const bool is_scalar =
      is_text(value) || PyLong_Check(value.get()) || PyFloat_Check(value.get()) || value.is_none();
  return is_scalar ? Object{value} : to_text(value);
}};

Function<Object(Ref)> projection_hash{
    "projection_hash(projection: Mapping[str, Any] | None) -> str\n"
    "Return a short hash of a projection's content, or \"none\" without one.",
    [](Ref projection) -> Object {
  if (!is_mapping(projection)) return "none"_n;
  // Sorted keys and fixed separators make the content independent of the order in which the
  // projection was filled, so equal projections give equal hashes.
  const Object content = bound("json"_n).call(
      "dumps"_n, {json_safe(projection), "sort_keys"_k = true,
                  "separators"_k = make_tuple(",", ":"), "default"_k = Ref{&PyUnicode_Type}});
  const Object digest = bound("hashlib"_n).call("sha256"_n, content.call("encode"_n, "utf-8"));
  // Keeps 16 of the 64 hexadecimal digits, which is 64 bits: enough to tell projections apart in
  // telemetry, and short enough for a tag.
  return Object::take(PyUnicode_Substring(digest.call("hexdigest"_n).get(), 0, 16));
}};

// Counts characters, not bytes. With the limit 96, a text of 96 characters stays whole, and one of
// 100 becomes its first 93 and three dots, again 96. The limit must be at least 3 to leave room
// for the dots.
Function<Object(Ref, Py_ssize_t)> bounded_text{
    "_bounded_text(value: Any, max_len: int = 96) -> str", [](Ref value, Py_ssize_t max_len) {
  Object whole = to_text(value);
  if (PyUnicode_GET_LENGTH(whole.get()) <= max_len) return whole;
  return text(Object::take(PyUnicode_Substring(whole.get(), 0, max_len - 3)), "...");
}};

Function<Object(Ref)> projection_version{
    "_projection_version(projection: Mapping[str, Any] | None) -> str",
    [](Ref projection) -> Object {
  if (!is_mapping(projection)) return "none"_n;
  // The first key with a true value wins, so an empty text or 0 moves on to the next.
  // "unspecified" marks a projection that names no version, as opposed to "none" for no projection
  // at all.
  for (const Ref key : {"projection_version"_n, "version"_n, "schema_version"_n})
    if (const Object version = projection.item_or(key, None); version.truth())
      return bounded_text(version);
  return bounded_text("unspecified"_n);
}};

// The axes are the names that make_tags adds as further tags. The projection's own "shape_fields"
// come first, less the entries that are not filled texts.
Function<Object(Ref, Ref)> shape_axes{
    "_projection_shape_axes(projection: Mapping[str, Any] | None, "
    "shape_key: Mapping[str, Any] | None) -> tuple[str, ...]",
    [](Ref projection, Ref shape_key) {
  const Object axes = make_list();
  if (!is_mapping(projection)) return make_tuple();
  const Object fields = projection.item_or("shape_fields"_n, None);
  if (is_list_or_tuple(fields))
    for (const Object& field : iterate(fields))
      if (is_filled_text(field)) append(axes, to_text(field));
  // The keys of the shape key step in only when "shape_fields" gave no usable name; the two
  // sources are never mixed.
  if (axes.size() == 0 && is_mapping(shape_key))
    for (const Object& key : iterate(shape_key)) append(axes, to_text(key));
  return to_tuple(axes);
}};

Function<Object(Ref, Ref, Ref)> make_tags{
    "_tags(*, data: Mapping[str, Any], projection: Mapping[str, Any] | None, reason_code: str) "
    "-> dict[str, str]",
    [](Ref data, Ref projection, Ref reason_code) {
  const Object shape_key =
      is_mapping(projection) ? projection.item_or("shape_key"_n, None) : Object{None};
  // A key that is missing becomes "unknown", so the tag is present either way and its length is
  // bounded.
  const auto tag_of = [](Ref source, Ref key) {
    return bounded_text(source.item_or(key, "unknown"_n));
  };
  Object tags = make_dict(
      {"slot_id"_k = "simulation_data_contract_projection", "parent_home"_k = parent_home.get(),
       "market_id"_k = tag_of(data, "market_id"_n), "era_number"_k = tag_of(data, "era_number"_n),
       "reason_code"_k = bounded_text(reason_code),
       "projection_version"_k = projection_version(projection),
       "projection_hash"_k = projection_hash(projection), "consumer"_k = "quillmere_sdk",
       "decision"_k = "mismatch", "surface"_k = "sdk_runtime"});
  // Axis values come from the shape key when there is one, and otherwise from the simulation data.
  const Ref axis_source = is_mapping(shape_key) ? Ref{shape_key} : data;
  // The axes are set after the fixed tags, so an axis with the name of a fixed tag replaces its
  // value.
  for (const Object& axis : iterate(shape_axes(projection, shape_key)))
    tags.set_item(axis, tag_of(axis_source, axis));
  return tags;
}};

}  // namespace istrevane
