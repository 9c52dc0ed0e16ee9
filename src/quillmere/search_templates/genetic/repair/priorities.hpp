// In which order failed results are repaired. The keys are for ascending order.
#pragma once

#include "genetic.hpp"

#include <tuple>

namespace genetic {

extern Function<Object(Ref)> improvement_depth;  // how many repairs lie behind a result
extern Function<double(Ref)> candidate_quality;

// The negated quality, the improvement depth and the candidate index.
using PriorityKey = std::tuple<double, Object, Object>;
extern Function<PriorityKey(Ref)> reaction_priority_key;

// First those that miss one constraint by little, the closest ahead; then the others by quality.
extern Function<Object(Ref)> reaction_repair_priority_key;

}  // namespace genetic
