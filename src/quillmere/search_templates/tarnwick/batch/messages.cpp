#include "batch/messages.hpp"

#include "batch/dispatch.hpp"
#include "batch/worker_pool.hpp"
#include "outside.hpp"
#include "records.hpp"

#include <algorithm>

using namespace host;

namespace tarnwick {

namespace {

// status, position, attempt, candidate index, worker pid, elapsed seconds, payload
using Message = std::tuple<std::string, long long, long long, Object, long long, double, Object>;

std::vector<ActiveJob>::iterator active_job(Batch& batch, long long worker_pid) {
  return std::ranges::find(batch.active_by_pid, worker_pid, &ActiveJob::worker_pid);
}

void handle_start(Batch& batch, const Attempt& attempt) {
  const long long pid = to_integer(attempt.worker_pid);
  if (const auto worker = batch.unmapped_deadline_by_pid.find(pid);
      worker != batch.unmapped_deadline_by_pid.end()) {
    const double not_started_at =
        std::max(batch.start_signals_read_until, batch.dispatched_at[attempt.position]);
    const ActiveJob job{pid, attempt.position, attempt.number, worker->second,
                        not_started_at + batch.result_timeout_seconds};
    const auto earlier = active_job(batch, pid);
    if (earlier == batch.active_by_pid.end())
      batch.active_by_pid.push_back(job);
    else
      *earlier = job;
  }
  batch.started_by[attempt.position] = pid;
  emit_progress(batch, "started", attempt);
}

// The worker is free again, unless it has announced its next job already.
void finish_job(Batch& batch, const Attempt& attempt) {
  const long long pid = to_integer(attempt.worker_pid);
  const auto job = active_job(batch, pid);
  if (job != batch.active_by_pid.end() && job->position == attempt.position &&
      job->attempt == attempt.number)
    batch.active_by_pid.erase(job);
}

void handle_success(Batch& batch, const Attempt& attempt, double elapsed, Ref payload) {
  const Object result = process_evaluation_result(attempt.candidate_index, payload, elapsed,
                                                  attempt.worker_pid, attempt.number);
  batch.results[attempt.position] = result;
  call_back(batch.config, "completed_result_callback"_n, result);
  batch.pending.erase(attempt.position);
  emit_progress(batch, "ok", attempt, "elapsed_simulation_seconds"_k = elapsed);
}

void handle_failure(Batch& batch, const Attempt& attempt, double elapsed, Ref payload) {
  const long long position = attempt.position;
  const Object failure_count = to_object(++batch.failures[position]);
  const long long next = batch.attempts[position] = attempt.number + 1;
  const bool retrying = next <= batch.retry_limit;
  const Object detail = to_text(payload);
  emit_progress(batch, "error", attempt, "elapsed_simulation_seconds"_k = elapsed,
                "error"_k = detail, "retrying"_k = retrying);
  warn(
      "process evaluation child simulation failed: error_class=child_exception; "
      "candidate_index=%r; position=%r; attempt=%r; worker_pid=%r; "
      "elapsed_simulation_seconds=%.6f; failure_count=%s; retrying=%s; error=%s",
      attempt.candidate_index, position, attempt.number, attempt.worker_pid, elapsed, failure_count,
      retrying, detail);
  if (retrying) {
    dispatch_candidate(batch, position, next);
    return;
  }
  terminate_batch_before_failure(batch);
  raise_evaluation_error({.terminal_reason = bound("TERMINAL_WORKER_FAILED"_n),
                          .failure_count = failure_count,
                          .candidate_index = attempt.candidate_index,
                          .detail = detail});
}

[[noreturn]] void fail_on_priority(Batch& batch, long long worker_pid, Ref payload) {
  forget_worker(batch, worker_pid);
  terminate_batch_before_failure(batch);
  refresh_worker_processes(batch);
  raise_evaluation_error({.terminal_reason = bound("TERMINAL_PROCESS_PRIORITY_FAILED"_n),
                          .failure_count = to_object(1),
                          .candidate_index = None,
                          .detail = payload});
}

}  // namespace

void handle_result_message(Batch& batch, Ref source) {
  const auto [status, position, number, candidate_index, worker_pid, elapsed, payload] =
      from_object<Message>(source);
  if (status == "priority_failed") fail_on_priority(batch, worker_pid, payload);
  // A worker that has ended can still be heard; nothing more is expected of it.
  if (const auto worker = batch.unmapped_deadline_by_pid.find(worker_pid);
      worker != batch.unmapped_deadline_by_pid.end())
    worker->second = monotonic() + batch.result_timeout_seconds;
  // A candidate can run twice; only its current attempt counts.
  if (!batch.pending.contains(position) || number < batch.attempts[position]) return;

  const Attempt attempt{position, number, candidate_index, to_object(worker_pid),
                        batch.candidate_list[position]};
  if (status == "started") {
    handle_start(batch, attempt);
    return;
  }
  if (elapsed > batch.result_timeout_seconds) {
    batch.started_by[position] = 0;  // nobody works on it any more: it is left to the deadlines
    return;
  }
  finish_job(batch, attempt);
  // An answer can be read before the start signal of its attempt, which is stale then.
  if (batch.started_by[position] == 0) {
    batch.started_by[position] = worker_pid;
    emit_progress(batch, "started", attempt);
  }
  if (status == "ok")
    handle_success(batch, attempt, elapsed, payload);
  else
    handle_failure(batch, attempt, elapsed, payload);
}

}  // namespace tarnwick
