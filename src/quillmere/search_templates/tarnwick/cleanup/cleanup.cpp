/*
 * Offers the ways to end workers and decides for each which targets it accepts and how long it
 * waits. Signals, joins and proof are left to `terminate_and_join` and `terminate_patiently`,
 * whose errors pass through to the caller. Queues are closed separately, and there the expected
 * failures become warnings.
 */
#include "cleanup/cleanup.hpp"

#include "cleanup/exit_observation.hpp"
#include "cleanup/terminate_and_join.hpp"
#include "cleanup/worker_locks.hpp"
#include "cleanup_records.hpp"
#include "outside.hpp"

namespace tarnwick {

bool is_host_process(Ref process) {
  return process.isinstance(bound("multiprocessing"_n).attr("process"_n).attr("BaseProcess"_n));
}

Function<Object(Ref)> validated_process_workers{"_validated_process_workers_for_cleanup(processes)",
                                                [](Ref processes) {
  // Copied first, so that an iterable that can be read only once survives the check. One
  // unsupported target raises before any worker is signalled.
  const Object workers = to_list(processes);
  for (const Object& worker : iterate(workers))
    if (!is_owned_worker(worker) && !is_host_process(worker))
      raise_cleanup_error(text("unsupported process cleanup target: ", process_label(worker),
                               "; expected multiprocessing.Process or an Quillmere-owned worker"));
  return workers;
}};

Function<Object(Ref, Ref)> terminate_process_workers{
    "terminate_process_workers(processes, *, join_timeout=2.0)\n"
    "Return proven cleanup or raise ProcessCleanupError.",
    [](Ref processes, Ref join_timeout) {
  return terminate_and_join(validated_process_workers(processes), join_timeout);
}};

Function<Object(Ref, Ref)> join_cleanly{"_join_cleanly(processes, timeout_seconds)",
                                        [](Ref processes, Ref timeout_seconds) {
  const Object workers = to_list(processes);
  // Held until the return, so the wait and the ending after it run under the same locks.
  const Entered locks{locked_process_cleanup_authorities(workers)};
  const double start = monotonic();
  // The deadline is a point in time: a start at 100.0 with 2 seconds gives 102.0. The last
  // argument leaves the anchors out, so only the workers themselves are waited for.
  wait_processes_without_reaping(workers,
                                 to_object(start + waiting_time(to_double(timeout_seconds))),
                                 "clean shutdown"_n, false);
  // Gets the full time again, whatever the wait above has used.
  return terminate_and_join(workers, timeout_seconds);
}};

Function<void(Ref, Ref)> terminate_one_for_timeout{
    "_terminate_one_for_timeout(process, timeout_seconds)\n"
    "Terminate only the worker that exceeded its candidate deadline.",
    [](Ref process, Ref timeout_seconds) {
  // The later limit is the larger of the two: with a least time of 5, a timeout of 2 gives 5 and
  // one of 8 gives 8.
  terminate_patiently(process, timeout_seconds, [&] {
    const Object least = bound("_TARNWICK_CLEANUP_TIMEOUT_SECONDS"_n);
    return least.less(timeout_seconds) ? Object{timeout_seconds} : least;
  });
}};

Function<void(Ref)> retry_retained_worker_processes{
    "_retry_retained_worker_processes(worker_processes)", [](Ref worker_processes) {
  if (worker_processes.is_none() || !worker_processes.truth()) return;
  terminate_and_join(
      {validated_process_workers(worker_processes), bound("_TARNWICK_CLEANUP_TIMEOUT_SECONDS"_n)});
  // Reached only when nothing was raised. After an error the caller's list keeps its workers for
  // another try.
  worker_processes.call("clear"_n);
}};

Function<bool(Ref)> should_retain_process_for_cleanup_retry{
    "_should_retain_process_for_cleanup_retry(process)", [](Ref process) {
  const Object authority = process_cleanup_authority(process);
  // A worker that was never started has nothing to end, so it need not be kept.
  return is_process_started(process) && !authority.attr("cleanup_complete"_n).truth();
}};

Function<void(Ref, Ref)> close_queue_for_cleanup{"_close_queue_for_cleanup(queue_object, *, label)",
                                                 [](Ref queue, Ref label) {
  const Object close = queue.find_attr("close"_n);
  if (!close || !is_callable(close)) {
    warn("Process-evaluation %s does not expose close(); resources may remain owned by its context",
         label);
    return;
  }
  try {
    close();
  } catch (const Error&) {
    const Caught error;
    // Only the listed exceptions end as a warning; any other goes on to the caller.
    if (!error.is(bound("_QUEUE_CLEANUP_EXCEPTIONS"_n))) error.rethrow();
    warn("Failed to close process-evaluation %s: %s", label, error.value());
  }
}};

}  // namespace tarnwick
