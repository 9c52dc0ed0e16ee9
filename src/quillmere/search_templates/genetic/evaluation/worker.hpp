// One candidate evaluated in a worker process. The search context there is a copy that still knows
// how to write records, queue submissions and fetch files, which only the parent may do; meanwhile
// these members are replaced, and then put back.
#pragma once

#include "genetic.hpp"

namespace genetic {

// Stands in for the context's record operation: (context, graph, passed, reason, stats, per-column
// stats, elapsed seconds, tracked metrics, what else is given)
extern Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> child_safe_record;

extern Function<Object(Ref)> forbid_child_parent_operation;

// Stands in for the engine's markers. Before a backtest it asks the parent for an attempt, and
// waits for it: (requests, answers by candidate, candidate index, attempt number, evaluation state,
// and the arguments that were meant for the marker)
extern Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> signal_child_backtest_boundary;

// (object, member, replacement): what is needed to put the member back, or None if there is none
extern Function<Object(Ref, Ref, Ref)> replace_child_parent_operation;
extern Function<void(Ref, Ref)> restore_child_parent_operation;

Object make_child_sync_snapshot_class();
extern Function<Object(Ref)> prefetch_found_pnl_files;  // in the parent, for all workers

// (context, candidate, found PnL files, requests, answers by candidate): the candidate result
extern Function<Object(Ref, Ref, Ref, Ref, Ref)> process_simulate_candidate;

}  // namespace genetic
