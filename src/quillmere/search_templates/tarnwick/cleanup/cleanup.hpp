// The end of workers: whoever ends one through this room gets proof that it and everything that it
// started is gone, or a ProcessCleanupError. The class `_OwnedWorkerProcess` stands here, too, and
// with it the start of workers.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// Starts several workers as `start` does with each, only that their anchors get ready side by side.
// What it raised for a worker stands at the worker's place, or nothing.
std::vector<Object> start_together(const std::vector<Object>& workers);

// (processes, *, join_timeout=2.0): proof that all are gone, or ProcessCleanupError.
extern Function<Object(Ref, Ref)> terminate_process_workers;

// The same for workers that are known to be some: (processes, seconds for each of three waits).
extern Function<Object(Ref, Ref)> terminate_and_join;

// At the end of a batch: waits for the workers to leave by themselves before it ends them.
extern Function<Object(Ref, Ref)> join_cleanly;

extern Function<void(Ref, Ref)> terminate_one_for_timeout;

// Ends the workers that an earlier batch could not prove gone, then empties the caller's list.
extern Function<void(Ref)> retry_retained_worker_processes;

// Whether a worker has to stay in the caller's list for that.
extern Function<bool(Ref)> should_retain_process_for_cleanup_retry;

bool is_host_process(Ref process);

// A list of the given workers, if each is one.
extern Function<Object(Ref)> validated_process_workers;

// (queue, *, label)
extern Function<void(Ref, Ref)> close_queue_for_cleanup;

}  // namespace tarnwick
