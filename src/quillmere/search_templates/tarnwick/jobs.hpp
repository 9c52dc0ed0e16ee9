// The jobs of a batch. They lie in memory that its processes share, and a worker takes one by a
// single atomic step: there is no lock that a worker could take along when it is killed, and at
// every moment it is known who has which job.
#pragma once

#include "descriptor.hpp"
#include "host/host.hpp"
#include "shared_memory.hpp"

#include <atomic>
#include <cstdint>
#include <memory>

namespace tarnwick {

using namespace host;

class Jobs : public std::enable_shared_from_this<Jobs> {
 public:
  // Who has a job, if not a worker, whose number is above zero.
  static constexpr std::int64_t nobody = 0;    // there is none, or it was withdrawn
  static constexpr std::int64_t waiting = -1;  // it waits for a worker

  explicit Jobs(std::size_t places);

  // --- for the batch

  std::size_t free_place() const;  // there is one as long as fewer jobs are unfinished
  // Lets a job wait behind all others. Nobody may have or take the one that was there before.
  void put(std::size_t place, Ref job);
  std::int64_t holder(std::size_t place) const;
  double taken_at(std::size_t place) const;  // infinite when a worker died while it took the job
  bool withdraw(std::size_t place);          // false when the job does not wait any more
  void clear(std::size_t place);             // the job is done
  void put_back(std::int64_t worker);        // what a worker that has ended had taken
  void stop(std::size_t workers);            // from now on they take nothing but None

  // --- for a worker

  // What it is given: like the host's queues this has `get` and `empty`, and it may be asked even
  // after the batch. `get` passes through the gate, a semaphore that is released once to let the
  // worker in.
  Object queue_for(std::int64_t worker, Ref gate);

 private:
  struct Place {
    std::atomic<std::int64_t> holder = nobody;
    std::atomic<std::int64_t> ticket = 0;  // jobs are taken in this order
    std::atomic<double> taken_at = 0.0;
    // Where the job lies among the contents; only the batch writes that, and only the holder reads.
    std::int64_t begin = 0;
    std::int64_t size = 0;
    std::int64_t room = 0;
  };

  Object take(std::int64_t worker, Ref block, Ref timeout);
  Object take_first(std::int64_t worker);
  Object read(const Place& place) const;
  bool empty() const;

  const SharedMemory<Place> places_;
  const SharedMemory<std::atomic<bool>> stopped_{1};
  const Descriptor contents_;  // a file without a name
  const Object waiting_;       // counts at least the waiting jobs
  // Of the batch alone.
  std::int64_t last_ticket_ = 0;
  std::int64_t contents_end_ = 0;
};

}  // namespace tarnwick
