#include "batch/workers.hpp"

#include "cleanup/cleanup.hpp"
#include "cleanup_records.hpp"
#include "outside.hpp"
#include "records.hpp"

namespace tarnwick {

Worker& make_worker(Batch& batch) {
  const long long number = std::ssize(batch.workers) + 1;
  const Object gate = closed_semaphore();
  const Object queue = bound("_AnswerQueue"_n)("ctx"_k = own_context());
  const Object process = batch.ctx.call(
      "Process"_n,
      {"name"_k = text("quillmere-process-eval-", number - 1),
       "target"_k = bound("_worker_entry"_n),
       // It announces its jobs on the queue on which it answers, so that they are read in order.
       "args"_k = make_tuple(batch.jobs->queue_for(number, gate), queue, batch.simulate,
                             batch.result_timeout_seconds, queue, batch.process_priority)});
  return batch.workers.emplace_back(
      Worker{.number = number,
             .process = bound("_OwnedWorkerProcess"_n)(process, batch.ctx),
             .gate = gate,
             .queue = queue});
}

namespace {

// A start that left nothing behind counts against the batch.
void handle_failed_start(Batch& batch, Worker& worker, Ref error) {
  if (!error.isinstance(bound("_PROCESS_CLEANUP_EXCEPTIONS"_n))) raise_object(error);
  if (error.isinstance(bound("ProcessCleanupError"_n))) {
    const Object cleanup = error.attr("cleanup_result"_n);
    if (cleanup.is_none() || !cleanup.attr("complete"_n).truth()) raise_object(error);
  }
  expect_nothing_more(batch, worker);
  if (++batch.init_failures <= batch.retry_limit) return;
  terminate_batch_before_failure(batch);
  raise_from(error,
             evaluation_error(
                 {.terminal_reason = bound("TERMINAL_WORKER_FAILED"_n),
                  .failure_count = to_object(batch.init_failures),
                  .candidate_index = None,
                  .detail = text({"failed to start worker ", process_label(worker.process), ": ",
                                  Ref{error.type()}.attr("__name__"_n), ": ", error})}));
}

}  // namespace

void start_workers(Batch& batch, std::vector<Worker*> workers) {
  while (!workers.empty()) {
    std::vector<Object> processes;
    for (const Worker* worker : workers) processes.push_back(worker->process);
    const std::vector<Object> errors = start_together(processes);
    std::vector<Worker*> replacements;
    for (std::size_t i = 0; i < workers.size(); ++i) {
      Worker& worker = *workers[i];
      if (errors[i]) {
        handle_failed_start(batch, worker, errors[i]);
        replacements.push_back(&make_worker(batch));
      } else {
        // Without a descriptor, its end is seen at the next look.
        const Object end = worker.process.attr_or("sentinel"_n, None);
        worker.end = PyLong_Check(end.get()) ? from_object<int>(end) : -1;
        worker.heard_at = monotonic();
        worker.gate.call("release"_n);  // its group is secured
      }
    }
    refresh_worker_processes(batch);
    workers = std::move(replacements);
  }
}

void replace_worker_if_needed(Batch& batch) {
  if (!batch.pending.empty()) start_workers(batch, {&make_worker(batch)});
}

std::vector<Object> processes_of(const Batch& batch) {
  std::vector<Object> processes;
  for (const Worker& worker : batch.workers) processes.push_back(worker.process);
  return processes;
}

void refresh_worker_processes(const Batch& batch) {
  if (batch.config.attr("worker_processes"_n).is_none()) return;
  std::vector<Object> alive;
  for (const Worker& worker : batch.workers)
    if (process_exitcode(worker.process).is_none()) alive.push_back(worker.process);
  show_worker_processes(batch, alive);
}

void show_worker_processes(const Batch& batch, const std::vector<Object>& processes) {
  const Object shown = batch.config.attr("worker_processes"_n);
  if (shown.is_none()) return;
  const Object everything = Object::take(PySlice_New(nullptr, nullptr, nullptr));
  shown.set_item(everything, processes);
}

void expect_nothing_more(Batch& batch, Worker& worker) {
  worker.ended = true;
  worker.run.reset();
  batch.jobs->put_back(worker.number);
  close_queue_for_cleanup(worker.queue, "result queue"_n);
}

void end_worker(Batch& batch, Worker& worker) {
  terminate_one_for_timeout(worker.process, to_object(0.2));
  expect_nothing_more(batch, worker);
  refresh_worker_processes(batch);
}

namespace {

// What cannot be proven gone now is tried again, and reported, when the batch ends.
void try_to_terminate(const std::vector<Object>& processes) {
  try {
    terminate_and_join({processes, 0.2});
  } catch (const Error&) {
    const Caught error;
    if (!error.is(bound("ProcessCleanupError"_n))) error.rethrow();
  }
}

}  // namespace

void clear_away(const Worker& worker) { try_to_terminate({worker.process}); }

void terminate_batch_before_failure(const Batch& batch) { try_to_terminate(processes_of(batch)); }

}  // namespace tarnwick
