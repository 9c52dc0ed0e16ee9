// Watchdog processes that share their worker's memory. An ordinary fork copies the worker's page
// tables, which takes longer than many a candidate; these cost the same however much the worker
// holds. And a busy machine may take milliseconds to run a new process at all, even to its end, so
// the worker need not wait for that: a dismissed watchdog can do nothing any more, and is collected
// while later ones are at work.
//
// For Linux on x86-64; elsewhere there are none. Candidates that wait for any child do not see
// them.
#pragma once

#include <sys/types.h>

#include <vector>

// Starts one that sends `signal` to the calling process, and to the group that this process then
// leads, after so many seconds. Returns its id, or 0 where an ordinary process has to do.
pid_t start_light_watchdog(double seconds, int signal);

// False when the watchdog has to be stopped and collected by the caller.
bool dismiss_light_watchdog(pid_t watchdog);

// What `waitpid` needs among its options to see this watchdog, whichever kind it is.
int options_to_collect(pid_t watchdog);

// Has to be told when the caller has collected one, whichever kind it was.
void watchdog_collected(pid_t watchdog);

// Those that are dismissed and not collected yet.
std::vector<pid_t> dismissed_watchdogs();
