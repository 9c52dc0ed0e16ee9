// The memory that a worker may hold while it runs a candidate. The first one above the ceiling
// ends the batch.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

struct Batch;

// (*, worker_pid, candidate_index, resident_bytes, limit_bytes)
extern Function<Object(Ref, Ref, Ref, Ref)> format_worker_memory_breach_detail;

void enforce_worker_memory_limit(Batch& batch);

}  // namespace tarnwick
