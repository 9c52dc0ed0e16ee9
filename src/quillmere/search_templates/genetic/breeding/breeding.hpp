// Breeds generation after generation of graphs: which results make parents, what becomes of them,
// and batches in which every graph is new to the run. Nothing here evaluates a graph.
#pragma once

#include "genetic.hpp"

namespace genetic {

// The graphs of one generation: (context, template, batch index, prior results, whether to start
// afresh)
extern Function<Object(Ref, Ref, Ref, Ref, bool)> candidate_batch;
// Those that the run has not had, and fresh ones in place of the others: (context, template,
// graphs, structural keys of the run so far)
extern Function<Object(Ref, Ref, Ref, Ref)> run_deduplicated_batch;

// How good a parent is, the higher the better: (result, diversity weight, parsimony weight)
extern Function<Object(Ref, Ref, Ref)> candidate_eliteness;

extern Function<Object(Ref)> context_max_depth;  // a positive integer, or None for no limit
extern Function<Object(Ref, Ref)> reaction_improvement_within_graph_max_depth;

}  // namespace genetic
