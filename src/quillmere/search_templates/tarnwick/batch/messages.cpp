/*
 * Turns what a worker sent into changes of the batch. handle_message() unpickles a message through
 * read(), and handle() drops outdated ones, marks the start of a run and passes an answer on as a
 * success, a failure or a timeout. A failure is dispatched again while retries remain; otherwise
 * the batch is terminated and an exception leaves through the loop. An empty message ends its
 * worker, which is replaced if needed.
 */
#include "batch/messages.hpp"

#include "batch/deadlines.hpp"
#include "batch/dispatch.hpp"
#include "batch/workers.hpp"
#include "candidate.hpp"
#include "outside.hpp"
#include "records.hpp"

#include <algorithm>

namespace tarnwick {

namespace {

// A result may cross to this process and still not be readable here. That is its candidate's
// failure, like one that the worker reports. Null, when nobody waits for that candidate.
Object read(const Batch& batch, const Worker& worker, Ref message) {
  try {
    return unpickled(message);
  } catch (const Error&) {
    const Caught error;
    // KeyboardInterrupt and others outside Exception are not the candidate's failure and go on to
    // the caller.
    if (!error.is(PyExc_Exception)) error.rethrow();
    if (!worker.run) return {};
    const auto& [position, attempt, deadline] = *worker.run;
    const double left = std::max(0.0, deadline - monotonic());
    // Has the same seven fields, in the same order, that handle() unpacks, so the usual retry
    // rules apply. The elapsed time is worked out from the deadline: a limit of 60 with 45 seconds
    // left gives 15. Past the deadline it is exactly the limit, which handle() still treats as a
    // failure and not as a timeout.
    return make_tuple(
        {"error", position, attempt, batch.candidates[position].index(),
         worker.process.attr("pid"_n), batch.result_timeout_seconds - left,
         text(redact_child_exception_detail(error.value()), "; the result cannot be unpickled")});
  }
}

void handle_success(Batch& batch, const Attempt& attempt, double elapsed, Ref payload) {
  const Object result = evaluation_result(attempt, payload, elapsed);
  // Stored by position, because answers of several workers can come in any order.
  batch.candidates[attempt.position].result = result;
  call_back(batch.config, "completed_result_callback"_n, result);
  finish_candidate(batch, attempt.position);
  emit_progress(batch, "ok", attempt, "elapsed_simulation_seconds"_k = elapsed);
}

void handle_failure(Batch& batch, const Attempt& attempt, double elapsed, Ref payload) {
  const long long position = attempt.position;
  const Object failure_count = to_object(++batch.candidates[position].failures);
  // With a retry limit of 1, attempt 0 is dispatched again as attempt 1, and a failure of attempt
  // 1 ends the batch.
  const bool retrying = attempt.number < batch.retry_limit;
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
    dispatch_candidate(batch, position, attempt.number + 1);
    return;
  }
  // Has to come before the raise, which leaves this function for good.
  terminate_batch_before_failure(batch);
  raise_evaluation_error({.terminal_reason = bound("TERMINAL_WORKER_FAILED"_n),
                          .failure_count = failure_count,
                          .candidate_index = attempt.candidate_index,
                          .detail = detail});
}

[[noreturn]] void fail_on_priority(Batch& batch, Ref payload) {
  terminate_batch_before_failure(batch);
  refresh_worker_processes(batch);
  raise_evaluation_error({.terminal_reason = bound("TERMINAL_PROCESS_PRIORITY_FAILED"_n),
                          .failure_count = to_object(1),
                          .candidate_index = None,
                          .detail = payload});
}

void handle(Batch& batch, Worker& worker, Ref said) {
  const auto [status, place, tried, candidate_index, pid, time, payload] = unpacked<7>(said);
  // Tested before the position and the attempt are converted, because this message concerns the
  // worker and no candidate.
  if (status.equals("priority_failed"_n)) fail_on_priority(batch, payload);
  // These two tell whether the message is still wanted: once a candidate is at attempt 1, a
  // message from its attempt 0 is ignored.
  const long long position = to_integer(to_int(place));
  const long long number = to_integer(to_int(tried));
  // After a stop, nothing is pending.
  if (!batch.pending.contains(position) || number < batch.candidates[position].attempt) return;

  const Attempt attempt{position, number, candidate_index, to_int(pid),
                        batch.candidates[position].given};
  // The first message of a run sets its deadline, counted from now. If that is already the answer,
  // the "started" event still goes out before the result.
  if (!worker.run) {
    worker.run = {position, number, monotonic() + batch.result_timeout_seconds};
    emit_progress(batch, "started", attempt);
  }
  if (status.equals("started"_n)) return;

  const double elapsed = to_double(time);
  // Cleared before the answer is dealt with, as the code below may throw or dispatch again;
  // without a run the worker is no longer measured for memory.
  worker.run.reset();
  // Judged by the time in the message, whatever its status: with a limit of 60, an "ok" after 60.5
  // seconds is charged as a timeout, one after exactly 60 is accepted.
  if (elapsed > batch.result_timeout_seconds)
    charge_timeout(batch, {.position = position, .worker_pid = attempt.worker_pid});
  else if (status.equals("ok"_n))
    handle_success(batch, attempt, elapsed, payload);
  else
    handle_failure(batch, attempt, elapsed, payload);
}

}  // namespace

void handle_message(Batch& batch, Worker& worker, Ref message) {
  if (const Object said = read(batch, worker, message)) handle(batch, worker, said);
  // Handling the message may have settled the last candidate, and then no worker has to be
  // replaced.
  if (message.truth() || batch.pending.empty()) return;
  end_worker(batch, worker);
  replace_worker_if_needed(batch);
}

}  // namespace tarnwick
