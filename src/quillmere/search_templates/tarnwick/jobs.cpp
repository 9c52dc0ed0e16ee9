/*
 * Hands the jobs of a batch to worker processes through shared places and one nameless file. The
 * batch writes the pickled job to the file, fills in a place, marks it as waiting and then
 * releases a semaphore. A worker that wakes on the semaphore claims the waiting place with the
 * lowest ticket by compare-and-exchange, and only then reads the bytes. The semaphore may count
 * more than the waiting jobs, so waking without finding one is normal and leads back to waiting.
 * Jobs of an ended worker wait again under their old tickets, ahead of newer ones.
 */
#include "jobs.hpp"

#include "outside.hpp"

#include <signal.h>
#include <unistd.h>
#include <algorithm>
#include <bit>
#include <cerrno>
#include <cmath>

namespace tarnwick {

namespace {

Descriptor nameless_file() {
  const Object os = bound("os"_n);
  // A hardened system may refuse it.
  if (const auto in_memory = attempt({PyExc_AttributeError, PyExc_OSError},
                                     [&] { return os.call("memfd_create"_n, "quillmere-jobs"); }))
    return Descriptor{*in_memory};
  const Object file = import_from("tempfile", "mkstemp")();
  // mkstemp returns a descriptor and a path. Once the path is unlinked, the file lives just as
  // long as something holds it open.
  os.call("unlink"_n, file.item(1));
  return Descriptor{file.item(0)};
}

// Repeats a system call that moves a part of `size` bytes each time.
template <class Move>
void move_all(std::int64_t size, Move move) {
  for (std::int64_t done = 0; done < size;) {
    const ssize_t count = move(done);
    if (count > 0)
      done += count;
    else if (count == 0)
      raise(PyExc_EOFError, "a job is cut off");
    else if (errno != EINTR)
      raise_system_error();
  }
}

}  // namespace

Jobs::Jobs(std::size_t places)
    : places_(places), contents_(nameless_file()), waiting_(closed_semaphore()) {}

std::size_t Jobs::free_place() const {
  std::size_t place = 0;
  while (holder(place) != nobody) ++place;
  return place;
}

void Jobs::put(std::size_t index, Ref job) {
  // ForkingPickler.dumps returns a view of a buffer, while the unchecked PyBytes macros below need
  // a real bytes object.
  const Object message = Ref{&PyBytes_Type}(pickled(job));
  const char* const bytes = PyBytes_AS_STRING(message.get());
  Place& place = places_.all()[index];
  place.size = PyBytes_GET_SIZE(message.get());
  // A place reuses its stretch of the file while jobs fit. Otherwise it gets a new one at the end,
  // rounded up to a power of two: 1000 bytes get 1024, and a later job of 1100 moves to a stretch
  // of 2048.
  if (place.size > place.room) {
    place.room = static_cast<std::int64_t>(std::bit_ceil(static_cast<std::uint64_t>(place.size)));
    place.begin = std::exchange(contents_end_, contents_end_ + place.room);
  }
  const int file = from_object<int>(contents_.number());
  // Forked processes share one file position, so both writing and reading name their offsets and
  // leave it alone.
  move_all(place.size, [&](std::int64_t done) {
    return pwrite(file, bytes + done, place.size - done, place.begin + done);
  });
  place.ticket = ++last_ticket_;
  place.taken_at = HUGE_VAL;
  // This store publishes the place: from here on a worker may claim it, so size, begin and ticket
  // have to be written before.
  place.holder = waiting;
  waiting_.call("release"_n);
}

std::int64_t Jobs::holder(std::size_t place) const { return places_.all()[place].holder; }

double Jobs::taken_at(std::size_t place) const { return places_.all()[place].taken_at; }

bool Jobs::withdraw(std::size_t place) {
  std::int64_t expected = waiting;
  // Starts from the same expected value as the claim in take_first, so either the batch or a
  // worker gets the job, not both.
  return places_.all()[place].holder.compare_exchange_strong(expected, nobody);
}

void Jobs::clear(std::size_t place) { places_.all()[place].holder = nobody; }

void Jobs::put_back(std::int64_t worker) {
  for (Place& place : places_.all()) {
    if (place.holder != worker) continue;
    place.holder = waiting;
    waiting_.call("release"_n);
  }
  // It may have ended when it was woken for a job and had not taken it yet.
  waiting_.call("release"_n);
}

Object Jobs::read(const Place& place) const {
  const Object message = Object::take(PyBytes_FromStringAndSize(nullptr, place.size));
  char* const bytes = PyBytes_AS_STRING(message.get());
  const int file = from_object<int>(contents_.number());
  move_all(place.size, [&](std::int64_t done) {
    return pread(file, bytes + done, place.size - done, place.begin + done);
  });
  return unpickled(message);
}

// Null when others were faster, or the job was withdrawn.
Object Jobs::take_first(std::int64_t worker) {
  for (;;) {
    Place* first = nullptr;
    for (Place& place : places_.all())
      if (place.holder == waiting && (first == nullptr || place.ticket < first->ticket))
        first = &place;
    if (first == nullptr) return {};
    std::int64_t expected = waiting;
    // A failed exchange means that the place was claimed or withdrawn meanwhile. The search starts
    // over: if ticket 7 is lost, the next pass may find 9.
    if (!first->holder.compare_exchange_strong(expected, worker)) continue;
    first->taken_at = monotonic();
    return read(*first);
  }
}

Object Jobs::take(std::int64_t worker, Ref block, Ref timeout) {
  for (;;) {
    if (!waiting_.call("acquire"_n, block, timeout).truth())
      raise_object(bound("queue"_n).call("Empty"_n));
    // Looked at before any job, so that a stopped batch gives None even while jobs still wait.
    if (stopped_.all().front()) return None;
    if (const Object job = take_first(worker)) return job;
  }
}

bool Jobs::empty() const {
  return std::ranges::none_of(places_.all(),
                              [](const Place& place) { return place.holder == waiting; });
}

void Jobs::stop(std::size_t workers) {
  // Set before the releases, so that a worker woken by one of them finds it.
  stopped_.all().front() = true;
  for (; workers > 0; --workers) waiting_.call("release"_n);
}

namespace {

constexpr double gate_patience_seconds = 1.0;

// A queue's share in the jobs. Nothing in them leads back to it.
struct Shared {
  std::shared_ptr<Jobs> jobs;
  void visit(Visit, void*) const {}
};

}  // namespace

Object Jobs::queue_for(std::int64_t worker, Ref gate) {
  const Shared shared{shared_from_this()};
  const auto get = [](const Shared& shared, std::int64_t worker, Ref gate, Ref block, Ref timeout) {
    // What this waits for may have been stopped on its way into the worker's group.
    while (!gate.call("acquire"_n, true, gate_patience_seconds).truth()) kill(0, SIGCONT);
    // Given back at once, since the gate is released just once and later calls of get have to pass
    // it too.
    gate.call("release"_n);
    return shared.jobs->take(worker, block, timeout);
  };
  return import_from("types", "SimpleNamespace")(
      {"get"_k = make_closure("get(block=True, timeout=None)", shared, worker, gate, get),
       "empty"_k = make_closure("empty()", shared,
                                [](const Shared& shared) { return shared.jobs->empty(); })});
}

}  // namespace tarnwick
