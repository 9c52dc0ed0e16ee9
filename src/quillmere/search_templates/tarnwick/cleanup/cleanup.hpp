// The end of workers: whoever ends one through this room gets proof that it and everything that it
// started is gone, or a ProcessCleanupError. The class `_OwnedWorkerProcess` stands here, too, and
// with it the start of workers.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// Starts several workers as `start` does with each, only that their anchors get ready side by side.
// What it raised for a worker stands at the worker's place, or nothing.
std::vector<host::Object> start_together(const std::vector<host::Object>& workers);

// (processes, *, join_timeout=2.0): proof that all are gone, or ProcessCleanupError.
extern host::Function<host::Object(host::Ref, host::Ref)> terminate_process_workers;

// The same for workers that are known to be some: (processes, seconds for each of three waits).
extern host::Function<host::Object(host::Ref, host::Ref)> terminate_and_join;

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
