// What the search tracker is told of the attempts that workers make: of their beginning, and of
// their end where no result tells it.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref, Ref)> create_process_attempt;  // (context, candidate index, graph)

// How far an attempt came when it failed. What came last counts.
struct Progress {
  bool dispatched;
  bool backtest_started;
  bool cancelled;
};

// (reason, detail, dispatched, backtest started, cancelled): why there are no stats
extern Function<Object(Ref, Ref, bool, bool, bool)> process_attempt_blocker;
// (context, and then the same)
extern Function<Object(Ref, Ref, Ref, bool, bool, Ref)> process_attempt_evidence;
// (context, attempt, and then the same)
extern Function<void(Ref, Ref, Ref, Ref, bool, bool, Ref)> finalize_process_failure_attempt;

// (context, event of the batch evaluator): the marker of an evaluation that has started, or None
extern Function<Object(Ref, Ref)> write_parent_tarnwick_attempt_marker;

}  // namespace genetic
