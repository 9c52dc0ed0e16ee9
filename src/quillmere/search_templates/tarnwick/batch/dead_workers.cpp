#include "batch/dead_workers.hpp"

#include "batch/deadlines.hpp"
#include "batch/dispatch.hpp"
#include "batch/worker_exit.hpp"
#include "batch/worker_pool.hpp"
#include "cleanup_records.hpp"
#include "outside.hpp"
#include "records.hpp"

using namespace host;

namespace tarnwick {

namespace {

[[noreturn]] void fail(Batch& batch, long long failure_count, Ref candidate_index, Ref detail) {
  terminate_batch_before_failure(batch);
  raise_evaluation_error({.terminal_reason = bound("TERMINAL_WORKER_FAILED"_n),
                          .failure_count = to_object(failure_count),
                          .candidate_index = candidate_index,
                          .detail = detail});
}

// What a worker was running when it ended.
struct LostJob {
  long long position;
  long long attempt;
  std::optional<double> deadline;
  bool announced;  // its start signal had reached the parent
};

// A worker that was killed at its candidate's deadline was killed by its watchdog. The kill can
// come early for what the parent knows of the deadline; a candidate that has timed out before is
// not given the benefit of that doubt.
bool has_timed_out(const Batch& batch, Ref exitcode, const LostJob& job) {
  return job.deadline && exitcode.equals(to_object(-to_integer(bound("_SIGKILL"_n)))) &&
         (deadline_reached_with_observation_slop(monotonic(), *job.deadline,
                                                 to_object(batch.result_timeout_seconds)) ||
          batch.timeout_failures[job.position] > 0);
}

void charge_candidate(Batch& batch, const EndedWorker& worker, const LostJob& job) {
  const char* const context = job.announced ? "active_candidate" : "before_start_signal";
  const bool timed_out = has_timed_out(batch, worker.exitcode, job);
  const Object exit_context = text(context, timed_out ? "_timeout" : "");
  const Object detail = format_worker_exit_detail(worker.process, worker.exitcode, exit_context);
  const Object candidate_index = batch.candidate_index(job.position);
  const bool retrying = job.attempt < batch.retry_limit;
  log_worker_exit(worker.process, worker.exitcode, exit_context, candidate_index,
                  to_object(job.position), to_object(job.attempt),
                  to_object(batch.failures[job.position] + 1), to_object(retrying));
  if (timed_out) {
    refresh_worker_processes(batch);
    charge_timeout(batch,
                   {.position = job.position,
                    .exit_context = context,
                    .before_start_signal = !job.announced,
                    .worker_detail = detail},
                   job.attempt, worker.process);
    return;
  }
  ++batch.failures[job.position];
  batch.attempts[job.position] = job.attempt + 1;
  if (!retrying)
    fail(batch, batch.failures[job.position], candidate_index,
         job.announced ? detail
                       : text(detail, "; before the worker start signal reached the parent"));
  dispatch_candidate(batch, job.position, job.attempt + 1);
  replace_worker_if_needed(batch);
}

// The worker had nothing to do with any candidate.
void charge_batch(Batch& batch, const EndedWorker& worker) {
  ++batch.init_failures;
  const Object exit_context = to_object("before_candidate_start");
  const bool retrying = batch.init_failures <= batch.retry_limit;
  log_worker_exit(worker.process, worker.exitcode, exit_context, None, None, None,
                  to_object(batch.init_failures), to_object(retrying));
  if (!retrying)
    fail(batch, batch.init_failures, None,
         text(format_worker_exit_detail(worker.process, worker.exitcode, exit_context),
              "; before starting a candidate"));
  replace_worker_if_needed(batch);
}

void handle_end(Batch& batch, const EndedWorker& worker) {
  batch.handled_dead_processes.insert(worker.process.get());
  const Object pid = worker.process.attr_or("pid"_n, None);
  std::optional<double> deadline;
  std::optional<ActiveJob> active;
  if (!pid.is_none()) {
    const auto known = batch.unmapped_deadline_by_pid.find(to_integer(pid));
    if (known != batch.unmapped_deadline_by_pid.end()) deadline = known->second;
    active = forget_worker(batch, to_integer(pid));
  }

  if (active && !batch.pending.contains(active->position)) {
    replace_worker_if_needed(batch);
  } else if (active) {
    charge_candidate(batch, worker,
                     {active->position, active->attempt, active->earliest_deadline, true});
  } else if (const auto waiting = waiting_positions(batch); !waiting.empty()) {
    // It may have taken any of these jobs.
    const long long position = waiting.front();
    charge_candidate(batch, worker, {position, batch.attempts[position], deadline, false});
  } else {
    charge_batch(batch, worker);
  }
}

}  // namespace

std::vector<EndedWorker> ended_workers(const Batch& batch) {
  std::vector<EndedWorker> ended;
  for (const Object& process : batch.processes) {
    if (batch.handled_dead_processes.contains(process.get())) continue;
    const Object exitcode = process_exitcode(process);
    if (!exitcode.is_none()) ended.push_back({process, exitcode});
  }
  return ended;
}

bool handle_dead_workers(Batch& batch, const std::vector<EndedWorker>& ended) {
  for (const EndedWorker& worker : ended) {
    if (stop_if_requested(batch)) return true;
    handle_end(batch, worker);
  }
  if (!ended.empty()) refresh_worker_processes(batch);
  return !ended.empty();
}

}  // namespace tarnwick
