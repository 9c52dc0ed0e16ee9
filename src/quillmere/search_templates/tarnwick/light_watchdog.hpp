// A watchdog process that shares its worker's memory. An ordinary fork copies the worker's page
// tables, which takes longer than most candidates; this one costs the same however much the worker
// holds. It exists on Linux only, and one at a time in a process.
#pragma once

#include <sys/types.h>

// Starts one that sends `signal` to the calling process, and to the group that this process then
// leads, after so many seconds. Returns its id, or 0 where an ordinary process has to do.
pid_t start_light_watchdog(double seconds, int signal);

// Has to be told that a watchdog was collected, whichever kind it was, before the next can start.
void watchdog_collected(pid_t watchdog);
