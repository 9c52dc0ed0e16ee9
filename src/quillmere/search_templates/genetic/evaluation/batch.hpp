// A batch of graphs in worker processes, from its first candidate to its last.
#pragma once

#include "genetic.hpp"

namespace genetic {

// Records a result, and tells the ledger: (context, ledger, candidate index, result)
extern Function<void(Ref, Ref, Ref, Ref)> record_process_candidate_result_in_parent;

}  // namespace genetic
