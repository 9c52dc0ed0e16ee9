// Mends graphs that nearly passed: finds every gate that a failed result broke, chooses the results
// worth repairing, and turns them into new graphs by the plans of the package's reactions. Nothing
// here evaluates a graph.
#pragma once

#include "genetic.hpp"

namespace genetic {

// All thresholds that the search context knows, as the engine's gates take them.
extern Function<Object(Ref)> context_thresholds;

// --- one round of repairs. What ended it decides how the search goes on.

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

// --- results that failed

extern Function<bool(Ref)> has_reaction_failure;     // one that a repair can mend
extern Function<bool(Ref, Ref)> is_improved_result;  // (result, the one it was made from)

// Those that are worth breeding from all the same: (context, results, batch size), or (results,
// batch size, None) to take the results as they are. Begins with the best of each set of failed
// gates that a repair can mend.
extern Function<Object(Ref, Ref, Ref)> select_actionable_near_miss_parents;

}  // namespace genetic
