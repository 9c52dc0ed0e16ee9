// What a forked process does for itself: it ties its life to its parent's, gathers what it starts
// in a group of its own, and can be ended by signals again. What cannot be had is logged and done
// without.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// Lets the kernel send the signal when the parent dies. Whether that is set up.
extern Function<bool(Ref)> set_parent_death_signal;

// Kills this process if the one that made it is gone: one that died before the signal was set up
// sends none.
void end_if_orphaned();

extern Function<void()> start_owned_process_group;

// Gives the terminate and interrupt signals their default action back.
extern Function<void()> restore_worker_signal_defaults;

}  // namespace tarnwick
