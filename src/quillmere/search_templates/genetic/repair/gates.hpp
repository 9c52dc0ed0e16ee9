// The gates that a search sets for its candidates, asked once more: a result is recorded under one
// reason only, and a repair wants to know every gate that it broke, and by how much.
#pragma once

#include "genetic.hpp"

#include <utility>

namespace genetic {

// What the gates measure of a result, or of bare statistics.
extern Function<Object(Ref)> stats_gate_metrics_for_result;

// The broken gates that a repair can mend, each reason with its evidence: (context, result)
extern Function<Object(Ref, Ref)> expanded_threshold_failures;
// The result itself, or a copy that also has the failures that it did not tell.
extern Function<Object(Ref, Ref)> with_expanded_reaction_failures;

// The Sharpe ratio of a result, and the least one of the gate that it broke; None where unknown.
extern Function<std::pair<Object, Object>(Ref)> sharpe_reaction_metric_pair;
extern Function<Object(Ref)> sharpe_reaction_value;
// Whether the opposite of a signal would reach the Sharpe ratio that the signal missed.
extern Function<bool(Ref)> is_negative_sharpe_reaction_candidate;

}  // namespace genetic
