// The end of a child as a descriptor that becomes readable, on every system.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// (descriptor, "pidfd" | "pidfd-syscall" | "pid-watcher") for a child that `subprocess` started.
// The caller closes the descriptor. Only the watcher collects the child's exit status.
extern Function<Object(Ref)> open_process_exit_sentinel;

extern Function<Object(Ref)> open_pidfd_via_syscall;
extern Function<Object(Ref)> open_watcher_exit_sentinel;
extern Function<void(Ref, Ref)> warn_degraded_sentinel_once;

}  // namespace tarnwick
