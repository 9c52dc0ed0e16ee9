/*
 * Moves jobs and answers through a shared queue's own pipe, semaphore and locks, in the calling
 * thread. Jobs waits without the readers' lock and takes it only to read a message that is there;
 * unpickling follows after its release. Answers keeps pickling apart from writing, so prepare
 * comes before send.
 */
#include "worker/worker_queues.hpp"

#include "waiting.hpp"

using namespace host;

namespace tarnwick {

namespace {

bool is_shared_queue(Ref queue) {
  return queue.isinstance(import_from("multiprocessing.queues", "Queue"));
}

Object pickler() { return import_from("multiprocessing.reduction", "ForkingPickler"); }

}  // namespace

Jobs::Jobs(Ref queue)
    : queue_(queue),
      descriptor_(is_shared_queue(queue)
                      ? from_object<int>(queue.attr("_reader"_n).call("fileno"_n))
                      : -1) {}

bool Jobs::available() const { return can_be_read(descriptor_); }

// The next message as it was written, or null when another worker was faster.
Object Jobs::take_if_available() const {
  const Locked readers{queue_.attr("_rlock"_n)};
  // One message may wake several workers. Without this second look under the lock, a slower one
  // would block on the emptied pipe and keep the lock from the others.
  if (!available()) return {};
  const Object message = queue_.call("_recv_bytes"_n);
  queue_.attr("_sem"_n).call("release"_n);
  return message;
}

Object Jobs::take() const {
  if (descriptor_ < 0) return queue_.call("get"_n);
  for (;;) {
    pollfd end{descriptor_, POLLIN, 0};
    wait_for({&end, 1}, std::nullopt);
    if (const Object message = take_if_available()) return pickler().call("loads"_n, message);
  }
}

Answers::Answers(Ref queue) : queue_(queue), shared_(is_shared_queue(queue)) {}

Object Answers::prepare(Ref message) const {
  if (shared_) return pickler().call("dumps"_n, message);
  queue_.call("put"_n, message);
  return {};
}

bool Answers::has_to_be_read_meanwhile(Ref prepared) const {
  constexpr Py_ssize_t room_in_a_pipe = 64 * 1024;
  // 65,536 bytes give true and 65,535 false; null, which a queue of another kind leaves, gives
  // false.
  return prepared && prepared.size() >= room_in_a_pipe;
}

void Answers::send(Ref prepared) const {
  if (!prepared) return;
  queue_.attr("_sem"_n).call("acquire"_n);
  const Locked writers{queue_.attr("_wlock"_n)};
  queue_.attr("_writer"_n).call("send_bytes"_n, prepared);
}

}  // namespace tarnwick
