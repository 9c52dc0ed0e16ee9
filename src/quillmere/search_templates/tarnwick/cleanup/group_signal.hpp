// One cleanup signal to one worker: to its whole group, after proof that the group is still the
// worker's, or to the process alone when it has no group.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// (process, signal, owned group or None): True when delivered, False when the target was already
// gone; ProcessCleanupError when it failed or the group may be another's by now.
extern Function<Object(Ref, Ref, Ref)> signal_process_or_group;

// The same for a caller that has only the process.
extern Function<Object(Ref, Ref)> signal_process;

// Whether a group whose anchor has ended is proven gone, within the usual time and with what is
// seen of the group's leader.
bool is_proved_terminal(Ref leader, Ref owned_process_group);
double proof_deadline();  // of a proof that begins now

}  // namespace tarnwick
