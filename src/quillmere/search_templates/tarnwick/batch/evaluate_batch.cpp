#include "batch/evaluate_batch.hpp"

#include "batch/inline_batch.hpp"
#include "batch/loop.hpp"
#include "batch/worker_count.hpp"
#include "batch/workers.hpp"
#include "candidate.hpp"
#include "cleanup/cleanup.hpp"
#include "groups/groups.hpp"
#include "outside.hpp"
#include "records.hpp"
#include "setting.hpp"

#include <algorithm>

namespace tarnwick {

namespace {

// --- its end ----------------------------------------------------------------------------

// After an error nobody waits for what the workers are still doing.
void run_or_terminate(Batch& batch) {
  try {
    run(batch);
  } catch (const Error&) {
    const Caught error;
    if (!batch.is_copy()) terminate_batch_before_failure(batch);
    error.rethrow();
  }
}

void end_workers(const Batch& batch) {
  try {
    join_cleanly({processes_of(batch), bound("_TARNWICK_CLEANUP_TIMEOUT_SECONDS"_n)});
  } catch (const Error&) {
    const Caught error;
    // Whatever breaks off the wait still leaves no worker behind.
    if (!error.is(bound("ProcessCleanupError"_n))) terminate_batch_before_failure(batch);
    error.rethrow();
  }
}

void close_queues(const Batch& batch) {
  for (const Worker& worker : batch.workers)
    if (!worker.ended) close_queue_for_cleanup(worker.queue, "result queue"_n);
  if (batch.config.attr("worker_processes"_n).is_none()) return;
  std::vector<Object> unproven;
  for (const Worker& worker : batch.workers)
    if (should_retain_process_for_cleanup_retry(worker.process)) unproven.push_back(worker.process);
  show_worker_processes(batch, unproven);
}

void stop_workers(Batch& batch) {
  batch.jobs->stop(batch.workers.size());
  // An error that came right after a fork has left a worker whose pid nobody knows. Let in, it
  // leaves by itself.
  for (const Worker& worker : batch.workers) worker.gate.call("release"_n);
}

void shut_down(Batch& batch) {
  if (batch.is_copy()) return;
  run_both([&] { run_both([&] { stop_workers(batch); }, [&] { end_workers(batch); }); },
           [&] { close_queues(batch); });
}

Object outcome(const Batch& batch) {
  const std::vector<Object>& errors = batch.terminal_errors;
  if (errors.size() == 1) raise_object(errors.front());
  if (!errors.empty())
    raise_together(errors, text(errors.front().attr("detail"_n),
                                "; additional_terminal_errors=", errors.size() - 1));
  const Object completed = make_list();
  for (const Candidate& candidate : batch.candidates)
    if (candidate.result) append(completed, candidate.result);
  return completed;
}

// While one lives, the end of the process waits for it before anything else: a batch on a thread of
// its own then ends its workers and what they have started. Those whose callback does not return,
// as it may wait for the thread that is ending the process, get only so much time together.
class HoldsUpProcess {
 public:
  ~HoldsUpProcess() {
    finally([this] {
      over_.call("set"_n);
      wait_.call("cancel"_n);
    });
  }

 private:
  static constexpr int before_all_others = 1000;
  static constexpr double longest_wait_seconds = 5.0;

  static void wait_for(Ref over) {
    if (process_ends_at == 0.0) process_ends_at = monotonic() + longest_wait_seconds;
    over.call("wait"_n, waiting_time(process_ends_at - monotonic()));
  }

  static inline double process_ends_at = 0.0;  // once it has begun to wait

