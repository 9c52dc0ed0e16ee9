/*
 * Defines the Python classes that a batch takes and returns, and turns its failures into Python
 * exceptions. Each record is declared by a text with its signature and documentation. A failure is
 * collected in an EvaluationFailure, from which evaluation_error builds the exception by calling
 * the class bound in the module. Several errors are first folded into one such failure and then
 * take the same path, so the keywords passed there have to match the signature of the exception's
 * initializer.
 */
#include "records.hpp"

namespace tarnwick {

namespace {

// Leaves out parent_only_operations, so a field added to the record does not reach a worker unless
// it is added here and to the tuple's reader as well.
Method for_child{
    "CandidateEvaluation.for_child(self) -> tuple[int, Any, dict[str, Any]]\n"
    "Return what of the candidate crosses to a worker.",
    [](Ref self) {
  return make_tuple(
      {self.attr("candidate_index"_n), self.attr("graph"_n), to_dict(self.attr("metadata"_n))});
}};

}  // namespace

// The default factory gives each candidate a dict of its own. Frozen keeps the fields from being
// assigned again, but the dicts in them can still be changed.
Record candidate_evaluation{
    "CandidateEvaluation(candidate_index: int, graph: Any, "
    "metadata: dict[str, Any] = field(default_factory=dict), "
    "parent_only_operations: dict[str, Any] | None = None)\n"
    "Plain process-boundary payload for one candidate graph.",
    {.frozen = true},
    [](ClassBody& body) { body.methods(for_child); }};

Record process_evaluation_config{
    "ProcessEvaluationConfig(n_jobs: int | None = None, max_retries: int = 1, "
    "timeout_seconds: float = 30.0, "
    "process_priority: str = _search_settings.DEFAULT_PROCESS_PRIORITY, "
    "worker_memory_limit_bytes: int = DEFAULT_WORKER_MEMORY_LIMIT_BYTES, "
    "worker_processes: list[Any] | None = None, "
    "pre_dispatch_callback: Callable[[dict[str, Any]], None] | None = None, "
    "lifecycle_callback: Callable[[dict[str, Any]], None] | None = None, "
    "progress_callback: Callable[[dict[str, Any]], None] | None = None, "
    "completed_result_callback: Callable[[ProcessEvaluationResult], None] | None = None, "
    "parent_poll_callback: Callable[[], None] | None = None, "
    "stop_requested: Callable[[], bool] | None = None, "
    "drain_terminal_timeouts: bool = False)\n"
    "The settings of one batch evaluation.\n\n"
    "A candidate that raises an error, ends its worker or takes longer than ``timeout_seconds``\n"
    "(``math.inf``: no limit) is tried ``max_retries`` more times. What a worker shares with this\n"
    "process counts towards ``worker_memory_limit_bytes``, the memory of processes that a\n"
    "simulation starts does not. An error of a callback ends the batch, except that of\n"
    "``progress_callback``. Once ``stop_requested`` returns true, the batch ends with the results\n"
    "that it has.",
    {.frozen = true}};

Record process_evaluation_result{
    "ProcessEvaluationResult(candidate_index: int, payload: Any, "
    "elapsed_simulation_seconds: float, worker_pid: int, attempt: int)\n"
    "The result of one completed candidate.",
    {.frozen = true}};

Object make_process_evaluation_error() {
  static Method init{
      "ProcessEvaluationError.__init__(self, *, terminal_reason: str, failure_count: int, "
      "candidate_index: int | None, detail: str, "
      "terminal_errors: Iterable[ProcessEvaluationError] | None = None) -> None",
      [](Ref self, Ref reason, Ref failure_count, Ref candidate_index, Ref detail, Ref errors) {
    self.set_attr("terminal_reason"_n, reason);
    self.set_attr("failure_count"_n, to_int(failure_count));
    self.set_attr("candidate_index"_n, candidate_index);
    self.set_attr("successful"_n, false);
    self.set_attr("detail"_n, to_text(detail));
    // None and an empty collection both become an empty tuple, so whoever reads the attribute can
    // iterate without a check.
    self.set_attr("terminal_errors"_n, errors.truth() ? to_tuple(errors) : make_tuple());
    // The base class gets the finished text as its message. With reason R, candidate 3, two
    // failures and detail D it reads "R: candidate_index=3; failure_count=2; D"; without a
    // candidate the index shows as None.
    Ref{PyExc_RuntimeError}.call("__init__"_n, self,
                                 text(reason, ": candidate_index=", to_repr(candidate_index),
                                      "; failure_count=", failure_count, "; ", detail));
  }};
  return ClassBody{"ProcessEvaluationError",
                   "Loud terminal failure of a batch after bounded retries."}
      .methods(init)
      .make({PyExc_RuntimeError});
}

Object evaluation_error(const EvaluationFailure& failure) {
  const auto make = [&](const auto&... more) {
    return bound("ProcessEvaluationError"_n)(
        "terminal_reason"_k = failure.terminal_reason, "failure_count"_k = failure.failure_count,
        "candidate_index"_k = failure.candidate_index, "detail"_k = failure.detail, more...);
  };
  // An unset terminal_errors is a null object, not None, and cannot be passed as an argument. The
  // keyword is left out then, and the initializer's default applies.
  return failure.terminal_errors ? make("terminal_errors"_k = failure.terminal_errors) : make();
}

void raise_evaluation_error(const EvaluationFailure& failure) {
  raise_object(evaluation_error(failure));
}

// Needs at least one error, because the first one supplies the reason and the candidate. The
// counts are added up: errors with 2 and 1 failures become one with 3, and both stay attached in
// terminal_errors.
void raise_together(const std::vector<Object>& errors, Ref detail) {
  long long failure_count = 0;
  for (const Object& error : errors)
    failure_count += from_object<long long>(error.attr("failure_count"_n));
  const Object& first = errors.front();
  raise_evaluation_error({.terminal_reason = first.attr("terminal_reason"_n),
                          .failure_count = to_object(failure_count),
                          .candidate_index = first.attr("candidate_index"_n),
                          .detail = detail,
                          .terminal_errors = to_object(errors)});
}

}  // namespace tarnwick
