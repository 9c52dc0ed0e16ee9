// Where cleanup begins: what the batch driver calls at the fixed points of a batch, and what
// callers outside call.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// (processes, *, join_timeout=2.0): proof that all are gone, or ProcessCleanupError.
extern host::Function<host::Object(host::Ref, host::Ref)> terminate_process_workers;

// At the end of a batch: waits for the workers to leave by themselves before it ends them.
extern host::Function<host::Object(host::Ref, host::Ref)> join_cleanly;

extern host::Function<void(host::Ref, host::Ref)> terminate_one_for_timeout;

// Ends the workers that an earlier batch could not prove gone, then empties the caller's list.
extern host::Function<void(host::Ref)> retry_retained_worker_processes;

// Whether a worker has to stay in the caller's list for that.
extern host::Function<bool(host::Ref)> should_retain_process_for_cleanup_retry;

// A list of the given workers, if each is one.
extern host::Function<host::Object(host::Ref)> validated_process_workers;

// (queue, *, label)
extern host::Function<void(host::Ref, host::Ref)> close_queue_for_cleanup;

}  // namespace tarnwick
