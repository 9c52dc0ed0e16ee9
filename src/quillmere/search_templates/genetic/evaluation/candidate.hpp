// Turns one graph into one candidate result (result.hpp).
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref)> simulate_candidate;  // (context, graph)

// (context, graph, what its evaluation raised)
extern Function<Object(Ref, Ref, Ref)> candidate_exception_result;

// (context, evaluation record, stats): reason, detail and the metrics to record with them
extern Function<std::array<Object, 3>(Ref, Ref, Ref)> derive_candidate_failure;

// Whether the evidence says that a backtest ran to its end.
bool has_completed_backtest(Ref attempt_evidence);

}  // namespace genetic
