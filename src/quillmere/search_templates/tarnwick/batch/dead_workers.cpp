/*
 * Finds workers whose process has an exit code and settles the loss of each. The work is split in
 * two: ended_workers only collects, so that the caller can read what these workers had still said,
 * and handle_dead_workers then charges and replaces them. A worker's end is charged to a candidate
 * if a job can be withdrawn for it, and otherwise to the batch's own count of failures. Either
 * charge returns only if there is to be another try; a failure that is final leaves as an error,
 * except for a timeout that the batch drains.
 */
#include "batch/dead_workers.hpp"

#include "batch/deadlines.hpp"
#include "batch/dispatch.hpp"
#include "batch/worker_exit.hpp"
#include "batch/workers.hpp"
#include "cleanup_records.hpp"
#include "groups/groups.hpp"
#include "outside.hpp"
#include "records.hpp"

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
  bool announced;
  double deadline;  // before it, the watchdog of the worker did not end it
};

// A worker that was killed at its candidate's deadline was killed by its watchdog. The kill can
// come early for what the parent knows of the deadline; a candidate that has timed out before is
// not given the benefit of that doubt.
bool has_timed_out(const Batch& batch, Ref exitcode, const LostJob& job) {
  // A process killed by a signal has the negated signal number as its exit code, so SIGKILL shows
  // as -9. An unknown exit code gets the same treatment, as it cannot rule out a kill.
  const bool was_killed = exitcode.equals(to_object(-to_integer(bound("_SIGKILL"_n))));
  return (was_killed || exitcode.equals(to_object(unknown_exit))) &&
         (deadline_reached_with_observation_slop(monotonic(), job.deadline,
                                                 to_object(batch.result_timeout_seconds)) ||
          batch.candidates[job.position].timeouts > 0);
}

void charge_candidate(Batch& batch, Ref process, Ref exitcode, const LostJob& job) {
  Candidate& candidate = batch.candidates[job.position];
  const bool timed_out = has_timed_out(batch, exitcode, job);
  const Object exit_context =
      text(job.announced ? "active_candidate" : "before_start_signal", timed_out ? "_timeout" : "");
  const Object detail = format_worker_exit_detail(process, exitcode, exit_context);
  // Attempts count from 0: with a retry limit of 2, the ends of attempts 0 and 1 lead to another
  // try, and that of attempt 2 is final.
  const bool retrying = candidate.attempt < batch.retry_limit;
  // The failure is logged as failures + 1 because it is counted only below, here or in
  // charge_timeout.
  log_worker_exit({process, exitcode, exit_context, candidate.index(), job.position,
                   candidate.attempt, candidate.failures + 1, retrying});
  if (timed_out) {
    // charge_timeout counts the failure and decides on the retry itself, so this path must return
    // before the count below. It gets no still_at_work, as the process has already ended.
    charge_timeout(batch, {.position = job.position,
                           .worker_pid = process.attr_or("pid"_n, None),
                           .before_start_signal = !job.announced,
                           .worker_detail = detail});
    return;
  }
  ++candidate.failures;
  if (!retrying)
    fail(batch, candidate.failures, candidate.index(),
         job.announced ? detail
                       : text(detail, "; before the worker start signal reached the parent"));
  dispatch_candidate(batch, job.position, candidate.attempt + 1);
}

// The worker had nothing to do with any candidate.
void charge_batch(Batch& batch, Ref process, Ref exitcode) {
  // One count for all workers of the batch. It is raised before the comparison, hence the <=: with
  // a retry limit of 2, the third such end is fatal.
  ++batch.init_failures;
  const Object exit_context = to_object("before_candidate_start");
  const bool retrying = batch.init_failures <= batch.retry_limit;
  log_worker_exit(
      {process, exitcode, exit_context, None, None, None, batch.init_failures, retrying});
  if (!retrying)
    fail(batch, batch.init_failures, None,
         text(format_worker_exit_detail(process, exitcode, exit_context),
              "; before starting a candidate"));
}

void handle_end(Batch& batch, Worker& worker, Ref exitcode) {
  const bool announced = worker.run.has_value();
  // Without a job of its own, the worker may cost a candidate that was only waiting; announced is
  // false then.
  const auto position = withdraw_job_lost_with(batch, worker);
  expect_nothing_more(batch, worker);
  refresh_worker_processes(batch);
  if (position) {
    // The budget runs from when the job was taken: taken at 100.0 with a budget of 30 seconds, it
    // ends at 130.0.
    const double taken_at = batch.jobs->taken_at(batch.candidates[*position].job);
    charge_candidate(batch, worker.process, exitcode,
                     {*position, announced, taken_at + batch.result_timeout_seconds});
  } else {
    charge_batch(batch, worker.process, exitcode);
  }
  clear_away(worker);
  replace_worker_if_needed(batch);
}

}  // namespace

std::vector<EndedWorker> ended_workers(Batch& batch) {
  // Collected before anything is handled, because handling makes new workers. Appending to a deque
  // invalidates its iterators but not references to its elements, so the references kept here stay
  // good.
  std::vector<EndedWorker> ended;
  for (Worker& worker : batch.workers) {
    if (worker.ended) continue;
    const Object exitcode = process_exitcode(worker.process);
    if (!exitcode.is_none()) ended.push_back({worker, exitcode});
  }
  return ended;
}

void handle_dead_workers(Batch& batch, const std::vector<EndedWorker>& ended) {
  for (const EndedWorker& end : ended) {
    // Asked anew before each worker, since a stop leaves nothing pending that could be charged or
    // tried again.
    if (stop_if_requested(batch)) return;
    if (!end.worker.ended) handle_end(batch, end.worker, end.exitcode);
  }
}

}  // namespace tarnwick
