// In which order failed results are repaired. The keys are for ascending order.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref)> improvement_depth;  // how many repairs lie behind a result
extern Function<Object(Ref)> candidate_quality;

// The negated quality, the improvement depth and the candidate index.
extern Function<Object(Ref)> reaction_priority_key;

// First those that miss one constraint by little, the closest ahead; then the others by quality.
extern Function<Object(Ref)> reaction_repair_priority_key;

}  // namespace genetic
