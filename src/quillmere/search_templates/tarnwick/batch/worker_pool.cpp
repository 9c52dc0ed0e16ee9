#include "batch/worker_pool.hpp"

#include "cleanup/cleanup.hpp"
#include "cleanup_records.hpp"
#include "outside.hpp"
#include "records.hpp"

#include <algorithm>
#include <ranges>

using namespace host;

namespace tarnwick {

Object make_process(Batch& batch) {
  const Object process =
      batch.ctx.call("Process"_n, "name"_k = text("quillmere-process-eval-", batch.worker_sequence),
                     "target"_k = bound("_worker_entry"_n),
                     "args"_k = make_tuple(batch.job_queue, batch.result_queue, batch.simulate,
                                           batch.result_timeout_seconds, batch.started_queue,
                                           batch.process_priority));
  const Object worker = bound("_OwnedWorkerProcess"_n)(process, batch.ctx);
  ++batch.worker_sequence;
  batch.processes.push_back(worker);
  return worker;
}

namespace {

// Whether the worker came up; a failure that leaves nothing behind counts against the batch.
bool start(Batch& batch, Ref process) {
  try {
    process.call("start"_n);
    return true;
  } catch (const Error&) {
    const Caught error;
    if (!error.is(bound("_PROCESS_CLEANUP_EXCEPTIONS"_n))) error.rethrow();
    if (error.is(bound("ProcessCleanupError"_n))) {
      const Object cleanup = error.value().attr("cleanup_result"_n);
      if (cleanup.is_none() || !cleanup.attr("complete"_n).truth()) error.rethrow();
    }
    batch.handled_dead_processes.insert(process.get());
    if (++batch.init_failures <= batch.retry_limit) return false;
    terminate_batch_before_failure(batch);
    const Object type = Ref{error.value().type()}.attr("__name__"_n);
    raise_from(error.value(),
               evaluation_error({.terminal_reason = bound("TERMINAL_WORKER_FAILED"_n),
                                 .failure_count = to_object(batch.init_failures),
                                 .candidate_index = None,
                                 .detail = text("failed to start worker ", process_label(process),
                                                ": ", type, ": ", error.value())}));
  }
}

}  // namespace

void start_process_with_init_retry(Batch& batch, Ref process) {
  Object current = process;
  while (!start(batch, current)) current = make_process(batch);
  refresh_worker_processes(batch);
  const Object pid = current.attr("pid"_n);
  if (!pid.is_none())
    batch.unmapped_deadline_by_pid[to_integer(pid)] = monotonic() + batch.result_timeout_seconds;
}

void replace_worker_if_needed(Batch& batch) {
  if (!batch.pending.empty()) start_process_with_init_retry(batch, make_process(batch));
}

void refresh_worker_processes(const Batch& batch) {
  if (batch.config.attr("worker_processes"_n).is_none()) return;
  std::vector<Object> alive;
  for (const Object& process : batch.processes)
    if (process_exitcode(process).is_none()) alive.push_back(process);
  show_worker_processes(batch, alive);
}

void show_worker_processes(const Batch& batch, const std::vector<Object>& processes) {
  const Object shown = batch.config.attr("worker_processes"_n);
  if (shown.is_none()) return;
  const Object everything = Object::take(PySlice_New(nullptr, nullptr, nullptr));
  shown.set_item(everything, processes);
}

Object process_for_pid(const Batch& batch, long long pid) {
  // The system gives a pid again; the worker made last is the one that can live.
  for (const Object& process : batch.processes | std::views::reverse)
    if (process.attr_or("pid"_n, None).equals(to_object(pid))) return process;
  return {};
}

std::optional<ActiveJob> forget_worker(Batch& batch, long long pid) {
  batch.unmapped_deadline_by_pid.erase(pid);
  const auto job = std::ranges::find(batch.active_by_pid, pid, &ActiveJob::worker_pid);
  if (job == batch.active_by_pid.end()) return std::nullopt;
  const ActiveJob known = *job;
  batch.active_by_pid.erase(job);
  return known;
}

void end_worker(Batch& batch, Ref process) {
  forget_worker(batch, to_integer(process.attr("pid"_n)));
  terminate_one_for_timeout(process, to_object(0.2));
  batch.handled_dead_processes.insert(process.get());
  refresh_worker_processes(batch);
}

void terminate_batch_before_failure(const Batch& batch) {
  try {
    terminate_and_join(to_object(batch.processes), to_object(0.2));
  } catch (const Error&) {
    const Caught error;  // the end of the batch tries again, and reports it
    if (!error.is(bound("ProcessCleanupError"_n))) error.rethrow();
  }
}

}  // namespace tarnwick
