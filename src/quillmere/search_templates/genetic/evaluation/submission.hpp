// Queues passing candidates for submission: only after they were recorded, each once, the best of a
// batch first.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref)> submit_candidate;  // (context, result): the queue's answer
extern Function<Object(Ref)> rank_submittable_candidates;

}  // namespace genetic
