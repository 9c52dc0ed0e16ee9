// Watchdog processes that share their worker's memory. An ordinary fork copies the worker's page
// tables, which takes longer than many a candidate; these cost the same however much the worker
// holds. And a busy machine may take milliseconds to run a new process at all, even to its end, so
// the worker need not wait for that: an ended watchdog can do nothing any more, and is collected
// while later ones are at work.
//
// It pays for short candidates: 500 of 5 ms on four workers take half the time. An ordinary process
// (`watchdog.hpp`) takes over off Linux on x86-64, under the sanitizers, when all places are taken
// by watchdogs that still end, and when a caller has replaced what it calls of the host.
// Candidates that wait for any child do not see the light ones.
#pragma once

namespace tarnwick {

// Starts one that sends `signal` to the calling process, and to the group that this process then
// leads, after so many seconds. False where an ordinary process has to do.
bool start_light_watchdog(double seconds, int signal);

// Ends the one that was started last: no signal of it comes after this has returned.
void end_light_watchdog();

// Waits until the processes of all that were ended are gone.
void collect_light_watchdogs();

}  // namespace tarnwick
