/*
 * Fills the module with the names that other code looks up through bound(): imports, terminal
 * reasons, tolerated errors, timings and system numbers. The imports have to be bound first,
 * because the logger, the queue errors and the signal numbers are taken from them. Some names
 * depend on the platform, so code that uses them does not have to ask which signals exist.
 */
#include "constants.hpp"

namespace tarnwick {

namespace {

void bind_imports(Module& module) {
  for (const char* name : {"ctypes", "errno", "math", "multiprocessing", "os", "queue", "signal",
                           "subprocess", "sys", "threading", "time"})
    module.imports(name);
  module.imports_from("contextlib", "contextmanager");
  module.imports_from("dataclasses", "dataclass");
  module.imports_from("dataclasses", "field");
  // The third argument is the name to bind: "wait" appears in the module as
  // _wait_for_process_sentinels, while the form with two arguments keeps the imported name.
  module.imports_from("multiprocessing.connection", "wait", "_wait_for_process_sentinels");
  module.imports_from("multiprocessing.popen_fork", "Popen");
  module.imports_from("multiprocessing.queues", "SimpleQueue");
  for (const char* name : {"Any", "Callable", "Iterable"}) module.imports_from("typing", name);

  for (const char* name : {"DEFAULT_WORKER_MEMORY_LIMIT_BYTES",
                           "DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS", "process_rss_bytes"})
    module.imports_from("quillmere.search_templates._search_process_defaults", name);
  module.imports_from("quillmere.config", "search_settings", "_search_settings");
  module.imports_from("quillmere.telemetry.logging_style", "_scrub", "_scrub_log_detail");
  module.imports_from("quillmere.telemetry.logging_style", "get_quillmere_event_logger");
  module.imports_from("quillmere.search_templates", "page_cache");
  for (const char* name : {"ProcessPriorityError", "apply_process_priority"})
    module.imports_from("quillmere.search_templates.process_priority", name);
}

void bind_terminal_reasons(Module& module) {
  module.set("TERMINAL_WORKER_FAILED", "worker_failed");
  module.set("TERMINAL_WORKER_TIMEOUT", "worker_timeout");
  module.set("TERMINAL_FORK_UNAVAILABLE", "fork_unavailable");
  module.set("TERMINAL_PROCESS_PRIORITY_FAILED", "process_priority_failed");
  module.set("TERMINAL_MEMORY_BUDGET_EXCEEDED", "memory_budget_exceeded");
  module.set("TERMINAL_ANCHOR_UNAVAILABLE", "anchor_capability_unavailable");
}

void bind_tolerated_errors(Module& module) {
  // OSError brings its subclasses along, among them ProcessLookupError and ChildProcessError,
  // which are ordinary when a worker has already gone.
  module.set("_PROCESS_CLEANUP_EXCEPTIONS",
             make_tuple(PyExc_AttributeError, PyExc_OSError, PyExc_RuntimeError, PyExc_ValueError));
  // queue.Full derives directly from Exception, so none of the other entries would cover it.
  module.set("_QUEUE_CLEANUP_EXCEPTIONS",
             make_tuple(PyExc_AttributeError, PyExc_EOFError, PyExc_OSError, PyExc_RuntimeError,
                        PyExc_ValueError, bound("queue"_n).attr("Full"_n)));
}

void bind_timings(Module& module) {
  module.set("_RESULT_QUEUE_POLL_SECONDS", 0.1);
  module.set("_WORKER_WATCHDOG_STOP_GRACE_SECONDS", 0.2);
  module.set("_WORKER_WATCHDOG_STOP_POLL_SECONDS", 0.005);
  module.set("_PROCESS_GROUP_ANCHOR_READY_SECONDS", 2.0);
  module.set("_PROCESS_GROUP_TERMINAL_PROOF_SECONDS", 1.0);
  module.set("_TARNWICK_CLEANUP_TIMEOUT_SECONDS", 2.0);
  module.set("_DISPATCH_WINDOW_PER_WORKER", 4);
  module.set("_DISPATCH_PROGRESS_LOG_SECONDS", 30.0);
  module.set("_MAX_DEADLINE_OBSERVATION_SLOP_SECONDS", 1.0);
  module.set("_DEADLINE_OBSERVATION_SLOP_FRACTION", 0.001);
}

void bind_system_numbers(Module& module) {
  // These two numbers belong to Linux and have no meaning on other platforms.
  module.set("_PR_SET_PDEATHSIG", 1);
  module.set("_SYS_PIDFD_OPEN", 434);

  // Some platforms lack the one or the other.
  const Object signal = bound("signal"_n);
  // The fallback is looked up even when SIGTERM exists, so SIGINT has to be there in any case.
  module.set("_SIGTERM", signal.attr_or("SIGTERM"_n, signal.attr("SIGINT"_n)));
  // Has to follow the line above, whose name it looks up. On Windows, which has no SIGKILL, both
  // names stand for SIGTERM.
  module.set("_SIGKILL", signal.attr_or("SIGKILL"_n, bound("_SIGTERM"_n)));

  module.set("_LINUX_PROC_PROCESS_STATES", evaluate("frozenset('RSDZTWtXxKPI')"));
  // All three letters are in the set above as well; a state added here belongs in both.
  module.set("_LINUX_PROC_TERMINAL_STATES", evaluate("frozenset('ZXx')"));
}

}  // namespace

void bind_constants(Module& module) {
  bind_imports(module);
  bind_terminal_reasons(module);
  module.set("logger", bound("get_quillmere_event_logger"_n)("sub_service"_k = "search_templates",
                                                             "component"_k = "tarnwick")
                           .attr("logger"_n)
                           .call("getChild"_n, "tarnwick"));
  bind_tolerated_errors(module);
  bind_timings(module);
  bind_system_numbers(module);
}

}  // namespace tarnwick
