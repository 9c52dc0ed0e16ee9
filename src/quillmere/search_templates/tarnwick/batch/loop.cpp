#include "batch/loop.hpp"

#include "batch/dead_workers.hpp"
#include "batch/deadlines.hpp"
#include "batch/dispatch.hpp"
#include "batch/memory_ceiling.hpp"
#include "batch/messages.hpp"
#include "batch/workers.hpp"
#include "outside.hpp"
#include "wake_reader.hpp"

#include <poll.h>
#include <algorithm>
#include <cerrno>
#include <cmath>

namespace tarnwick {

namespace {

struct Heard {
  Worker& worker;
  Object message;  // still pickled
};

// What an object has by itself: one that answers to every name is not asked.
Object own_attr(Ref object, Ref name) {
  const auto read = [&] { return Object::take(PyObject_GenericGetAttr(object.get(), name.get())); };
  return attempt({PyExc_AttributeError}, read).value_or(None);
}

// Where a caller whose poll callback has something to read is told so; -1 for any other.
int callers_reading_end(Ref config) {
  const Object owner = own_attr(config.attr("parent_poll_callback"_n), "__self__"_n);
  const Object end = own_attr(owner, search_run::wake_reader());
  return end.is_none() ? -1 : from_object<int>(end.call("fileno"_n));
}

// Waits until one of the descriptors is ready, a signal comes or the time in seconds is over.
void wait_for(std::vector<pollfd>& descriptors, double timeout) {
  const int milliseconds = static_cast<int>(std::ceil(timeout * 1000.0));
  int ready;
  Py_BEGIN_ALLOW_THREADS;
  ready = poll(descriptors.data(), descriptors.size(), milliseconds);
  Py_END_ALLOW_THREADS;
  if (ready >= 0) return;
  if (errno != EINTR) raise_system_error();
  for (pollfd& descriptor : descriptors) descriptor.revents = 0;
}

// Everything that the workers have said. Waits until one of them speaks or ends, until the caller
// has something to read, or until the time is over.
std::vector<Heard> listen(Batch& batch, double timeout) {
  std::vector<pollfd> ends{{callers_reading_end(batch.config), POLLIN, 0}};
  std::vector<Worker*> speakers;
  for (Worker& worker : batch.workers) {
    if (worker.ended) continue;
    speakers.push_back(&worker);
    ends.push_back({worker.answers.descriptor(), POLLIN, 0});
    ends.push_back({worker.end, POLLIN, 0});
  }
  wait_for(ends, timeout);

  std::vector<Heard> heard;
  for (std::size_t i = 0; i < speakers.size(); ++i) {
    Worker& worker = *speakers[i];
    if (ends[2 * i + 2].revents != 0) {
      worker.end = -1;
      batch.next_look = 0.0;
    }
    if (ends[2 * i + 1].revents == 0) continue;
    worker.heard_at = monotonic();
    while (const Object message = worker.answers.next()) {
      heard.push_back({worker, message});
      if (!message.truth()) break;
    }
  }
  return heard;
}

// At its end, the process waits for its batches.
void end_with_process(const Batch& batch) {
  if (!import_from("multiprocessing.util", "is_exiting")().truth()) return;
  terminate_batch_before_failure(batch);
  raise(PyExc_RuntimeError, "the process ends while it evaluates a batch");
}

// What has to be done again and again, however much the workers have to say.
void attend(Batch& batch) {
  let_interrupts_in();
  end_with_process(batch);
  if (stop_if_requested(batch)) return;
  top_up_dispatch(batch);
  log_dispatch_progress(batch);
  call_back(batch.config, "parent_poll_callback"_n);
  if (stop_if_requested(batch)) return;
  enforce_worker_memory_limit(batch);
}

// When the workers have to be judged again, if they were judged now.
double next_look(const Batch& batch) {
  const double now = monotonic();
  double next =
      now + std::min(seconds("_RESULT_QUEUE_POLL_SECONDS"_n), batch.result_timeout_seconds);
  for (const Worker& worker : batch.workers)
    if (!worker.ended) next = std::min(next, deadline_of(batch, worker));
  return std::max(next, now + 0.001);
}

}  // namespace

void run(Batch& batch) {
  end_with_process(batch);
  if (stop_if_requested(batch)) return;
  std::vector<Worker*> workers;
  for (Worker& worker : batch.workers) workers.push_back(&worker);
  start_workers(batch, workers);
  show_worker_processes(batch, processes_of(batch));
  bound("logger"_n)
      .call("info"_n,
            "process evaluation dispatching batch: candidates=%d workers=%d in_flight_window=%d "
            "timeout_seconds=%.1f",
            batch.candidates.size(), batch.worker_count, batch.max_in_flight,
            batch.result_timeout_seconds);
  top_up_dispatch(batch);
  if (!batch.pending.empty()) attend(batch);
  batch.next_look = next_look(batch);
  while (!batch.pending.empty()) {
    // First everything is read that had been said by a moment; then the workers are judged as they
    // were at that moment. So finished work is neither late nor lost.
    const double now = monotonic();
    const bool due = now >= batch.next_look;
    const std::vector<EndedWorker> ended = due ? ended_workers(batch) : std::vector<EndedWorker>{};
    const std::vector<Heard> heard = listen(batch, due ? 0.0 : batch.next_look - now);
    for (const Heard& said : heard) {
      handle_message(batch, said.worker, said.message);
      if (batch.pending.empty()) return;
      attend(batch);
    }
    if (heard.empty()) attend(batch);
    if (!due || batch.pending.empty()) continue;
    handle_dead_workers(batch, ended);
    handle_late_worker(batch, now);
    batch.next_look = next_look(batch);
  }
}

}  // namespace tarnwick
