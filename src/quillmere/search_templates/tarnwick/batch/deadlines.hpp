// The time that an attempt may take, and what becomes of a candidate that used it up: its worker
// is ended, and the candidate is tried again or has failed.
//
// Deadlines are judged as of a moment at which everything that workers had answered was read, so
// that no finished work is charged as late.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

struct Batch;

// (now, deadline, timeout_seconds): a worker's end is seen a little late, so that its deadline
// counts as reached a little early.
extern host::Function<bool(double, double, host::Ref)> deadline_reached_with_observation_slop;

// (*, timeout_seconds, exit_context, before_start_signal=False, worker_detail=None)
extern host::Function<host::Object(host::Ref, host::Ref, bool, host::Ref)>
    format_candidate_timeout_detail;

// (*, timeout_seconds, exit_context, candidate_index, position, attempt=None, worker_pid=None)
extern host::Function<void(host::Ref, host::Ref, host::Ref, host::Ref, host::Ref, host::Ref)>
    log_candidate_timeout;

// One candidate's timeout, as events and errors tell it.
struct CandidateTimeout {
  long long position;
  const char* exit_context;
  bool before_start_signal = false;
  host::Object worker_detail = host::None;
};

// Counts a timeout against a candidate and ends its worker, if that has not ended already. The
// candidate is tried again; when its attempts are used up, its failure ends the batch, or waits
// until the others are done.
void charge_timeout(Batch& batch, const CandidateTimeout& timeout, long long attempt,
                    host::Ref worker);

// Ends the worker of the first candidate that is past its deadline; whether there was one.
bool handle_active_timeout(Batch& batch, double now);

// Nothing has happened for a whole budget, and no worker is to blame: the batch ends.
[[noreturn]] void handle_idle_timeout(Batch& batch);

// An idle worker has left a job waiting for a whole budget: the job or the worker is lost.
bool handle_unmapped_timeout(Batch& batch, double now);

}  // namespace tarnwick
