// How many worker processes a batch may use: the smallest of what was requested, what the machine
// has processors for and what the batch has candidates for. Memory is no limit here; a worker that
// grows too large is ended while it runs.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

extern host::Record worker_count_resolution;  // WorkerCountResolution

// (*, requested, candidate_count, cpu_count=None); None leaves a limit to the machine, or out.
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)>
    resolve_process_worker_count_details;
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> resolve_process_worker_count;
extern host::Function<host::Object(host::Ref, host::Ref)> resolve_search_worker_count;

extern host::Function<host::Object(host::Ref)> worker_count_reduction_reason;

// (log, resolution, *, scope, cache_owner=None, detail=None): once for each owner, or every time
// without one.
extern host::Function<void(host::Ref, host::Ref, host::Ref, host::Ref, host::Ref)>
    log_worker_count_reduction;

extern host::Function<host::Object(host::Ref)> coerce_cpu_count;
extern host::Function<host::Object(host::Ref, host::Ref)> coerce_requested_count;
extern host::Function<host::Object(host::Ref)> coerce_candidate_limit;

extern host::Function<host::Object(host::Ref)> format_gib;  // "1.5 GiB", or "unknown" for None

}  // namespace tarnwick
