// Whether the process groups of ended workers are proven gone. Only observes: it signals and
// collects nothing.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// The ids of those groups of which a member was seen to have ended and none to live, before the
// deadline. Any doubt about who a process is proves nothing for any group.
extern Function<Object(Ref, double, Ref, Ref)> ended_process_groups;

// The same for records of owned groups; on a system without /proc nothing is proven.
extern Function<Object(Ref, Ref)> terminal_owned_process_groups;

// False when the group is proven gone, None when that is not known.
extern Function<Object(Ref, Ref, Ref)> is_owned_process_group_alive;

}  // namespace tarnwick
