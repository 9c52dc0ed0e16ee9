// The workers of a batch: made, started and replaced here. A worker never leaves the pool; what has
// ended is told apart by its exit code.
#pragma once

#include "batch/batch.hpp"

#include <optional>

namespace tarnwick {

host::Object make_process(Batch& batch);  // not started yet

// A worker that fails to start is replaced by a new one, as often as the batch's retries allow.
void start_process_with_init_retry(Batch& batch, host::Ref process);

// Adds a worker while there is work.
void replace_worker_if_needed(Batch& batch);

// Shows the caller the workers that live.
void refresh_worker_processes(const Batch& batch);

void show_worker_processes(const Batch& batch, const std::vector<host::Object>& processes);

host::Object process_for_pid(const Batch& batch, long long pid);  // or null

// Expects nothing more of a worker; what it was known to run, if anything.
std::optional<ActiveJob> forget_worker(Batch& batch, long long pid);

// Ends one worker now.
void end_worker(Batch& batch, host::Ref process);

// Before a terminal error is raised: no worker outlives the failing batch.
void terminate_batch_before_failure(const Batch& batch);

}  // namespace tarnwick
