/*
 * Works out by when each worker must be heard from, and settles what a missed deadline costs.
 * handle_late_worker picks the worker that is most overdue, withdraws the job that is lost with it
 * and passes the candidate to charge_timeout. Workers that were already dead when found come to
 * withdraw_job_lost_with and charge_timeout from dead_workers.cpp, so both paths share the same
 * counts and the same outcomes: another attempt, an error kept for the end of the batch, or an
 * error raised at once.
 */
#include "batch/deadlines.hpp"

#include "batch/dispatch.hpp"
#include "batch/workers.hpp"
#include "outside.hpp"
#include "records.hpp"

#include <algorithm>
#include <cmath>

namespace tarnwick {

Function<bool(double, double, Ref)> deadline_reached_with_observation_slop{
    "_deadline_reached_with_observation_slop(now: float, deadline: float, "
    "timeout_seconds: float) -> bool",
    [](double now, double deadline, Ref timeout_seconds) {
  // A budget that cannot be read as a number is replaced by the poll interval, so that the
  // comparison can still be made.
  const double budget = if_readable([&] {
    return to_double(timeout_seconds);
  }).value_or(seconds("_RESULT_QUEUE_POLL_SECONDS"_n));
  const double fraction = seconds("_DEADLINE_OBSERVATION_SLOP_FRACTION"_n);
  // The slop is a share of the budget, at least a millisecond unless the cap is lower. With a
  // share of 0.1 and a cap of 0.5, say, a budget of 2 seconds gives 0.2, and a deadline of 100.0
  // counts as reached from 99.8.
  const double slop = std::min(std::max(0.001, std::max(0.001, budget) * fraction),
                               seconds("_MAX_DEADLINE_OBSERVATION_SLOP_SECONDS"_n));
  return now + slop >= deadline;
}};

Function<Object(Ref, Ref, bool, Ref)> format_candidate_timeout_detail{
    "_format_candidate_timeout_detail(*, timeout_seconds: float, exit_context: str, "
    "before_start_signal: bool = False, worker_detail: str | None = None) -> str",
    [](Ref timeout_seconds, Ref exit_context, bool before_start_signal, Ref worker_detail) {
  const Object budget =
      Object::take(PyUnicode_Format("%.3f"_n.get(), make_tuple(timeout_seconds).get()));
  // A budget of 30 gives "candidate process evaluation timed out; timeout_seconds=30.000;
  // exit_context=active_candidate". A worker detail that is None or empty adds nothing, not even
  // its separator.
  return text("candidate process evaluation timed out",
              before_start_signal ? " before the worker start signal reached the parent" : "",
              "; timeout_seconds=", budget, "; exit_context=", exit_context,
              worker_detail.truth() ? "; " : "", worker_detail.truth() ? worker_detail : ""_n);
}};

Function<void(Ref, Ref, Ref, Ref, Ref, Ref)> log_candidate_timeout{
    "_log_candidate_timeout(*, timeout_seconds: float, exit_context: str, "
    "candidate_index: int | None, position: int, attempt: int | None = None, "
    "worker_pid: int | None = None) -> None",
    [](Ref timeout_seconds, Ref exit_context, Ref candidate_index, Ref position, Ref attempt,
       Ref worker_pid) {
  warn(
      "process evaluation candidate timed out: exit_context=%s; candidate_index=%r; position=%r; "
      "attempt=%r; worker_pid=%r; timeout_seconds=%.3f",
      exit_context, candidate_index, position, attempt, worker_pid, timeout_seconds);
}};

void charge_timeout(Batch& batch, const CandidateTimeout& timeout) {
  const long long position = timeout.position;
  Candidate& candidate = batch.candidates[position];
  const Object context =
      to_object(timeout.before_start_signal ? "before_start_signal" : "active_candidate");
  const Object budget = to_object(batch.result_timeout_seconds);
  const long long attempt = candidate.attempt;
  log_candidate_timeout(
      {budget, context, candidate.index(), position, attempt, timeout.worker_pid});
  // Ended before the candidate is dispatched again, so that two attempts at it do not run side by
  // side.
  if (timeout.still_at_work != nullptr) end_worker(batch, *timeout.still_at_work);
  ++candidate.failures;
  const Object error =
      evaluation_error({.terminal_reason = bound("TERMINAL_WORKER_TIMEOUT"_n),
                        .failure_count = to_object(++candidate.timeouts),
                        .candidate_index = candidate.index(),
                        .detail = format_candidate_timeout_detail(
                            budget, context, timeout.before_start_signal, timeout.worker_detail)});
  if (attempt < batch.retry_limit) {
    const Object detail = error.attr("detail"_n);
    const Object reason = error.attr("terminal_reason"_n);
    emit_progress(batch, "error",
                  {position, attempt, candidate.index(), timeout.worker_pid, candidate.given},
                  "error"_k = detail, "failure_reason"_k = reason, "retrying"_k = true);
    dispatch_candidate(batch, position, attempt + 1);
  } else if (batch.drain_terminal_timeouts) {
    // The candidate leaves the pending ones, so the batch can go on with the others; the stored
    // error is raised once the batch is over.
    finish_candidate(batch, position);
    batch.terminal_errors.push_back(error);
  } else {
    // The workers are ended first, as raising leaves the batch's loop.
    terminate_batch_before_failure(batch);
    raise_object(error);
  }
}

double deadline_of(const Batch& batch, const Worker& worker) {
  const double budget = batch.result_timeout_seconds;
  // A long answer arrives piece by piece. Its worker has done its work in time.
  if (worker.answers.inside_message()) return worker.heard_at + budget;
  // An announced run has a deadline of its own, so the jobs in flight matter only to a worker that
  // has announced nothing.
  if (worker.run) return worker.run->deadline;

  double could_take = HUGE_VAL;  // since when there has been a job for it
  for (const long long position : in_flight(batch)) {
    const Candidate& candidate = batch.candidates[position];
    const auto holder = batch.jobs->holder(candidate.job);
    // Counts jobs that this worker has taken without announcing them, and those that it could
    // still take. Jobs held by others give it nothing to do.
    if (holder == worker.number || holder == Jobs::waiting)
      could_take = std::min(could_take, candidate.dispatched_at);
  }
  // The later of the two moments counts, so a worker does not pay for the time a job waited while
  // it was busy. Heard at 50 with a job dispatched at 55 and a budget of 30, it has until 85. With
  // no job the sum stays infinite.
  return std::max(worker.heard_at, could_take) + budget;
}

namespace {

// The candidate that a worker is running, or whose job it has taken without a word.
std::optional<long long> candidate_of(const Batch& batch, const Worker& worker) {
  if (worker.run) return worker.run->position;
  for (const long long position : in_flight(batch))
    if (batch.jobs->holder(batch.candidates[position].job) == worker.number) return position;
  return std::nullopt;
}

}  // namespace

std::optional<long long> withdraw_job_lost_with(Batch& batch, const Worker& worker) {
  if (const auto position = candidate_of(batch, worker)) {
    // This job belongs to the worker that is lost, so it is cleared without asking whether it
    // still waits.
    batch.jobs->clear(batch.candidates[*position].job);
    return position;
  }
  // The worker held nothing, so the lowest position whose job can still be withdrawn pays. A job
  // for which withdraw returns false is passed over.
  for (const long long position : in_flight(batch))
    if (batch.jobs->withdraw(batch.candidates[position].job)) return position;
  return std::nullopt;
}

void handle_late_worker(Batch& batch, double now) {
  Worker* late = nullptr;
  // Starting from now leaves out deadlines still ahead. At 100, with deadlines of 95, 90 and 110,
  // the second worker is chosen.
  double earliest = now;
  for (Worker& worker : batch.workers) {
    if (worker.ended) continue;
    const double deadline = deadline_of(batch, worker);
    if (deadline > earliest) continue;
    earliest = deadline;
    late = &worker;
  }
  if (late == nullptr) return;

  const bool announced = late->run.has_value();
  const auto position = withdraw_job_lost_with(batch, *late);
  if (!position) return;  // it was idle, and its job found another worker
  charge_timeout(batch, {.position = *position,
                         .worker_pid = late->process.attr("pid"_n),
                         .before_start_signal = !announced,
                         .still_at_work = late});
  // Reached only if charge_timeout has not raised: the candidate is then dispatched again or
  // finished.
  replace_worker_if_needed(batch);
}

}  // namespace tarnwick
