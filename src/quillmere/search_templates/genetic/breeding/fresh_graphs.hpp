// New random graphs, and batches in which every graph is new to its run.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref, Ref)> fresh_random_candidates;
extern Function<Object(Ref, Ref, Ref)> fresh_random_candidates_for_rng;

// (context, template, graphs, structural keys of the run so far)
extern Function<Object(Ref, Ref, Ref, Ref)> run_deduplicated_batch;

}  // namespace genetic
