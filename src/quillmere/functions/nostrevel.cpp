// Recognises function tokens and module paths of retired naming schemes.

#include "host/host.hpp"

using namespace host;

namespace {

// Decides by shape alone whether a string is a function token or module path of a retired scheme.
// Tokens are tested by their parts and a final group of six hex digits, and contains_token applies
// that test through nested containers, logging one outcome for the outermost call. Module paths
// take a separate route: three predicates share ends_with_parts and differ in the parts they
// expect and in whether other parts may come first. The sets and tuples compared against are
// module globals, filled when the module is set up.
const Global hex_characters{"_HEX_CHARS"};
const Global retired_families{"_RETIRED_FUNCTION_TOKEN_FAMILIES"};
const Global source_runtime_transform{"_SOURCE_RUNTIME_TRANSFORM_PARTS"};
const Global retired_transform_package{"_RETIRED_TRANSFORM_PACKAGE_PARTS"};
const Global runtime_transform_suffix{"_RUNTIME_TRANSFORM_SUFFIX_PARTS"};
const Global success_events{"LIBRARY_SURFACE_SUCCESS_EVENTS"};
const Global log_event{"log_library_surface_event"};
const Global log_events{"log_library_surface_events"};

Object part(Ref text, Py_ssize_t from, Py_ssize_t to) {
  return Object::take(PyUnicode_Substring(text.get(), from, to));
}

Function six_hex_suffix{"_six_hex_suffix(value)", [](Ref value) {
  // The text test has to come first, since PyUnicode_GET_LENGTH does not check its argument. Both
  // cases of hex digit count: "a1B2c3" passes, while "a1b2g3" fails at its fifth character.
  if (!is_text(value) || PyUnicode_GET_LENGTH(value.get()) != 6) return false;
  const Object allowed = hex_characters;
  for (Py_ssize_t i = 0; i < 6; ++i)
    if (!allowed.contains(part(value, i, i + 1))) return false;
  return true;
}};

Function is_runtime_transform_token{
    "is_retired_runtime_transform_token_name(value)\n"
    "Return whether a value has the retired runtime-transform token shape.",
    [](Ref value) {
  if (!is_text(value)) return false;
  // "x_runtime_transform_a1b2c3" splits into four parts and matches. "runtime_transform_a1b2c3"
  // gives three and does not, so something must stand beside the two words and the suffix. The
  // words may be at any place before the last part, and an empty part from a leading underscore
  // counts as a part.
  const Object parts = Object::take(PyUnicode_Split(value.get(), "_"_n.get(), -1));
  const Py_ssize_t count = PyList_GET_SIZE(parts.get());
  return count >= 4 && parts.contains("runtime"_n) && parts.contains("transform"_n) &&
         six_hex_suffix(PyList_GET_ITEM(parts.get(), count - 1));
}};

Function is_public_token{
    "is_retired_public_function_token_name(value)\n"
    "Return whether a value has any retired public function-token shape.",
    [](Ref value) {
  if (is_runtime_transform_token(value)) return true;
  if (!is_text(value)) return false;
  const Py_ssize_t length = PyUnicode_GET_LENGTH(value.get());
  // The cut is at the first underscore, and all that follows must be the six digits:
  // "rotation_a1b2c3" matches, but "rotation_fast_a1b2c3" leaves eleven characters after the cut
  // and does not. PyUnicode_FindChar gives a negative result when there is no underscore, which
  // the test for >= 0 turns away before any substring is taken.
  const Py_ssize_t family_end = PyUnicode_FindChar(value.get(), '_', 0, length, 1);
  return family_end >= 0 && retired_families.get().contains(part(value, 0, family_end)) &&
         six_hex_suffix(part(value, family_end + 1, length));
}};

// Declared ahead of its definition because token_inside and contains_token call each other, one
// round for each level of nesting.
extern Function<bool(Ref, Ref)> contains_token;

bool token_inside(Ref value, Ref depth) {
  const RecursionGuard guard;
  // Any depth other than 0 marks a nested call, which is how contains_token knows not to log.
  const Object next_depth = plus(depth, 1);
  if (is_mapping(value)) {
    // Keys are searched as well as values, so a token used as a key, or held in a tuple that is a
    // key, is found too.
    for (const auto [key, item] : entries(value))
      if (contains_token(key, next_depth) || contains_token(item, next_depth)) return true;
  } else if (is_list_or_tuple(value) || PyAnySet_Check(value.get())) {
    // Covers lists, tuples, sets and frozen sets. The first hit ends the walk, and a value of any
    // other kind falls through to false.
    for (const Object& item : iterate(value))
      if (contains_token(item, next_depth)) return true;
  }
  return false;
}

Function<bool(Ref, Ref)> contains_token{
    "contains_retired_function_token(value, _depth=0)\n"
    "Return whether a JSON-like value contains a retired function token.",
    [](Ref value, Ref depth) {
  // The value is tested as a token before plain scalars are ruled out, so a string is judged here
  // and not walked as a container.
  const bool found =
      is_public_token(value) || (!is_plain_scalar(value) && token_inside(value, depth));
  // Nested calls return before the logging, so one outer call makes one report. For {"a":
  // ["rotation_a1b2c3"]} the dict is at depth 0, the list at 1 and the string at 2; the string's
  // true passes up through both, and the error event is logged once, at depth 0.
  if (!depth.equals(to_object(0))) return found;
  const Object metadata = make_dict("retired_token"_k = found);
  if (found)
    log_event("Obfuscation", "error", "sub_service"_k = "obfuscation", "component"_k = "tokens",
              "metadata"_k = metadata);
  else
    log_events("Obfuscation", success_events, "sub_service"_k = "obfuscation",
               "component"_k = "tokens", "metadata"_k = metadata);
  return found;
}};

bool ends_with(Ref text, Ref end) {
  // Direction 1 matches at the tail. PyUnicode_Tailmatch returns -1 on an error, which the
  // comparison with 0 would read as a match, so the result goes through checked first.
  return checked(PyUnicode_Tailmatch(text.get(), end.get(), 0, PY_SSIZE_T_MAX, 1)) != 0;
}

// Whether the last parts of a module path are these; `whole` when there may be no others. A
// package's own `__init__` counts as the package.
bool ends_with_parts(Ref module_path, Ref expected, bool whole) {
  // None and an empty path become "", which splits into one empty part and so cannot match the
  // three to five parts that the callers expect.
  Object path = !module_path.truth()   ? Object{""_n}
                : is_text(module_path) ? Object{module_path}
                                       : to_text(module_path);
  // Has to happen before the split, or "__init__" would be counted as the last part. With it,
  // "src.functions.transforms.__init__" is compared as "src.functions.transforms".
  if (ends_with(path, ".__init__"_n)) path = path.call("removesuffix"_n, ".__init__"_n);
  const Py_ssize_t length = expected.size();
  const Object parts = to_tuple(path.call("split"_n, "."_n));
  const Py_ssize_t count = parts.size();
  if (whole ? count != length : count < length) return false;
  // For "quillmere.functions.rotations.virtualization.runtime_transform" and the four suffix
  // parts, the count is 5 and the slice runs from 1 to 5, which leaves out "quillmere" and
  // matches. The length test above keeps the start of the slice from going below 0.
  return Object::take(PyTuple_GetSlice(parts.get(), count - length, count)).equals(expected);
}

Function is_source_runtime_transform{
    "is_retired_source_runtime_transform_module(module_path)\n"
    "Return whether a module path is the retired source-tree transform module.",
    [](Ref module_path) {
  return ends_with_parts(module_path, source_runtime_transform.get(), true);
}};

Function is_runtime_transform_path{
    "is_retired_runtime_transform_module_path(module_path)\n"
    "Return whether a module path ends at the retired runtime-transform module.",
    [](Ref module_path) {
  // Leading parts are allowed here, so the full source-tree path that is_source_runtime_transform
  // accepts satisfies this test as well.
  return ends_with_parts(module_path, runtime_transform_suffix.get(), false);
}};

Function is_transform_package{
    "is_retired_transform_package_module_path(module_path)\n"
    "Return whether a module path names the retired transform package.",
    [](Ref module_path) {
  return ends_with_parts(module_path, retired_transform_package.get(), true);
}};

}  // namespace

