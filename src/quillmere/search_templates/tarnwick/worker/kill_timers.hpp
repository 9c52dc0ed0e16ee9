// Timers of the kernel that end a worker in the middle of a candidate. They cost next to nothing,
// and unlike a watchdog's process, nothing that the candidate kills or stops holds them up.
#pragma once

namespace tarnwick {

// After so many seconds, this process ends, and the group that it leads with it. False where a
// process has to do that.
bool start_kill_timers(double seconds);

// Returns only if the process was in time: no kill comes any more.
void stop_kill_timers();

}  // namespace tarnwick
