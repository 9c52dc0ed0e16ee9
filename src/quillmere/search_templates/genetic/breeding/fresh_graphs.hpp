// New random graphs.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref, Ref)> fresh_random_candidates;
extern Function<Object(Ref, Ref, Ref)> fresh_random_candidates_for_rng;

}  // namespace genetic
