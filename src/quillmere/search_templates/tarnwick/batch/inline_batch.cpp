/*
 * Runs a batch in the calling process, one candidate at a time, and returns a Python list of the
 * results in candidate order. The entry at the end first refuses a priority other than the
 * default, then empties the configured worker list, warns once and hands over to a temporary
 * InlineBatch. There run() goes through the candidates, evaluate() repeats one until it is
 * settled, and run_once() makes a single attempt and sends its events. A final failure either
 * raises at once or is collected and raised after the last candidate. The pending count that goes
 * out with each event is state shared by all these steps.
 */
#include "batch/inline_batch.hpp"

#include "batch/callbacks.hpp"
#include "batch/deadlines.hpp"
#include "candidate.hpp"
#include "outside.hpp"
#include "records.hpp"

#include <vector>

namespace tarnwick {

Function<void()> warn_windows_inline_once{"_warn_windows_inline_once() -> None", [] {
  // The flag is a global of the Python module. It is set before the warning goes out, so a later
  // call returns early even if warn throws.
  const Global warned{"_WINDOWS_INLINE_WARNED"};
  if (warned.get().truth()) return;
  warned.set(true);
  warn(
      "process evaluation using Windows inline fallback: fork-based child isolation is "
      "unavailable; candidates run in the current process");
}};

namespace {

class InlineBatch {
 public:
  InlineBatch(Ref candidates, Ref simulate, Ref config, long long retry_limit, double budget)
      : candidates_(from_object<std::vector<Object>>(candidates)),
        simulate_(simulate),
        config_(config),
        retry_limit_(retry_limit),
        budget_(budget),
        worker_pid_(bound("os"_n).call("getpid"_n)),
        pending_count_(candidates_.size()) {}

  Object run() {
    // A stop request ends the loop before the next candidate. Unless failures were collected, the
    // results gathered so far are still returned.
    for (std::size_t i = 0; i < candidates_.size() && !is_stop_requested(config_); ++i)
      evaluate({.position = static_cast<long long>(i),
                .number = 0,
                .candidate_index = candidates_[i].attr("candidate_index"_n),
                .worker_pid = worker_pid_,
                .candidate = candidates_[i]});
    // Filled only when drain_terminal_timeouts is set. One collected failure is enough to raise
    // here, and then the finished results are not returned.
    if (!failures_.empty()) raise_together(failures_, failures_.front().attr("detail"_n));
    return results_;
  }

 private:
  // Takes the attempt by value because its number counts up with each retry. A stop between two
  // tries takes the candidate out of the pending count without a result or a failure.
  void evaluate(Attempt attempt) {
    for (bool again = true; again; ++attempt.number) {
      if (is_stop_requested(config_)) {
        --pending_count_;
        return;
      }
      again = run_once(attempt);
    }
  }

  // Whether the candidate has to be tried again.
  bool run_once(const Attempt& attempt) {
    announce_dispatch(config_, attempt.position, attempt.number, attempt.candidate);
    // Asked for anew on every attempt, so a retry does not reuse the child object of the try
    // before.
    const Object child = child_candidate_from_payload(attempt.candidate.call("for_child"_n));
    // The clock starts before the "started" event and the poll callback, so the time they take
    // counts as elapsed too.
    const double started = monotonic();
    send("started", attempt);
    const Object poll = config_.attr("parent_poll_callback"_n);
    if (is_callable(poll)) poll();

    Object payload;
    try {
      payload = simulate_(child);
    } catch (const Error&) {
      const Caught error;
      // A request to exit or an interrupt goes straight to the caller: no "error" event, no retry.
      // Any other exception counts as a failed attempt.
      if (error.is(PyExc_SystemExit) || error.is(PyExc_KeyboardInterrupt)) error.rethrow();
      const double elapsed = monotonic() - started;
      const Object detail = redact_child_exception_detail(error.value());
      // Attempt numbers start at 0. With a retry limit of 2, attempts 0 and 1 are tried again and
      // attempt 2 is the last, three runs in all.
      const bool retrying = attempt.number < retry_limit_;
      send("error", attempt, "elapsed_simulation_seconds"_k = elapsed, "error"_k = detail,
           "retrying"_k = retrying);
      // Comes after the event, which therefore still counts this candidate as pending. When
      // failures are collected, fail() returns, and the false below ends the loop in evaluate().
      if (!retrying) fail(attempt, bound("TERMINAL_WORKER_FAILED"_n), detail, error.value());
      return retrying;
    }

    if (is_callable(poll)) poll();
    const double elapsed = monotonic() - started;
    // The payload of a late candidate is dropped although it is complete. A time exactly equal to
    // the budget is still accepted.
    if (elapsed > budget_) {
      const Object detail = format_candidate_timeout_detail(
          "timeout_seconds"_k = budget_, "exit_context"_k = "inline_windows_completion");
      const Object reason = bound("TERMINAL_WORKER_TIMEOUT"_n);
      const bool retrying = attempt.number < retry_limit_;
      send("error", attempt, "elapsed_simulation_seconds"_k = elapsed, "error"_k = detail,
           "failure_reason"_k = reason, "retrying"_k = retrying);
      if (!retrying) fail(attempt, reason, detail, {});
      return retrying;
    }

    const Object result = evaluation_result(attempt, payload, elapsed);
    append(results_, result);
    call_back(config_, "completed_result_callback"_n, result);
    // Lowered before the "ok" event, so that the event leaves this candidate out: the first
    // success of three candidates reports two pending.
    --pending_count_;
    send("ok", attempt, "elapsed_simulation_seconds"_k = elapsed);
    return false;
  }

