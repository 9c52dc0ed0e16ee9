// Results that failed and are worth repairing, or breeding from, all the same.
#pragma once

#include "genetic.hpp"

namespace genetic {

// A tuple for ascending order: what is closest to passing comes first.
extern Function<Object(Ref)> actionable_near_miss_key;

}  // namespace genetic
