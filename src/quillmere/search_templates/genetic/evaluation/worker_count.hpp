// How many workers a batch gets, and how much memory each may use.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref, Ref)> context_optional_int;  // (context, attribute, default)
extern Function<Object(Ref)> context_worker_memory_limit_bytes;
extern Function<Object(Ref)> parallel_evaluation_requested_jobs;

// (context, number of candidates)
extern Function<Object(Ref, Ref)> parallel_evaluation_worker_resolution;
extern Function<void(Ref, Ref)> log_parallel_evaluation_worker_resolution;
// How many candidates are evaluated together, whose features are loaded before their workers start.
extern Function<Object(Ref, Ref)> parent_prefetch_chunk_size;

}  // namespace genetic
