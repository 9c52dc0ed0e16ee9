// The time that an attempt may take, and what becomes of a candidate that used it up: it is tried
// again or has failed.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

struct Batch;
struct Worker;

// (now, deadline, timeout_seconds): a worker's end is seen a little late, so that its deadline
// counts as reached a little early.
extern Function<bool(double, double, Ref)> deadline_reached_with_observation_slop;

// (*, timeout_seconds, exit_context, before_start_signal=False, worker_detail=None)
extern Function<Object(Ref, Ref, bool, Ref)> format_candidate_timeout_detail;

// (*, timeout_seconds, exit_context, candidate_index, position, attempt=None, worker_pid=None)
extern Function<void(Ref, Ref, Ref, Ref, Ref, Ref)> log_candidate_timeout;

// One candidate's timeout, as events and errors tell it.
struct CandidateTimeout {
  long long position;
  Object worker_pid;
  bool before_start_signal = false;  // its worker had not announced it
  Object worker_detail = None;
  Worker* still_at_work = nullptr;
};

// Counts a timeout against a candidate, and ends its worker if that is still at work. The candidate
// is tried again; when its attempts are used up, its failure ends the batch, or waits until the
// others are done.
void charge_timeout(Batch& batch, const CandidateTimeout& timeout);

// By when a worker has to give a sign of life; infinite while there is nothing for it to do.
double deadline_of(const Batch& batch, const Worker& worker);

// The candidate that pays when a worker is ended or has ended: the one that it was running or had
// taken; or else the first that waited for a worker, if any. Its job is withdrawn.
std::optional<long long> withdraw_job_lost_with(Batch& batch, const Worker& worker);

// Ends the worker that is past its deadline, the first of several.
void handle_late_worker(Batch& batch, double now);

}  // namespace tarnwick
