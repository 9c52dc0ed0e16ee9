// Proves, before the first worker starts, that this host can do what owning a process group
// rests on: see a child's end, and run an ownership anchor.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// Probes with real children until it has once succeeded in this process. On failure it logs what
// to repair and raises ProcessEvaluationError.
extern Function<void()> verify_process_group_anchor_capability;

extern Function<void()> probe_exit_sentinel;
extern Function<void()> probe_anchor_readiness;
extern Function<void(Ref)> raise_anchor_capability_unavailable;

}  // namespace tarnwick
