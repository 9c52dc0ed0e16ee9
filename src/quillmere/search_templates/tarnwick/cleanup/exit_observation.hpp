// Seeing that workers and their anchors have ended, first without collecting their exit status
// and in the end by collecting it.
//
// "Ended?" has three answers: true, false, and none when it cannot be told. Only true is proof.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

extern Function<std::optional<bool>(Ref)> is_process_alive_for_cleanup;
extern Function<std::optional<bool>(Ref)> process_exit_observed_without_reaping;

// Whether a worker's anchor may still run; false when it has none.
extern Function<bool(Ref)> anchor_exit_unobserved;

// Both wait for all workers within one time and return a tuple with the texts of what failed.
// (processes, deadline, phase, include_anchors)
extern Function<Object(Ref, Ref, Ref, bool)> wait_processes_without_reaping;
// (processes, seconds, phase): this one collects and closes.
extern Function<Object(Ref, Ref, Ref)> join_processes_for_cleanup;

}  // namespace tarnwick
