// A worker process, from its first step to its last: it takes jobs, lets `simulate` evaluate one
// candidate at a time, and answers each. It reports and never decides.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// The target of a worker process: job queue, result queue, simulate, timeout in seconds, start
// queue or None, priority.
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref)> worker_entry;

extern Function<void(Ref, Ref, Ref, Ref, Ref, Ref)> worker_main;

}  // namespace tarnwick