  const Object over_ = bound("threading"_n).call("Event"_n);
  const Object wait_ = import_from("multiprocessing.util", "Finalize")(
      None, make_closure("wait()", over_, [](Ref over) { wait_for(over); }),
      "exitpriority"_k = before_all_others);
};

// --- its beginning ----------------------------------------------------------------------

// The ceiling that the configuration sets, if it can be enforced here.
Object memory_limit_of(Ref config, std::size_t candidate_count) {
  const Object limit = setting("worker_memory_limit_bytes must be an integer",
                               [&] { return to_int(config.attr("worker_memory_limit_bytes"_n)); });
  if (limit.less(to_object(1))) raise(PyExc_ValueError, "worker_memory_limit_bytes must be >= 1");
  if (bound("process_rss_bytes"_n)(bound("os"_n).call("getpid"_n)).is_none())
    raise_evaluation_error(
        {.terminal_reason = bound("TERMINAL_MEMORY_BUDGET_EXCEEDED"_n),
         .failure_count = to_object(candidate_count),
         .candidate_index = None,
         .detail = text("cannot read process resident memory on this platform, so the ",
                        format_gib(limit), " per-worker limit cannot be enforced")});
  return limit;
}

Object evaluate(Ref candidates, Ref simulate, Ref given_config) {
  const Object config = given_config.is_none() ? process_evaluation_config() : given_config;
  retry_retained_worker_processes(config.attr("worker_processes"_n));
  const auto candidate_list = from_object<std::vector<Object>>(candidates);
  if (candidate_list.empty()) return make_list();

  // From here on, signals are handled in the caller's callbacks and between the steps of the batch.
  std::optional<Uninterrupted> steps{std::in_place, patience};
  const Object workers = resolve_process_worker_count_details(
      "requested"_k = config.attr("n_jobs"_n), "candidate_count"_k = candidate_list.size());
  log_worker_count_reduction(
      bound("logger"_n), workers, "scope"_k = "process evaluation",
      "detail"_k =
          "this limits only child process-evaluation workers for the current candidate batch; "
          "public search n_jobs is preserved separately");
  const auto worker_count = from_object<long long>(workers.attr("resolved"_n));

  const Object memory_limit = memory_limit_of(config, candidate_list.size());
  bound("logger"_n)
      .call("info"_n,
            "process evaluation admitting workers: workers=%d candidates=%d worker_memory_limit=%s "
            "(enforced per worker, not an admission cap)",
            worker_count, candidate_list.size(), format_gib(memory_limit));
  const long long retry_limit = setting("max_retries must be an integer", [&] {
    return saturated(to_int(config.attr("max_retries"_n)));
  });
  const auto [budget, drain] = setting("timeout_seconds must be a number", [&] {
    const double seconds = std::max(0.001, to_double(config.attr("timeout_seconds"_n)));
    return std::pair{seconds, config.attr("drain_terminal_timeouts"_n).truth()};
  });
  const Object priority =
      bound("_search_settings"_n)
          .call("validate_process_priority"_n, config.attr("process_priority"_n));
  if (platform().starts_with("win")) {
    steps.reset();  // the candidates run in this process
    return evaluate_candidate_batch_inline(to_object(candidate_list), simulate, config, retry_limit,
                                           budget, priority);
  }

  for (const Object& candidate : candidate_list)
    setting("candidate_index must be an integer",
            [&] { return to_int(candidate.attr("candidate_index"_n)); });

  // Another thread may be importing it when the workers are forked, and they would wait for ever.
  import_module("quillmere.simulation.backtest_timing");
  const HoldsUpProcess holds_up_process;
  const Object ctx = fork_context();
  verify_process_group_anchor_capability();
  const auto window = from_object<long long>(bound("_DISPATCH_WINDOW_PER_WORKER"_n));
  Batch batch{.config = config,
              .simulate = simulate,
              .worker_count = worker_count,
              .worker_memory_limit_bytes = memory_limit,
              .retry_limit = retry_limit,
              .result_timeout_seconds = budget,
              .drain_terminal_timeouts = drain,
              .process_priority = priority,
              .ctx = ctx,
              .max_in_flight = std::max(worker_count * window, worker_count + 1),
              .candidates = {candidate_list.begin(), candidate_list.end()}};
  for (std::size_t i = 0; i < candidate_list.size(); ++i) batch.pending.insert(i);
  batch.next_progress_log = monotonic() + seconds("_DISPATCH_PROGRESS_LOG_SECONDS"_n);
  for (long long made = 0; made < worker_count; ++made) make_worker(batch);
  show_worker_processes(batch, processes_of(batch));

  run_both([&] { run_or_terminate(batch); }, [&] { shut_down(batch); });
  return outcome(batch);
}

bool ends_with_process() {
  return bound("threading"_n).call("current_thread"_n).attr("daemon"_n).truth() &&
         import_from("multiprocessing.util", "is_exiting")().truth();
}

}  // namespace

Function<Object(Ref, Ref, Ref)> evaluate_candidate_batch{
    "evaluate_candidate_batch(candidates: Iterable[CandidateEvaluation], "
    "simulate: Callable[[CandidateEvaluation], Any], *, "
    "config: ProcessEvaluationConfig | None = None) -> list[ProcessEvaluationResult]\n"
    "Evaluate a batch of candidates in worker processes and return their results in order.\n\n"
    "A candidate that fails on its last attempt ends the batch with a ``ProcessEvaluationError``.\n"
    "For the others to go on, let ``simulate`` catch its errors and return them as text. If one\n"
    "hangs or crashes, the error's ``candidate_index`` says which: evaluate the batch without it.\n"
    "After any error, only ``completed_result_callback`` has seen results, and what ``simulate``\n"
    "has printed may be lost.\n\n"
    "Workers are forks of this process: ``simulate`` can use large data from here, while what\n"
    "candidates hold is copied. NumPy draws the same random numbers in each, unless it is seeded\n"
    "there. joblib, Polars and OpenMP (in scikit-learn, say) may hang in workers once they were\n"
    "used here; OpenMP does not if the program was started with ``OMP_NUM_THREADS=1``. Without\n"
    "that, each worker has a thread for every processor, which can take a hundred times as long.",
    [](Ref candidates, Ref simulate, Ref config) {
  try {
    return evaluate(candidates, simulate, config);
  } catch (const Error&) {
    const Caught error;
    if (!ends_with_process()) error.rethrow();
    // A thread that still prints its error while the interpreter closes stderr aborts the process.
    raise_object(Ref{PyExc_SystemExit}());
  }
}};

}  // namespace tarnwick
