// What the search context learns of a run when it ends.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<bool(Ref, Ref)> callable_accepts_keyword;

// (context, template, process count, candidate count, generated, unique and duplicate graph count,
// improvement round count, terminal reason, failure count, elapsed simulation seconds)
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)>
    record_search_run_metrics;

}  // namespace genetic
