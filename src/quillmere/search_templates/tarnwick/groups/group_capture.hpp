// Makes a started worker the leader of its own process group and pins that group with an anchor.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// (worker facade, start_anchor): the group as recorded in the worker's cleanup authority, from
// now on or already. The caller holds the worker's cleanup lock, and cleans the worker up when
// this fails.
extern host::Function<host::Object(host::Ref, bool)> capture_managed_process_group;

}  // namespace tarnwick
