#include "batch/evaluate_batch.hpp"

#include "batch/dead_workers.hpp"
#include "batch/deadlines.hpp"
#include "batch/dispatch.hpp"
#include "batch/inline_batch.hpp"
#include "batch/listening.hpp"
#include "batch/memory_ceiling.hpp"
#include "batch/messages.hpp"
#include "batch/worker_count.hpp"
#include "batch/worker_pool.hpp"
#include "candidate.hpp"
#include "cleanup/cleanup.hpp"
#include "groups/groups.hpp"
#include "outside.hpp"
#include "records.hpp"
#include "setting.hpp"

#include <algorithm>

using namespace host;

namespace tarnwick {

namespace {

// --- the loop ---------------------------------------------------------------------------

// What was seen of the workers at one moment. It is judged only when everything is read that they
// had answered by then: finished work is neither late nor lost.
struct Look {
  double time;
  std::vector<EndedWorker> ended;
  long long answers_left;  // no more than these can have been waiting
};

// When the workers have to be looked at again.
double next_look(const Batch& batch, double last_look) {
  double next =
      last_look + std::min(seconds("_RESULT_QUEUE_POLL_SECONDS"_n), batch.result_timeout_seconds);
  for (const ActiveJob& job : batch.active_by_pid) next = std::min(next, job.deadline);
  for (const auto& [pid, deadline] : batch.unmapped_deadline_by_pid)
    next = std::min(next, deadline);
  return std::max(next, last_look + 0.001);
}

void judge(Batch& batch, const Look& look) {
  drain_started_queue(batch);
  clear_cut_off_answer(batch);
  if (handle_dead_workers(batch, look.ended) || handle_active_timeout(batch, look.time) ||
      handle_unmapped_timeout(batch, look.time)) {
    note_progress(batch);
  } else if (look.time >= batch.idle_progress_deadline) {
    handle_idle_timeout(batch);
  }
}

void raise_job_error(const Batch& batch) {
  if (batch.job_errors.size() == 0) return;
  const Object error = batch.job_errors.item(0);
  batch.job_errors.set_item(0, None);
  raise_object(error);
}

// At its end, the process closes all queues and then waits for all workers: a batch on a thread of
// its own would wait for answers to jobs that are never sent.
void end_with_process(const Batch& batch) {
  if (!import_from("multiprocessing.util", "is_exiting")().truth()) return;
  terminate_batch_before_failure(batch);
  raise(PyExc_RuntimeError, "the process ends while it evaluates a batch");
}

void run(Batch& batch) {
  if (stop_if_requested(batch)) return;
  for (const Object& process : std::vector{batch.processes})  // a start can add another
    start_process_with_init_retry(batch, process);
  show_worker_processes(batch, batch.processes);
  bound("logger"_n)
      .call("info"_n,
            "process evaluation dispatching batch: candidates=%d workers=%d in_flight_window=%d "
            "timeout_seconds=%.1f",
            batch.candidate_list.size(), batch.worker_count, batch.max_in_flight,
            batch.result_timeout_seconds);
  top_up_dispatch(batch);
  note_progress(batch);

  std::optional<Look> look;
  double last_look = monotonic();
  while (!batch.pending.empty()) {
    check_signals();
    end_with_process(batch);
    raise_job_error(batch);
    if (stop_if_requested(batch)) return;
    top_up_dispatch(batch);
    log_dispatch_progress(batch);
    drain_started_queue(batch);
    call_back(batch.config, "parent_poll_callback"_n);
    if (stop_if_requested(batch)) return;
    enforce_worker_memory_limit(batch);

    const double now = monotonic();
    const double due = next_look(batch, last_look);
    if (!look && now >= due) look = Look{now, ended_workers(batch), batch.max_in_flight};
    if (const Object answer = get_queue_message(batch, look ? 0.0 : due - now)) {
      note_progress(batch);
      handle_result_message(batch, answer);
      if (!look || --look->answers_left > 0) continue;
    }
    if (!look) continue;
    judge(batch, *look);
    look.reset();
    last_look = monotonic();
  }
}

// --- its end ----------------------------------------------------------------------------

void send_stop_messages(const Batch& batch) {
  for (std::size_t sent = 0; sent < batch.processes.size(); ++sent) {
    try {
      batch.job_queue.call("put_nowait"_n, None);
    } catch (const Error&) {
      const Caught error;
      if (!error.is(bound("_QUEUE_CLEANUP_EXCEPTIONS"_n))) error.rethrow();
      warn("Failed to send process-evaluation shutdown sentinel: %s", error.value());
    }
  }
}

void end_workers(const Batch& batch) {
  try {
    join_cleanly(to_object(batch.processes), bound("_TARNWICK_CLEANUP_TIMEOUT_SECONDS"_n));
  } catch (const Error&) {
    const Caught error;
    // Whoever interrupts the wait still leaves no worker behind.
    if (!error.is(PyExc_Exception)) terminate_batch_before_failure(batch);
    error.rethrow();
  }
}

void close_queues(const Batch& batch) {
  // The queue's thread may be stuck with jobs that nobody takes any more; this ends it.
  batch.job_queue.attr("_reader"_n).call("close"_n);
  close_queue_for_cleanup(batch.job_queue, "job queue"_n);
  close_queue_for_cleanup(batch.result_queue, "result queue"_n);
  close_queue_for_cleanup(batch.started_queue, "started queue"_n);
  std::vector<Object> unproven;
  for (const Object& process : batch.processes)
    if (should_retain_process_for_cleanup_retry(process)) unproven.push_back(process);
  show_worker_processes(batch, unproven);
}

void shut_down(const Batch& batch) {
  run_both([&] { run_both([&] { send_stop_messages(batch); }, [&] { end_workers(batch); }); },
           [&] { close_queues(batch); });
}

Object outcome(const Batch& batch) {
  const std::vector<Object>& errors = batch.terminal_errors;
  if (errors.size() == 1) raise_object(errors.front());
  if (!errors.empty())
    raise_together(errors, text(errors.front().attr("detail"_n),
                                "; additional_terminal_errors=", errors.size() - 1));
  const Object completed = make_list();
  for (const Object& result : batch.results)
    if (result) append(completed, result);
  return completed;
}

// --- its beginning ----------------------------------------------------------------------

// A job that cannot be pickled fails on the queue's own thread, which would only print it. The
// handler must not lead back to the queue: its descriptors live as long as it does.
Object make_job_queue(Ref ctx, Ref errors) {
  const Object queue = ctx.call("Queue"_n);
  queue.call("cancel_join_thread"_n);
  queue.set_attr("_ignore_epipe"_n, true);  // that nobody takes jobs any more is no job's error
  queue.set_attr("_on_queue_feeder_error"_n,
                 make_closure("on_job_error(error, job)", errors, [](Ref errors, Ref error, Ref) {
    if (errors.size() == 0) append(errors, error);
  }));
  return queue;
}

// The ceiling that the configuration sets, if it can be enforced here.
long long memory_limit_of(Ref config, std::size_t candidate_count) {
  const long long limit = setting("worker_memory_limit_bytes must be an integer", [&] {
    return saturated(to_int(config.attr("worker_memory_limit_bytes"_n)));
  });
  if (limit < 1) raise(PyExc_ValueError, "worker_memory_limit_bytes must be >= 1");
  if (bound("process_rss_bytes"_n)(bound("os"_n).call("getpid"_n)).is_none())
    raise_evaluation_error(
        {.terminal_reason = bound("TERMINAL_MEMORY_BUDGET_EXCEEDED"_n),
         .failure_count = to_object(candidate_count),
         .candidate_index = None,
         .detail = text("cannot read process resident memory on this platform, so the ",
                        format_gib(to_object(limit)), " per-worker limit cannot be enforced")});
  return limit;
}

}  // namespace

Function<Object(Ref, Ref, Ref)> evaluate_candidate_batch{
    "evaluate_candidate_batch(candidates: Iterable[CandidateEvaluation], "
    "simulate: Callable[[CandidateEvaluation], Any], *, "
    "config: ProcessEvaluationConfig | None = None) -> list[ProcessEvaluationResult]\n"
    "Evaluate a batch of candidates in worker processes and return their results in order.",
    [](Ref candidates, Ref simulate, Ref given_config) {
  const Object config = given_config.is_none() ? process_evaluation_config() : given_config;
  retry_retained_worker_processes(config.attr("worker_processes"_n));
  const auto candidate_list = from_object<std::vector<Object>>(candidates);
  if (candidate_list.empty()) return make_list();

  const Object workers = resolve_process_worker_count_details(
      config.attr("n_jobs"_n), to_object(candidate_list.size()), None);
  log_worker_count_reduction(
      bound("logger"_n), workers, "process evaluation"_n, None,
      "this limits only child process-evaluation workers for the current candidate batch; "
      "public search n_jobs is preserved separately"_n);
  const auto worker_count = from_object<long long>(workers.attr("resolved"_n));

  const long long memory_limit = memory_limit_of(config, candidate_list.size());
  bound("logger"_n)
      .call("info"_n,
            "process evaluation admitting workers: workers=%d candidates=%d worker_memory_limit=%s "
            "(enforced per worker, not an admission cap)",
            worker_count, candidate_list.size(), format_gib(to_object(memory_limit)));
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
  if (platform().starts_with("win"))
    return evaluate_candidate_batch_inline(to_object(candidate_list), simulate, config, retry_limit,
                                           budget, priority);

  const Object ctx = fork_context();
  verify_process_group_anchor_capability();
  const Object job_errors = make_list();
  Batch batch{.config = config,
              .simulate = simulate,
              .candidate_list = candidate_list,
              .worker_count = worker_count,
              .worker_memory_limit_bytes = memory_limit,
              .retry_limit = retry_limit,
              .result_timeout_seconds = budget,
              .drain_terminal_timeouts = drain,
              .process_priority = priority,
              .ctx = ctx,
              .job_queue = make_job_queue(ctx, job_errors),
              .result_queue = ctx.call("Queue"_n),
              .started_queue = ctx.call("SimpleQueue"_n),
              .job_errors = job_errors};
  for (std::size_t i = 0; i < candidate_list.size(); ++i) batch.pending.insert(i);
  const auto window = from_object<long long>(bound("_DISPATCH_WINDOW_PER_WORKER"_n));
  batch.max_in_flight = std::max(worker_count * window, worker_count + 1);
  batch.next_progress_log = monotonic() + seconds("_DISPATCH_PROGRESS_LOG_SECONDS"_n);
  for (long long made = 0; made < worker_count; ++made) make_process(batch);
  show_worker_processes(batch, batch.processes);

  run_both([&] { run(batch); }, [&] { shut_down(batch); });
  return outcome(batch);
}};

}  // namespace tarnwick
