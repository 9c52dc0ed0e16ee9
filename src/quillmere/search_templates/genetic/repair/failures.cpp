/*
 * Reads the "failures" of a result in two ways: by reason, to tell which kind of near miss it is,
 * and by number, to tell how far it is from passing. For the second, failure_metric_pair finds the
 * value and threshold of a failure, failure_violation turns them into a share, and
 * failure_progress_key adds the shares up.
 */
#include "repair/failures.hpp"

#include "graph.hpp"
#include "repair/repair.hpp"
#include "result.hpp"
#include "values.hpp"

#include <cmath>

using graph_data::is_map;

namespace genetic {

namespace {

const Global json{"_json"};
const Global other_near_miss_reasons{"_GATE_NEAR_MISS_FAILURE_REASONS"};
const Global minimum_reasons{"_MINIMUM_FAILURE_REASONS"};

bool failed_with(Ref result, Ref reasons) {
  // A passing result is not a near miss, whatever its "failures" still list.
  if (passes(result)) return false;
  const Object failures = result.item_or("failures"_n, None);
  return failures.truth() && any_in(reasons, failures);
}

std::pair<Object, Object> value_and_threshold(Ref map) {
  return {map.item_or("value"_n, None), map.item_or("threshold"_n, None)};
}

Object read_detail(Ref text) {
  // Text that is not JSON, or is nested too deeply, counts as telling nothing. Other errors are
  // passed on.
  return attempt({PyExc_ValueError, PyExc_RecursionError}, [&] {
    return json.get().call("loads"_n, text);
  }).value_or(None);
}

}  // namespace

// Iterates the reasons and asks the container, which for a map means its keys. No reasons give
// false.
bool any_in(Ref reasons, Ref container) {
  for (const Object& reason : iterate(reasons))
    if (container.contains(reason)) return true;
  return false;
}

Function<bool(Ref)> has_reaction_failure{"_has_reaction_failure(result)", [](Ref result) {
  return failed_with(result, repairable_reasons.get());
}};

Function<bool(Ref)> has_gate_near_miss_failure{
    "_has_gate_near_miss_failure(result)",
    [](Ref result) { return failed_with(result, other_near_miss_reasons.get()); }};

Function<Object(Ref)> has_actionable_near_miss_failure{"_has_actionable_near_miss_failure(result)",
                                                       [](Ref result) {
  // Both tests are looked up by their module names at each call, and the answer is handed on as
  // the object they return.
  const Object answer = bound("_has_reaction_failure"_n)(result);
  return answer.truth() ? answer : bound("_has_gate_near_miss_failure"_n)(result);
}};

Function<bool(Ref, Ref)> has_failure_reason{"_has_failure_reason(result, reason_names)",
                                            [](Ref result, Ref reasons) {
  const Object failures = entry_of(result, "failures"_n);
  return is_map(failures) && any_in(reasons, failures);
}};

Function<Object(Ref)> failure_signature{"_failure_signature(result)", [](Ref result) {
  const Object reasons = make_list();
  const Object failures = result.item_or("failures"_n, None);
  if (is_map(failures))
    for (const Object& reason : iterate(failures))
      // Its characters, also of a member of an enumeration.
      if (is_text(reason)) append(reasons, as_text(reason));
  // Sorted, so that results which failed for the same reasons match in whatever order these were
  // recorded.
  checked(PyList_Sort(reasons.get()));
  return to_tuple(reasons);
}};

Function<std::pair<Object, Object>(Ref)> failure_metric_pair{
    "_failure_metric_pair(failure)", [](Ref failure) -> std::pair<Object, Object> {
  if (!is_map(failure)) return {None, None};
  const auto own = value_and_threshold(failure);
  // One of the two is enough to stay with the failure's own entries: {"value": 2} gives 2 and
  // None, even if the detail holds a threshold.
  if (!own.first.is_none() || !own.second.is_none()) return own;
  Object detail = failure.item_or("detail"_n, None);
  if (is_text(detail)) detail = read_detail(detail);
  return is_map(detail) ? value_and_threshold(detail) : own;
}};

Function<double(Ref, Ref)> failure_violation{"_failure_violation(reason, failure)",
                                             [](Ref reason, Ref failure) {
  // Nothing to measure, so it counts as missing the threshold by its whole size.
  if (!is_map(failure)) return 1.0;
  const auto [measured, limit] = failure_metric_pair(failure);
  const double value = to_double(number(measured));
  const double threshold = to_double(number(limit));
  const bool is_minimum = minimum_reasons.get().contains(reason);
  // Positive when the gate is missed. A maximum of 0.5 and a value of 0.6 give 0.1, and divided by
  // the threshold 0.2.
  const double excess = is_minimum ? threshold - value : value - threshold;
  if (excess <= 0.0) return 0.0;
  const double scale = std::fabs(threshold);
  // A threshold of practically zero cannot serve as a scale, so the plain difference is returned.
  return excess / (scale <= 1e-12 ? 1.0 : scale);
}};

Function<Object(Ref)> failure_progress_key{"_failure_progress_key(result)", [](Ref result) {
  if (passes(result)) return make_tuple(0, 0.0);
  const Object failures = result.item_or("failures"_n, None);
  if (!is_map(failures)) return make_tuple(0, 0.0);
  double total = 0.0;
  for (const auto [reason, failure] : entries(failures))
    total += failure_violation(reason, failure);
  // Tuples compare by their first item, so fewer failures win over smaller ones: (1, 3.0) comes
  // before (2, 0.1).
  return make_tuple(failures.size(), total);
}};

}  // namespace genetic
