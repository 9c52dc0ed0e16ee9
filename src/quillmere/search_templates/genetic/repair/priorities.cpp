#include "repair/priorities.hpp"

#include "repair/failures.hpp"
#include "values.hpp"

namespace genetic {

namespace {

const Global constraint_reasons{"_CLOSE_CONSTRAINT_REPAIR_FAILURE_REASONS"};

Object integer(Ref result, Ref key) {
  const Object value = result.item_or(key, to_object(0));
  return if_readable([&] { return to_int(value); }).value_or(to_object(0));
}

bool misses_one_constraint_by_little(Ref result, long long failures, double violation) {
  return failures == 1 && violation <= 1.0 &&
         any_in(failure_signature(result), constraint_reasons.get());
}

}  // namespace

Function<Object(Ref)> improvement_depth{"_improvement_depth(result)", [](Ref result) {
  return integer(result, "improvement_depth"_n);
}};

Function<double(Ref)> candidate_quality{"_candidate_quality(result)", [](Ref result) {
  const Object sharpe = result.item_or("sharpe"_n, to_object(0.0));
  return to_double(number(result.item_or("quality_score"_n, sharpe)));
}};

Function<PriorityKey(Ref)> reaction_priority_key{"_reaction_priority_key(result)",
                                                 [](Ref result) -> PriorityKey {
  const Object index = integer(result, "candidate_index"_n);
  const double quality = candidate_quality(result);
  return {-quality, improvement_depth(result), index};
}};

Function<Object(Ref)> reaction_repair_priority_key{"_reaction_repair_priority_key(result)",
                                                   [](Ref result) {
  const auto [failures, violation] = failure_progress_key(result);
  if (misses_one_constraint_by_little(result, failures, violation)) {
    const Object index = integer(result, "candidate_index"_n);
    return make_tuple(0, violation, improvement_depth(result), -candidate_quality(result), index);
  }
  const auto [cost, depth, index] = reaction_priority_key(result);
  return make_tuple(1, cost, depth, index);
}};

}  // namespace genetic
