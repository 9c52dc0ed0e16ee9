// The border between the evaluating process and its workers: the context that makes them, the
// candidate as it arrives on their side, and what of an error may leave them.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// The host's fork context; ProcessEvaluationError where the platform cannot fork.
extern Function<Object()> fork_context;

Object make_child_candidate_class();  // _ChildCandidateEvaluation

// The candidate that `simulate` gets, from what `CandidateEvaluation.for_child` made.
extern Function<Object(Ref)> child_candidate_from_payload;

// The text of an error without the caller's data: for all but a refused priority, the class alone.
extern Function<Object(Ref)> redact_child_exception_detail;

}  // namespace tarnwick
