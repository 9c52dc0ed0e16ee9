// One graph becomes one candidate result: a dictionary that the search fills in as it learns more.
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

extern Function<Object(Ref, Ref)> simulate_candidate;  // (context, graph)

// (context, graph, what its evaluation raised)
extern Function<Object(Ref, Ref, Ref)> candidate_exception_result;

// (context, evaluation record, stats): reason, detail and the metrics to record with them
extern Function<std::array<Object, 3>(Ref, Ref, Ref)> derive_candidate_failure;

bool passes(Ref candidate);

// Whether the evidence says that a backtest ran to its end.
bool has_completed_backtest(Ref attempt_evidence);

}  // namespace genetic
