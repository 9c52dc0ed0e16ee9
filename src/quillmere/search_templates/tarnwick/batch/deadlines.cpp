#include "batch/deadlines.hpp"

#include "batch/dispatch.hpp"
#include "batch/worker_pool.hpp"
#include "outside.hpp"
#include "records.hpp"

#include <algorithm>

using namespace host;

namespace tarnwick {

Function<bool(double, double, Ref)> deadline_reached_with_observation_slop{
    "_deadline_reached_with_observation_slop(now: float, deadline: float, "
    "timeout_seconds: float) -> bool",
    [](double now, double deadline, Ref timeout_seconds) {
  const double budget = if_readable([&] {
    return to_double(timeout_seconds);
  }).value_or(seconds("_RESULT_QUEUE_POLL_SECONDS"_n));
  const double fraction = seconds("_DEADLINE_OBSERVATION_SLOP_FRACTION"_n);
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

namespace {

Object timeout_error(const Batch& batch, const CandidateTimeout& timeout) {
  const Object detail = format_candidate_timeout_detail(
      to_object(batch.result_timeout_seconds), to_object(timeout.exit_context),
      timeout.before_start_signal, timeout.worker_detail);
  return evaluation_error({.terminal_reason = bound("TERMINAL_WORKER_TIMEOUT"_n),
                           .failure_count = to_object(batch.timeout_failures[timeout.position]),
                           .candidate_index = batch.candidate_index(timeout.position),
                           .detail = detail});
}

// Whether the candidate may be tried again.
bool count_timeout(Batch& batch, const CandidateTimeout& timeout, long long attempt,
                   Ref worker_pid) {
  const long long position = timeout.position;
  log_candidate_timeout(to_object(batch.result_timeout_seconds), to_object(timeout.exit_context),
                        batch.candidate_index(position), to_object(position), to_object(attempt),
                        worker_pid);
  ++batch.failures[position];
  ++batch.timeout_failures[position];
  batch.attempts[position] = std::max(batch.attempts[position], attempt + 1);
  return batch.attempts[position] <= batch.retry_limit;
}

}  // namespace

void charge_timeout(Batch& batch, const CandidateTimeout& timeout, long long attempt, Ref worker) {
  const long long position = timeout.position;
  const Object worker_pid = worker.attr_or("pid"_n, None);
  const bool retrying = count_timeout(batch, timeout, attempt, worker_pid);
  if (!batch.handled_dead_processes.contains(worker.get())) end_worker(batch, worker);
  const Object error = timeout_error(batch, timeout);
  if (retrying) {
    emit_progress(batch, "error",
                  {position, attempt, batch.candidate_index(position), worker_pid,
                   batch.candidate_list[position]},
                  "error"_k = error.attr("detail"_n),
                  "failure_reason"_k = error.attr("terminal_reason"_n), "retrying"_k = true);
    dispatch_candidate(batch, position, batch.attempts[position]);
  } else if (batch.drain_terminal_timeouts) {
    batch.pending.erase(position);
    batch.terminal_errors.push_back(error);
  } else {
    terminate_batch_before_failure(batch);
    raise_object(error);
  }
  replace_worker_if_needed(batch);
}

bool handle_active_timeout(Batch& batch, double now) {
  const ActiveJob* first = nullptr;
  for (const ActiveJob& job : batch.active_by_pid) {
    if (job.deadline > now || !batch.pending.contains(job.position)) continue;
    if (first == nullptr ||
        std::pair{job.deadline, job.position} < std::pair{first->deadline, first->position})
      first = &job;
  }
  if (first == nullptr) return false;

  charge_timeout(batch, {first->position, "active_candidate"}, first->attempt,
                 process_for_pid(batch, first->worker_pid));
  return true;
}

void handle_idle_timeout(Batch& batch) {
  const long long position = *batch.pending.begin();
  const CandidateTimeout timeout{position, "active_candidate"};
  count_timeout(batch, timeout, batch.attempts[position], None);
  terminate_batch_before_failure(batch);
  raise_object(timeout_error(batch, timeout));
}

bool handle_unmapped_timeout(Batch& batch, double now) {
  const double budget = batch.result_timeout_seconds;
  auto& deadlines = batch.unmapped_deadline_by_pid;
  const auto expired = std::ranges::min_element(
      deadlines, {}, [](const auto& worker) { return std::pair{worker.second, worker.first}; });
  if (expired == deadlines.end() || expired->second > now) return false;

  // A worker may be idle for as long as no job has waited for it.
  double next_deadline = now + budget;
  std::optional<long long> overdue;
  for (const long long position : waiting_positions(batch)) {
    const double deadline = batch.dispatched_at[position] + budget;
    next_deadline = std::min(next_deadline, deadline);
    if (deadline <= now && !overdue) overdue = position;
  }
  if (!overdue) {
    for (auto& [worker_pid, deadline] : deadlines) deadline = std::max(deadline, next_deadline);
    return false;
  }

  charge_timeout(
      batch,
      {.position = *overdue, .exit_context = "before_start_signal", .before_start_signal = true},
      batch.attempts[*overdue], process_for_pid(batch, expired->first));
  return true;
}

}  // namespace tarnwick
