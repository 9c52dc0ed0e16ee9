/*
 * Carries the batch's steps to the caller's optional callbacks and packs a worker's payload into a
 * result record. An event reaches the lifecycle callback first, so an error raised there keeps it
 * from the progress callback.
 */
#include "batch/callbacks.hpp"

#include "records.hpp"

namespace tarnwick {

bool is_stop_requested(Ref config) {
  const Object stop_requested = config.attr("stop_requested"_n);
  // Stays false when the configuration has nothing callable here, so such a batch is not stopped
  // this way.
  bool answer = false;
  if (is_callable(stop_requested)) interruptible([&] { answer = stop_requested().truth(); });
  return answer;
}

Object evaluation_result(const Attempt& attempt, Ref payload, double elapsed) {
  return process_evaluation_result("candidate_index"_k = attempt.candidate_index,
                                   "payload"_k = payload, "elapsed_simulation_seconds"_k = elapsed,
                                   "worker_pid"_k = attempt.worker_pid,
                                   "attempt"_k = attempt.number);
}

void announce_dispatch(Ref config, long long position, long long attempt, Ref candidate) {
  // The dictionary holds the caller's own record, not the form made for the worker by for_child.
  call_back(config, "pre_dispatch_callback"_n,
            make_dict("event"_k = "dispatch", "position"_k = position, "attempt"_k = attempt,
                      "candidate_index"_k = candidate.attr("candidate_index"_n),
                      "candidate"_k = candidate));
}

void send_event(Ref config, Ref event) {
  call_back(config, "lifecycle_callback"_n, event);
  tolerate([&] { call_back(config, "progress_callback"_n, event); }, [](Ref) {
    bound("logger"_n)
        .call("debug"_n, "process evaluation progress callback failed", "exc_info"_k = true);
  });
}

}  // namespace tarnwick
