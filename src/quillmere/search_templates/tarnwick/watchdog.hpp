// Bounds the time of one candidate from outside its worker: a process that sleeps for the
// candidate's budget and then kills the worker, with everything that the candidate has started.
// Both functions are for the worker's own job loop.
#pragma once

#include "host/host.hpp"

// The watchdog's process id, or None when the candidate runs without one.
extern host::Function<host::Object(host::Ref)> start_worker_watchdog;

// Takes what the start returned.
extern host::Function<void(host::Ref)> stop_worker_watchdog;

// Does for a worker that goes on what the stop does, but without waiting for the watchdog's end if
// that can be left for later: to the next candidates, and at last to the second function.
void dismiss_worker_watchdog(host::Ref watchdog);
void collect_dismissed_watchdogs();
