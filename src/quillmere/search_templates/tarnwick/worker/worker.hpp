// A worker process, from its first step to its last: it takes jobs, lets `simulate` evaluate one
// candidate at a time, and answers each. It reports and never decides.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// The target of a worker process: job queue, result queue, simulate, timeout in seconds, start
// queue or None, priority.
extern host::Function<void(host::Ref, host::Ref, host::Ref, host::Ref, host::Ref, host::Ref)>
    worker_entry;

extern host::Function<void(host::Ref, host::Ref, host::Ref, host::Ref, host::Ref, host::Ref)>
    worker_main;

}  // namespace tarnwick
