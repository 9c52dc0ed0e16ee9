#include "batch/worker_exit.hpp"

#include "cleanup_records.hpp"

namespace tarnwick {

Record worker_exit_classification{
    "WorkerExitClassification(exit_class: str, exit_reason: str, signal_number: int | None = None, "
    "signal_name: str | None = None, status_code: int | None = None, "
    "possible_causes: str | None = None)\n"
    "How a worker process ended.",
    {.frozen = true}};

Function<Object(Ref)> signal_name{"_signal_name(signum: int) -> str", [](Ref signum) {
  const Object signals = bound("signal"_n).attr("Signals"_n);
  const auto name = attempt({PyExc_ValueError}, [&] { return signals(signum).attr("name"_n); });
  return name ? *name : text("signal_", signum);
}};

Function<Object(Ref)> classify_worker_exit{
    "_classify_worker_exit(exitcode: int) -> WorkerExitClassification", [](Ref exitcode) {
  const long long code = to_integer(exitcode);
  if (code < 0) {
    const Object number = to_object(-code);
    const auto by_signal = [&](const char* reason, const char* causes) {
      return worker_exit_classification(
          "exit_class"_k = "signal", "exit_reason"_k = reason, "signal_number"_k = number,
          "signal_name"_k = signal_name(number), "possible_causes"_k = causes);
    };
    if (number.equals(bound("_SIGTERM"_n)))
      return by_signal("sigterm",
                       "cleanup, stop request, supervisor/container shutdown, or external kill");
    if (number.equals(bound("_SIGKILL"_n)))
      return by_signal("sigkill",
                       "watchdog timeout, parent-death signal, OOM killer, or external kill");
    if (number.equals(bound("signal"_n).attr("SIGINT"_n)))
      return by_signal("sigint", "keyboard interrupt or process-group interrupt");
    return by_signal("signal", "external signal or process-group signal");
  }
  if (code == 0)
    return worker_exit_classification(
        "exit_class"_k = "clean_exit", "exit_reason"_k = "unexpected_clean_exit",
        "status_code"_k = 0,
        "possible_causes"_k = "worker returned before the parent received an expected result");
  return worker_exit_classification(
      "exit_class"_k = "nonzero_exit", "exit_reason"_k = "status_code", "status_code"_k = exitcode,
      "possible_causes"_k = "os._exit, native crash, bootstrap failure, or process-control exit");
}};

Function<Object(Ref, Ref, Ref)> format_worker_exit_detail{
    "_format_worker_exit_detail(process: Any, exitcode: int, *, exit_context: str) -> str",
    [](Ref process, Ref exitcode, Ref exit_context) {
  const Object end = classify_worker_exit(exitcode);
  const Object pieces = make_list(
      {text("worker ", process_label(process), " exited"), text("exitcode=", to_repr(exitcode)),
       text("exit_class=", end.attr("exit_class"_n)),
       text("exit_reason=", end.attr("exit_reason"_n)), text("exit_context=", exit_context)});
  const auto add = [&](const char* label, Ref field) {
    const Object value = end.attr(field);
    if (!value.is_none()) append(pieces, text(label, value));
  };
  add("signal=", "signal_name"_n);
  add("signal_number=", "signal_number"_n);
  add("status_code=", "status_code"_n);
  add("possible_causes=", "possible_causes"_n);
  return to_object("; ").call("join"_n, pieces);
}};

Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> log_worker_exit{
    "_log_worker_exit(process: Any, exitcode: int, *, exit_context: str, "
    "candidate_index: int | None, position: int | None, attempt: int | None, "
    "failure_count: int, retrying: bool) -> None",
    [](Ref process, Ref exitcode, Ref exit_context, Ref candidate_index, Ref position, Ref attempt,
       Ref failure_count, Ref retrying) {
  const Object end = classify_worker_exit(exitcode);
  bound("logger"_n)
      .call("warning"_n,
            {"process evaluation worker exited: exit_context=%s; worker=%s; exitcode=%r; "
             "exit_class=%s; "
             "exit_reason=%s; signal=%s; signal_number=%s; status_code=%s; candidate_index=%r; "
             "position=%r; attempt=%r; failure_count=%s; retrying=%s; possible_causes=%s",
             exit_context, process_label(process), exitcode, end.attr("exit_class"_n),
             end.attr("exit_reason"_n), end.attr("signal_name"_n), end.attr("signal_number"_n),
             end.attr("status_code"_n), candidate_index, position, attempt, failure_count, retrying,
             end.attr("possible_causes"_n)});
}};

}  // namespace tarnwick
