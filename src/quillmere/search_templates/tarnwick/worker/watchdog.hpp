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

// What the two functions do for one candidate, at less cost where the host allows it: then the
// stop does not wait until the watchdog's process is gone.
class CandidateWatchdog {
 public:
  explicit CandidateWatchdog(Ref timeout);
  void stop() const;

 private:
  bool light_ = false;
  Object pid_;  // what the start returned, for one that is not
};

void wait_for_stopped_watchdogs();

}  // namespace tarnwick
