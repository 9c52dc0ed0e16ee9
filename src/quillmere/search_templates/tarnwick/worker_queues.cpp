/*
 * Takes jobs from a shared queue and writes answers to one by its inner pipe, locks and semaphore,
 * without its feeder thread. take_job waits unlocked, looks again under the readers' lock, and
 * goes back to waiting if the message is gone.
 */
#include "worker_queues.hpp"

#include "outside.hpp"

using namespace host;

namespace {

bool is_shared_queue(Ref queue) {
  return queue.isinstance(import_from("multiprocessing.queues", "Queue"));
}

Object pickler() { return import_from("multiprocessing.reduction", "ForkingPickler"); }

// The next message as it was written, or null when another worker was faster.
Object receive_if_there(Ref queue) {
  const Locked readers{queue.attr("_rlock"_n)};
  if (!queue.attr("_reader"_n).call("poll"_n).truth()) return {};
  const Object message = queue.call("_recv_bytes"_n);
  queue.attr("_sem"_n).call("release"_n);
  return message;
}

}  // namespace

Object take_job(Ref queue) {
  if (!is_shared_queue(queue)) return queue.call("get"_n);
  for (;;) {
    queue.attr("_reader"_n).call("poll"_n, None);
    if (const Object message = receive_if_there(queue)) return pickler().call("loads"_n, message);
  }
}

Answers::Answers(Ref queue) : queue_(queue), shared_(is_shared_queue(queue)) {}

Object Answers::prepare(Ref message) const {
  if (shared_) return pickler().call("dumps"_n, message);
  queue_.call("put"_n, message);
  return {};
}

void Answers::send(Ref prepared) const {
  if (!prepared) return;
  // The slot comes before the lock: when the queue is full, the worker waits here, and others can
  // still take the writers' lock.
  queue_.attr("_sem"_n).call("acquire"_n);
  const Locked writers{queue_.attr("_wlock"_n)};
  queue_.attr("_writer"_n).call("send_bytes"_n, prepared);
}
