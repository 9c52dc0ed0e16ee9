// What a caller hands to a batch evaluation and gets back from it.
#pragma once

#include <vector>

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

extern Record candidate_evaluation;       // CandidateEvaluation
extern Record process_evaluation_config;  // ProcessEvaluationConfig
extern Record process_evaluation_result;  // ProcessEvaluationResult

Object make_process_evaluation_error();  // the class ProcessEvaluationError

// The end of a batch that could not be completed.
struct EvaluationFailure {
  Object terminal_reason;  // one of the TERMINAL_… texts
  Object failure_count;
  Object candidate_index;  // None when no candidate is to blame
  Object detail;
  Object terminal_errors{};  // the failures that this one stands for, if any
};

Object evaluation_error(const EvaluationFailure& failure);
[[noreturn]] void raise_evaluation_error(const EvaluationFailure& failure);

// Several failures of one batch as one error: the first one's, with all of them attached.
[[noreturn]] void raise_together(const std::vector<Object>& errors, Ref detail);

}  // namespace tarnwick
