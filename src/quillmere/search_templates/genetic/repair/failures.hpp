// What a candidate result says of its failures, and how far it is from passing. Its "failures" map
// each reason to an item that may tell the measured value and the threshold.
#pragma once

#include "genetic.hpp"

#include <utility>

namespace genetic {

inline const Global repairable_reasons{"_REACTION_FAILURE_REASONS"};

bool any_in(Ref reasons, Ref container);

// Whether a result failed what makes it a near miss, though no repair can mend it; and whether it
// failed that or what a repair can mend.
extern Function<bool(Ref)> has_gate_near_miss_failure;
extern Function<Object(Ref)> has_actionable_near_miss_failure;

extern Function<bool(Ref, Ref)> has_failure_reason;  // passing or not: (result, reasons)
extern Function<Object(Ref)> failure_signature;      // the sorted reasons, as a tuple

// The value and the threshold of one failure; None where it does not tell.
extern Function<std::pair<Object, Object>(Ref)> failure_metric_pair;

// By what share of its threshold a value misses it: (reason, failure)
extern Function<double(Ref, Ref)> failure_violation;
// A tuple: how many gates a result failed, and the sum of the violations. The smaller, the better.
extern Function<Object(Ref)> failure_progress_key;

}  // namespace genetic
