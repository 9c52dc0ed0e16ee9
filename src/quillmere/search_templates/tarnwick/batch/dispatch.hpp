// Hands candidates to the workers, a few for each at a time, and tells the caller what happens.
#pragma once

#include "batch/batch.hpp"
#include "batch/callbacks.hpp"

namespace tarnwick {

using namespace host;

bool stop_if_requested(Batch& batch);  // a stop leaves nothing pending

// Lets the job of an attempt wait for a worker: a candidate's first, or a retry.
void dispatch_candidate(Batch& batch, long long position, long long attempt);

// Sends first attempts in order, as far as the window allows.
void top_up_dispatch(Batch& batch);

void log_dispatch_progress(Batch& batch);

void finish_candidate(Batch& batch, long long position);

// The candidates that were dispatched and are not finished, lowest first.
std::vector<long long> in_flight(const Batch& batch);

template <class... T>
void emit_progress(const Batch& batch, const char* event, const Attempt& attempt,
                   const KeywordArgument<T>&... more) {
  send_event(batch.config, event,
             {.pending_count = batch.pending.size(), .worker_count = batch.worker_count}, attempt,
             more...);
}

}  // namespace tarnwick
