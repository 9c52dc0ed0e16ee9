// How a worker ended and what usually causes such an end, for the people who read logs and errors.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

extern host::Record worker_exit_classification;  // WorkerExitClassification

extern host::Function<host::Object(host::Ref)> signal_name;
extern host::Function<host::Object(host::Ref)> classify_worker_exit;

// (process, exitcode, *, exit_context)
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> format_worker_exit_detail;

// (process, exitcode, *, exit_context, candidate_index, position, attempt, failure_count, retrying)
extern host::Function<void(host::Ref, host::Ref, host::Ref, host::Ref, host::Ref, host::Ref,
                           host::Ref, host::Ref)>
    log_worker_exit;

}  // namespace tarnwick
