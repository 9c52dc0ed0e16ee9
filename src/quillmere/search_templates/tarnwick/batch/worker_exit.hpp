// How a worker ended and what usually causes such an end, for the people who read logs and errors.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

extern Record worker_exit_classification;  // WorkerExitClassification

extern Function<Object(Ref)> signal_name;
extern Function<Object(Ref)> classify_worker_exit;

// (process, exitcode, *, exit_context)
extern Function<Object(Ref, Ref, Ref)> format_worker_exit_detail;

// (process, exitcode, *, exit_context, candidate_index, position, attempt, failure_count, retrying)
extern Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> log_worker_exit;

}  // namespace tarnwick
