// What a caller hands to a batch evaluation and gets back from it.
#pragma once

#include <vector>

#include "host/host.hpp"

namespace tarnwick {

extern host::Record candidate_evaluation;       // CandidateEvaluation
extern host::Record process_evaluation_config;  // ProcessEvaluationConfig
extern host::Record process_evaluation_result;  // ProcessEvaluationResult

host::Object make_process_evaluation_error();  // the class ProcessEvaluationError

// The end of a batch that could not be completed.
struct EvaluationFailure {
  host::Object terminal_reason;  // one of the TERMINAL_… texts
  host::Object failure_count;
  host::Object candidate_index;  // None when no candidate is to blame
  host::Object detail;
  host::Object terminal_errors = host::None;  // the failures that this one stands for
};

host::Object evaluation_error(const EvaluationFailure& failure);
[[noreturn]] void raise_evaluation_error(const EvaluationFailure& failure);

// Several failures of one batch as one error: the first one's, with all of them attached.
[[noreturn]] void raise_together(const std::vector<host::Object>& errors, host::Ref detail);

}  // namespace tarnwick