  // A candidate's last failure ends the batch, or waits for its end.
  void fail(const Attempt& attempt, Ref reason, Ref detail, Ref cause) {
    // The attempt number counts from 0, so a last failure on attempt 2 is reported as 3 failures.
    const Object error = evaluation_error({.terminal_reason = reason,
                                           .failure_count = to_object(attempt.number + 1),
                                           .candidate_index = attempt.candidate_index,
                                           .detail = detail});
    if (!config_.attr("drain_terminal_timeouts"_n).truth()) {
      // Only an exception from simulate brings a cause to chain; a timeout passes a null one.
      if (cause) raise_from(cause, error);
      raise_object(error);
    }
    failures_.push_back(error);
    --pending_count_;
  }

  template <class... T>
  void send(const char* event, const Attempt& attempt, const KeywordArgument<T>&... more) const {
    // The calling process stands in as the only worker. The pending count is read at this moment,
    // so callers must change it before or after sending, depending on what the event should show.
    send_event(config_, event, {.pending_count = pending_count_, .worker_count = 1}, attempt,
               more...);
  }

  // Has to stay declared above pending_count_, whose initial value is the size of this vector;
  // members are initialized in the order of their declaration.
  const std::vector<Object> candidates_;
  const Ref simulate_;
  const Ref config_;
  const long long retry_limit_;
  const double budget_;
  const Object worker_pid_;
  std::size_t pending_count_;
  Object results_ = make_list();
  std::vector<Object> failures_;
};

}  // namespace

Function<Object(Ref, Ref, Ref, long long, double, Ref)> evaluate_candidate_batch_inline{
    "_evaluate_candidate_batch_inline(candidate_list: list[CandidateEvaluation], "
    "simulate: Callable[[CandidateEvaluation], Any], *, config: ProcessEvaluationConfig, "
    "retry_limit: int, result_timeout_seconds: float, process_priority: str) "
    "-> list[ProcessEvaluationResult]\n"
    "Evaluate a batch in the calling process.",
    [](Ref candidate_list, Ref simulate, Ref config, long long retry_limit,
       double result_timeout_seconds, Ref process_priority) {
  const Object only_priority = bound("_search_settings"_n).attr("DEFAULT_PROCESS_PRIORITY"_n);
  // Checked before anything is changed: a refused call neither empties the worker list nor uses up
  // the one warning.
  if (!process_priority.equals(only_priority))
    raise_evaluation_error(
        {.terminal_reason = bound("TERMINAL_PROCESS_PRIORITY_FAILED"_n),
         .failure_count = to_object(1),
         .candidate_index = None,
         .detail =
             text({"Windows inline process evaluation cannot apply child-only "
                   "process_priority=",
                   to_repr(process_priority), "; use process_priority=", to_repr(only_priority)})});
  // No worker outlives such a batch.
  const Object workers = config.attr("worker_processes"_n);
  if (!workers.is_none()) workers.call("clear"_n);
  warn_windows_inline_once();
  return InlineBatch{candidate_list, simulate, config, retry_limit, result_timeout_seconds}.run();
}};

}  // namespace tarnwick
