// Seeing that workers and their anchors have ended, first without collecting their exit status
// and in the end by collecting it.
//
// "Ended?" has three answers: true, false, and none when it cannot be told. Only true is proof.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

extern host::Function<std::optional<bool>(host::Ref)> is_process_alive_for_cleanup;
extern host::Function<std::optional<bool>(host::Ref)> process_exit_observed_without_reaping;

// Whether a worker's anchor may still run; false when it has none.
extern host::Function<bool(host::Ref)> anchor_exit_unobserved;

// Both wait for all workers within one time and return a tuple with the texts of what failed.
// (processes, deadline, phase, include_anchors)
extern host::Function<host::Object(host::Ref, double, host::Ref, bool)>
    wait_processes_without_reaping;
// (processes, seconds, phase): this one collects and closes.
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> join_processes_for_cleanup;

}  // namespace tarnwick
