// Bounds the time of one candidate from outside its worker: a process that sleeps for the
// candidate's budget and then kills the worker, with everything that the candidate has started.
// Both functions are for the worker's own job loop.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// The watchdog's process id, or None when the candidate runs without one.
extern Function<Object(Ref)> start_worker_watchdog;

// Takes what the start returned.
extern Function<void(Ref)> stop_worker_watchdog;

// What the two functions do for one candidate. Timers of the kernel take their place where there
// are such, unless a caller has replaced what the functions call.
class CandidateWatchdog {
 public:
  explicit CandidateWatchdog(Ref timeout);
  void stop() const;

 private:
  bool by_timers_ = false;
  Object pid_;  // what the start returned, where there are no timers
};

}  // namespace tarnwick
