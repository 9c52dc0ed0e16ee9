/*
 * Turns results into tuples whose ascending order is the order of repair. The general key puts
 * high quality first, then few earlier repairs, then a low index. The repair key places a leading
 * 0 or 1 ahead of this, so that close misses of a constraint come before everything else.
 */
#include "repair/priorities.hpp"

#include "repair/failures.hpp"
#include "values.hpp"

namespace genetic {

namespace {

const Global constraint_reasons{"_CLOSE_CONSTRAINT_REPAIR_FAILURE_REASONS"};

Object integer(Ref result, Ref key) {
  const Object value = result.item_or(key, to_object(0));
  // A missing or unreadable entry counts as 0, so that such a result can still be sorted.
  return if_readable([&] { return to_int(value); }).value_or(to_object(0));
}

bool misses_one_constraint_by_little(Ref progress, Ref signature) {
  // A progress that begins (1, 0.4) qualifies, while (2, 0.1) and (1, 1.5) do not.
  return progress.item(0).equals(to_object(1)) && to_double(progress.item(1)) <= 1.0 &&
         any_in(signature, constraint_reasons.get());
}

}  // namespace

Function<Object(Ref)> improvement_depth{"_improvement_depth(result)", [](Ref result) {
  return integer(result, "improvement_depth"_n);
}};

Function<Object(Ref)> candidate_quality{"_candidate_quality(result)", [](Ref result) {
  const Object sharpe = result.item_or("sharpe"_n, to_object(0.0));
  // The Sharpe ratio stands in only when there is no quality_score entry, and 0.0 when both are
  // absent.
  return number(result.item_or("quality_score"_n, sharpe));
}};

Function<Object(Ref)> reaction_priority_key{"_reaction_priority_key(result)", [](Ref result) {
  const Object index = integer(result, "candidate_index"_n);
  const Object cost = negated(candidate_quality(result));
  return make_tuple(cost, improvement_depth(result), index);
}};

Function<Object(Ref)> reaction_repair_priority_key{"_reaction_repair_priority_key(result)",
                                                   [](Ref result) {
  const Object progress = failure_progress_key(result);
  const Object signature = failure_signature(result);
  if (misses_one_constraint_by_little(progress, signature)) {
    const Object index = integer(result, "candidate_index"_n);
    const Object depth = improvement_depth(result);
    return make_tuple({0, progress.item(1), depth, negated(candidate_quality(result)), index});
  }
  const Object key = to_tuple(reaction_priority_key(result));
  // A quality of 1.5, depth 0 and index 7 give (1, -1.5, 0, 7). The leading item differs from that
  // of the close misses, so tuples of the two shapes are never compared beyond it.
  return plus(make_tuple(1), key);
}};

}  // namespace genetic
