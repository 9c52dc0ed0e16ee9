// The registry of evaluation checks: their numbers and canonical names for each function type,
// older names for them, and the two check bodies that harnesses share.

#include "host/host.hpp"

#include <vector>

using namespace host;

namespace {

// Holds one table of check names for four function types and answers lookups from it. When the
// module is set up, the active table and the list of older names are built and stored as module
// globals, and the functions read them from there on each call. The number map and the name list
// both come from the same (number, name) pairs, so the two cannot disagree. The two check bodies
// take their outputs as keyword arguments and return a frozen record of status and evidence, and
// the last function maps type and check name to those bodies.
const Global active_entries{"_ACTIVE_CHECK_ENTRIES"};
const Global alias_entries{"_HISTORICAL_CHECK_ALIAS_ENTRIES"};

// The check names of a function type; a check's number is its place, counted from 1.
Object numbered(std::initializer_list<const char*> names) {
  // The size is read before the push, so the first name gets 0 + 1 = 1 and the second gets 2. A
  // name put in the middle shifts the number of each name after it; a new check keeps the old
  // numbers only at the end of its list.
  std::vector<Object> checks;
  for (const char* name : names) checks.push_back(make_tuple(checks.size() + 1, name));
  return to_tuple(to_object(checks));
}

Object make_active_entries() {
  // A number means something only together with its function type: "reference_equivalence" is 1
  // for rotation and aggregation, 14 for reduction and 2 for filtration.
  const Object table = make_dict(
      {"rotation"_k = numbered({"reference_equivalence", "shape", "nan_handling", "cold_start",
                                "determinism", "boundary_family", "checkpoint", "parallel_safety",
                                "error_isolation", "live_resize", "instance_protocol",
                                "performance_budget", "universe_mask", "infinity"}),
       "aggregation"_k =
           numbered({"reference_equivalence", "shape", "nan_handling", "reset", "parallel_safety",
                     "boundary_family", "invariants", "numerical_stability", "performance_budget",
                     "raw_input_immutability", "determinism"}),
       "reduction"_k =
           numbered({"shape", "weight_normalization", "a1_passthrough", "order", "error_conditions",
                     "historical_live", "cold_start", "instance_protocol", "registry_entry",
                     "boundary_family", "checkpoint", "parallel_safety", "performance_budget",
                     "reference_equivalence", "determinism"}),
       "filtration"_k =
           numbered({"contract", "reference_equivalence", "nan_handling", "determinism",
                     "parallel_safety", "boundary_family", "bias", "performance_budget"})});
  // The proxy is a read-only view, and once this returns it holds the remaining reference to the
  // dict, so Python code that reads the global cannot add or replace a type. The values are
  // tuples, which cannot be changed either.
  return Object::take(PyDictProxy_New(table.get()));
}

Object make_alias_entries() {
  // Builds ((type, old name), canonical name), the pair shape that to_dict needs later. The type
  // is part of the key because a name can be old for one type and current for another: "shape"
  // stands for "contract" in filtration but is an active check of the other three.
  const auto alias = [](const char* type, const char* historical, const char* canonical) {
    return make_tuple(make_tuple(type, historical), canonical);
  };
  // Each target is spelled to match an active name of the same type in make_active_entries, so
  // renaming a check there means changing its aliases here too.
  return make_tuple({alias("rotation", "nan_propagation", "nan_handling"),
                     alias("rotation", "checkpoint_recovery", "checkpoint"),
                     alias("rotation", "parallelism", "parallel_safety"),
                     alias("rotation", "nan_mask", "universe_mask"),
                     alias("rotation", "boundary_conditions", "boundary_family"),
                     alias("aggregation", "nan_propagation", "nan_handling"),
                     alias("aggregation", "boundary_conditions", "boundary_family"),
                     alias("reduction", "disk_checkpoint", "checkpoint"),
                     alias("reduction", "concurrency", "parallel_safety"),
                     alias("reduction", "boundary_conditions", "boundary_family"),
                     alias("filtration", "shape", "contract"),
                     alias("filtration", "correctness", "reference_equivalence")});
}

Function get_entries{
    "get_ophalune_entries(function_type: str) -> tuple[CheckEntry, ...]\n"
    "Return ordered active check entries for ``function_type``.",
    [](Ref function_type) {
  // An unknown type gives an empty tuple, not a KeyError, so the key map built from it is an empty
  // dict and the name list an empty tuple.
  return active_entries.get().call("get"_n, function_type, make_tuple());
}};

Function get_key_map{
    "get_check_key_map(function_type: str) -> dict[int, str]\n"
    "Return ``check_number -> canonical_name`` for ``function_type``.",
    [](Ref function_type) { return to_dict(get_entries(function_type)); }};

Function get_names{
    "get_check_names(function_type: str) -> tuple[str, ...]\n"
    "Return ordered active canonical check names for ``function_type``.",
    [](Ref function_type) {
  std::vector<Object> names;
  const Object checks = get_entries(function_type);
  // Item 0 of an entry is its number and item 1 its name; the order of the table carries over to
  // the result.
  for (const Object& check : iterate(checks)) names.push_back(check.item(1));
  return to_tuple(to_object(names));
}};

// The stored pairs are turned into a new dict on each call, so what a caller does to the result
// does not reach the stored tuple.
Function get_alias_map{
    "get_historical_check_alias_map() -> dict[tuple[str, str], str]\n"
    "Return read-only historical aliases mapped to active canonical names.",
    [] { return to_dict(alias_entries); }};

// Frozen covers the two fields themselves; the evidence dict that a result holds can still be
// changed in place.
const Record check_result{"SharedCheckResult(status: str, evidence: dict[str, Any])",
                          {.frozen = true}};

Object verdict(bool passed, Ref evidence) {
  return check_result("status"_k = passed ? "pass" : "fail", "evidence"_k = evidence);
}

Function determinism_check{"_determinism_check(**outputs)", [](Ref outputs) {
  // An output that was not passed reads as None instead of raising, and enters the comparison as
  // None.
  const Object first = outputs.call("get"_n, "first_output");
  const bool match = first.equals(outputs.call("get"_n, "second_output"));
  return verdict(match, make_dict("outputs_match"_k = match));
}};

Function parallel_safety_check{"_parallel_safety_check(**outputs)", [](Ref outputs) {
  const Object given = outputs.call("get"_n, "thread_results");
  // None and an empty value both become a new empty list. Anything else is made a list first,
  // because the PyList macros below do no type check of their own.
  const Object results = given.truth() ? to_list(given) : make_list();
  const Py_ssize_t count = PyList_GET_SIZE(results.get());
  bool match = true;
  // Each result is compared with the first, which starts by meeting itself, and the loop stops at
  // the first mismatch. For results a, a, b the third comparison fails, yet thread_count is still
  // 3 because the count was taken before the loop. With no results the loop does not run and the
  // verdict is a pass with a count of 0.
  for (const Object& result : iterate(results)) {
    match = result.equals(PyList_GET_ITEM(results.get(), 0));
    if (!match) break;
  }
  return verdict(match, make_dict("results_match"_k = match, "thread_count"_k = count));
}};

Function get_body_map{
    "get_shared_check_body_map() -> dict[tuple[str, str], Any]\n"
    "Return the check bodies dispatched by the filtration harness.",
    [] {
  const Object bodies = make_dict();
  // Keys have the (type, check name) shape of the alias keys. The bodies are looked up by their
  // module names when the map is asked for, so those names must stay in step with the signatures
  // above.
  bodies.set_item(make_tuple("filtration", "determinism"), bound("_determinism_check"_n));
  bodies.set_item(make_tuple("filtration", "parallel_safety"), bound("_parallel_safety_check"_n));
  return bodies;
}};

}  // namespace

HOST_MODULE(ophalune,
            "Canonical check IDs and names for function evaluation families.\n\n"
            "This module is the single code source for active function-check identities.\n"
            "Harnesses may project these entries into local metadata registries, but they\n"
            "must not redefine active check IDs or names independently.\n") {
  module.imports_from("typing", "Any");
  module.set("CheckEntry", evaluate("tuple[int, str]"));
  // Fills the two globals that get_entries and get_alias_map read, so both must be set before
  // either function is called.
  module.set("_ACTIVE_CHECK_ENTRIES", make_active_entries());
  module.set("_HISTORICAL_CHECK_ALIAS_ENTRIES", make_alias_entries());
  module.bind(get_entries, get_key_map, get_names, get_alias_map, check_result, determinism_check,
              parallel_safety_check, get_body_map);
}
