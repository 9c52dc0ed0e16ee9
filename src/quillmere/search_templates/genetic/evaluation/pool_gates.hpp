// The two gates that a passing candidate meets before it is submitted: it must differ enough from
// the signals that its pool holds already, by mutual information and by correlation. Where that
// cannot be measured yet, the candidate stays, marked as pending.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref)> submission_mi_failure_detail;   // (context, score)
extern Function<void(Ref, Ref, Ref)> block_candidate_submission;  // (result, reason, detail)
extern Function<void(Ref, Ref, Ref)> set_candidate_mi_tracking;   // (context, result, score)
extern Function<void(Ref, Ref, Ref)> set_candidate_correlation_tracking;
extern Function<void(Ref, Ref, Ref)> mark_candidate_pool_metrics_pending;  // (result, payload, why)
extern Function<void(Ref, Ref)> clear_candidate_pool_metrics_pending;

// (context, result, payload): measures both again and decides
extern Function<void(Ref, Ref, Ref)> refresh_candidate_submission_pool_metrics;

}  // namespace genetic