HOST_MODULE(nostrevel, "Shared SDK function-token safety predicates.") {
  constexpr const char* telemetry = "quillmere.telemetry.logging_style";
  for (const char* name : {"LIBRARY_SURFACE_SUCCESS_EVENTS", "log_library_surface_event",
                           "log_library_surface_events"})
    module.imports_from(telemetry, name);

  module.set("_HEX_CHARS", evaluate("frozenset('0123456789abcdefABCDEF')"));
  module.set("_RETIRED_FUNCTION_TOKEN_FAMILIES",
             make_frozen_set("rotation", "reduction", "aggregation", "filtration"));
  module.set("_SOURCE_RUNTIME_TRANSFORM_PARTS",
             make_tuple("src", "functions", "rotations", "virtualization", "runtime_transform"));
  module.set("_RETIRED_TRANSFORM_PACKAGE_PARTS", make_tuple("src", "functions", "transforms"));
  module.set("_RUNTIME_TRANSFORM_SUFFIX_PARTS",
             make_tuple("functions", "rotations", "virtualization", "runtime_transform"));

  module.bind(six_hex_suffix, is_runtime_transform_token, is_public_token);
  // A second public name for the same function. It follows the bind above because the function is
  // looked up by the name which that bind gives it.
  module.set("is_retired_function_token_name", bound("is_retired_public_function_token_name"_n));
  module.bind(contains_token, is_source_runtime_transform, is_runtime_transform_path,
              is_transform_package);
  module.exports(
      {"contains_retired_function_token", "is_retired_function_token_name",
       "is_retired_public_function_token_name", "is_retired_runtime_transform_module_path",
       "is_retired_runtime_transform_token_name", "is_retired_source_runtime_transform_module",
       "is_retired_transform_package_module_path"});
}
