// How many worker processes a batch may use: the smallest of what was requested, what the machine
// has processors for and what the batch has candidates for. Memory is no limit here; a worker that
// grows too large is ended while it runs.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

extern Record worker_count_resolution;  // WorkerCountResolution

// (*, requested, candidate_count, cpu_count=None); None leaves a limit to the machine, or out.
extern Function<Object(Ref, Ref, Ref)> resolve_process_worker_count_details;
extern Function<Object(Ref, Ref, Ref)> resolve_process_worker_count;
extern Function<Object(Ref, Ref)> resolve_search_worker_count;

extern Function<Object(Ref)> worker_count_reduction_reason;

// (log, resolution, *, scope, cache_owner=None, detail=None): once for each owner, or every time
// without one.
extern Function<void(Ref, Ref, Ref, Ref, Ref)> log_worker_count_reduction;

extern Function<Object(Ref)> coerce_cpu_count;
extern Function<Object(Ref, Ref)> coerce_requested_count;
extern Function<Object(Ref)> coerce_candidate_limit;

extern Function<Object(Ref)> format_gib;  // "1.5 GiB", or "unknown" for None

}  // namespace tarnwick
