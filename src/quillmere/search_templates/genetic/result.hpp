// What the search knows of one evaluated graph: a dictionary that it fills in as it learns more.
//
//   graph, passes            what was evaluated, and whether it may still be submitted
//   failures                 from each reason to {"reason", "detail"}; the first one counts
//   stats, per_column_stats, sharpe, quality_score, correlation, backtest_timing
//   tracking_metric_kwargs   what is recorded beside them: metrics, and a verdict for each gate
//   attempt_evidence, source_attempt_id, worker_pid, process_attempt, elapsed_simulation_seconds
//   eval_id, submission_payload
//   candidate_index, improvement_depth
//
// A missing entry reads as None.
#pragma once

#include "genetic.hpp"

namespace genetic {

bool passes(Ref result);

// One of its failures; the short form leaves out a detail that is None.
Object failure_item(Ref reason, Ref detail);
Object short_failure_item(Ref reason, Ref detail);

}  // namespace genetic
