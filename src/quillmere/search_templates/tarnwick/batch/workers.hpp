// The workers of a batch: made, started and replaced here. A worker never leaves the batch; what
// has ended is marked so.
#pragma once

#include "batch/batch.hpp"

namespace tarnwick {

using namespace host;

Worker& make_worker(Batch& batch);  // not started yet

// A worker that fails to start is replaced by a new one, as often as the batch's retries allow.
void start_workers(Batch& batch, std::vector<Worker*> workers);

// Adds a worker while there is work.
void replace_worker_if_needed(Batch& batch);

std::vector<Object> processes_of(const Batch& batch);  // all, in the order made

// Shows the caller the workers that live.
void refresh_worker_processes(const Batch& batch);

void show_worker_processes(const Batch& batch, const std::vector<Object>& processes);

// For one that has ended. Whatever job it still has waits for another worker again.
void expect_nothing_more(Batch& batch, Worker& worker);

// Ends one worker now.
void end_worker(Batch& batch, Worker& worker);

// Ends what a dead worker has left running, and closes its descriptors: a batch may see many die.
void clear_away(const Worker& worker);

// Before a terminal error is raised: no worker outlives the failing batch.
void terminate_batch_before_failure(const Batch& batch);

}  // namespace tarnwick
