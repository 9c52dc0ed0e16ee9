// Evaluates a batch of graphs in worker processes. Whatever becomes of a worker, each graph gets
// its result: one that fails or takes too long gets a failed one, and the batch goes on.
#pragma once

#include "genetic.hpp"

namespace genetic {

// Records a result, and tells the ledger: (context, ledger, candidate index, result)
extern Function<void(Ref, Ref, Ref, Ref)> record_process_candidate_result_in_parent;

// (context, graphs, seconds for each candidate or None): the results in the order of the graphs
extern Function<Object(Ref, Ref, Ref)> evaluate_candidate_batch;

}  // namespace genetic
