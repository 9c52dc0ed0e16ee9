// One round of repairs: which results are its sources, which repaired graphs are new, and how the
// results of those are linked to their sources. What ended a round decides how the search goes on.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<bool(Ref)> improvement_terminal_ends_search;
// (reason, improvements of the generation, rounds of the generation)
extern Function<bool(Ref, Ref, Ref)> improvement_terminal_exhausts_near_misses;

// (context, results of the generation, results of the latest round, batch size)
extern Function<Object(Ref, Ref, Ref, Ref)> improvement_source_pool;

// (context, sources, structural keys evaluated so far, improvement depth limit, candidates left,
// limit of plans for each source). The new graphs join the evaluated keys.
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref)> derive_improvement_batch;

// (results, index of the first, improvement depth, the improvements that they come from)
extern Function<void(Ref, Ref, Ref, Ref)> annotate_candidate_results;

extern Function<Object(Ref)> elapsed_candidate_seconds;

}  // namespace genetic
