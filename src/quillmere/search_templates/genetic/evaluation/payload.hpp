// What is handed to the submission queue for a candidate that passed: a dictionary that names it
// and carries its graph, its stats and where it came from. It is built once, kept in the candidate
// result, and patched afterwards.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref)> candidate_stats_payload;    // (context, result)
extern Function<Object(Ref, Ref)> ensure_payload_market_era;  // (payload, context)

// (context, result, whether to ask the pool gates again): None for a candidate that does not pass
extern Function<Object(Ref, Ref, bool)> ensure_candidate_submission_payload;

extern Function<Object(Ref)> candidate_eval_id;
extern Function<Object(Ref)> candidate_rejection_reason;  // the first failure, or None

}  // namespace genetic
