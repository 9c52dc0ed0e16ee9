// Evaluates graphs, and hands on those that pass. Every result is recorded once and queued once,
// whoever asks again.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref)> parallel_evaluation_workers;  // (context, number of candidates)

// Evaluates graphs in worker processes. Whatever becomes of a worker, each graph gets its result:
// one that fails or takes too long gets a failed one, and the batch goes on.
// (context, graphs, seconds for each candidate or None): the results in the order of the graphs
extern Function<Object(Ref, Ref, Ref)> evaluate_candidate_batch;

// When a batch fails as a whole: whether the search ends with it, or else a failed result for each
// graph (graphs, error).
extern Function<bool(Ref)> tarnwick_error_is_search_fatal;
extern Function<Object(Ref, Ref)> tarnwick_error_results;

// Both take the search context and results. What was recorded or queued before is passed over.
extern Function<void(Ref, Ref)> record_candidate_results_in_parent;
extern Function<void(Ref, Ref)> submit_submittable_candidates;

}  // namespace genetic
