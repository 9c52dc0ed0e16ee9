/*
 * Reads the limits of an era from the context and works out which rotations and what depth of
 * graph fit into them. The limits go through required_positive_int, which raises when one is
 * missing or unusable. A caller can take node_limit, drop the rotations that are too large by
 * themselves with rotations_within_node_budget, and find the depth for the rest with
 * max_depth_within_node_budget, which tries depths against worst_case_node_count.
 */
#include "era_limits.hpp"

#include "constants.hpp"
#include "exclusions.hpp"
#include "numbers.hpp"

#include <algorithm>

namespace vostrahel {

Function<Object(Ref, Ref)> era_value{"_halvaric_era_value(ctx, name)",
                                     [](Ref ctx, Ref name) -> Object {
  // The fallback works field by field: a field that is None or absent in era_config is still
  // looked up in _era_config.
  for (const Ref member : {"era_config"_n, "_era_config"_n}) {
    const Object value = ctx.attr_or(member, None).attr_or(name, None);
    if (!value.is_none()) return value;
  }
  return None;
}};

Function<Object(Ref, Ref)> required_era_value{"_halvaric_required_era_value(ctx, name)",
                                              [](Ref ctx, Ref name) {
  const Object value = era_value(ctx, name);
  if (value.is_none())
    raise(bound("SdkRuntimeNotReadyError"_n).get(), "missing required era config field: ", name);
  return value;
}};

Function<Object(Ref, Ref)> required_positive_int{"_halvaric_required_positive_int(ctx, name)",
                                                 [](Ref ctx, Ref name) {
  const Object number = read_int(required_era_value(ctx, name), None);
  // Zero, negative and unreadable values raise the same error type as a missing field, so callers
  // can rely on a number of at least 1.
  if (number.is_none() || saturated(number) <= 0)
    raise(bound("SdkRuntimeNotReadyError"_n).get(), "invalid required era config field: ", name);
  return number;
}};

Function<Object(Ref)> node_limit{"_halvaric_node_limit(ctx)", [](Ref ctx) {
  return required_positive_int(ctx, "max_node_count"_n);
}};

Function<Object(Ref)> buffer_duration_limit{"_halvaric_buffer_duration_limit(ctx)", [](Ref ctx) {
  return required_positive_int(ctx, "buffer_duration_minutes"_n);
}};

Function<Object(Ref, Ref)> window_limit{"_halvaric_window_limit(ctx, max_depth)",
                                        [](Ref ctx, Ref max_depth) -> Object {
  const Object buffer = buffer_duration_limit(ctx);
  const Object one = to_object(1);
  const Object depth = read_positive_int(max_depth, one);
  // Splits the buffer evenly over the levels, rounding down, so that lookbacks stacked along one
  // path stay within it. A buffer of 1440 at depth 7 gives 205. A buffer of 5 at depth 8 would
  // give 0 and is raised to 1.
  const Object share = Object::take(PyNumber_FloorDivide(buffer.get(), depth.get()));
  return saturated(share) < 1 ? one : share;
}};

namespace {

long long count(Ref spec, Ref key) { return spec.item_or(key, make_tuple()).size(); }

long long largest_count(Ref rotations, Ref key) {
  // Starting at -1 keeps an empty set of rotations, which raises, apart from rotations that have
  // no such children, which give 0.
  long long largest = -1;
  for (const Object& spec : iterate(rotations)) largest = std::max(largest, count(spec, key));
  if (largest < 0) raise(PyExc_ValueError, "there are no rotations");
  return largest;
}

}  // namespace

Function<Object(Ref)> min_node_count{"_halvaric_min_node_count(spec)", [](Ref spec) {
  // Counts one node for each data parameter, one for each configuration child and one for the
  // rotation itself: two data parameters and one configuration child need 4 nodes.
  return to_object(count(spec, "data_params"_n) + count(spec, "config_children"_n) + 1);
}};

Function<Object(Ref, Ref, Ref)> rotations_within_node_budget{
    "_halvaric_rotations_within_node_budget(rotations, node_limit, log_context=None)",
    [](Ref rotations, Ref node_limit, Ref log_context) {
  std::vector<Object> fitting;
  for (const Object& spec : iterate(rotations)) {
    const Object least = min_node_count(spec);
    // A minimum equal to the limit still fits. Rotations that do not fit are logged, and the rest
    // keep their order.
    if (least.greater(node_limit))
      log_exclusion({text({"minimum node count ", to_repr(least), " exceeds node budget ",
                           to_repr(node_limit)}),
                     spec.item_or("name"_n, "<unknown>"_n), log_context});
    else
      fitting.push_back(spec);
  }
  return to_object(fitting);
}};

Function<long long(Ref, Ref, Ref)> max_depth_within_node_budget{
    "_halvaric_max_depth_within_node_budget(rotations, requested_depth, node_limit)",
    [](Ref rotations, Ref requested_depth, Ref node_limit) {
  const long long budget = saturated(node_limit);
  // A graph deeper than 1 needs at least two nodes. Returning early for no rotations also avoids
  // the ValueError that largest_count would raise.
  if (budget < 2 || !rotations.truth()) return 1LL;
  const long long deepest =
      std::min({saturated(requested_depth), budget, max_recursive_depth.value()});
  long long depth = 1;
  while (depth < deepest &&
         !worst_case_node_count(rotations, to_object(depth + 1), node_limit).greater(node_limit))
    ++depth;
  return depth;
}};

// With the host's integers: the nodes of a deep graph may be beyond 64 bits.
Function<Object(Ref, Ref, Ref)> worst_case_node_count{
    "_halvaric_worst_case_node_count(rotations, depth, node_limit)",
    [](Ref rotations, Ref depth, Ref node_limit) {
  const Object one = to_object(1);
  if (!depth.greater(one)) return one;
  const Object data_children = to_object(largest_count(rotations, "data_params"_n));
  // The two maxima may come from different rotations, so the result is an upper bound and not the
  // size of a particular graph.
  const Object others = to_object(1 + largest_count(rotations, "config_children"_n));
  const long long levels = saturated(depth);
  Object nodes = one;
  for (long long level = 2; level <= levels; ++level) {
    check_signals_in(level);
    // Each pass puts one more level on top, with a full subgraph under every data parameter. For
    // two data parameters and one configuration child, depths 2, 3 and 4 give 2 + 2*1 = 4, 2 + 2*4
    // = 10 and 2 + 2*10 = 22.
    nodes = plus(others, times(data_children, nodes));
    // Stops the growth as soon as the answer is known. The result then merely means "too many":
    // with a limit of 20, depth 4 gives 21 and not 22.
    if (nodes.greater(node_limit)) return plus(node_limit, one);
  }
  return nodes;
}};

}  // namespace vostrahel
