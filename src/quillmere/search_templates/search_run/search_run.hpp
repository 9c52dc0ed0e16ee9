// What the templates that evaluate their graphs themselves have in common.
#pragma once

#include "host/host.hpp"

namespace search_run {

using host::Object;
using host::Ref;

bool is_set(Ref stop_event);  // which may be None

// The number of jobs that the search context asks for, at least one.
Object requested_jobs(Ref context);

// Tells, once for each search context, that a batch gets fewer workers than that. The scope says
// whose batch it is.
void log_worker_count(Ref resolution, Ref context, const char* scope);

}  // namespace search_run
