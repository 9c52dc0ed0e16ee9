// Writes candidate results through the search context, each exactly once: a result that was written
// carries a mark, and is passed over afterwards. Only the process that drives the search does this.
#pragma once

#include "genetic.hpp"

namespace genetic {

// (context, result): whether the result is on record now
extern Function<bool(Ref, Ref)> record_candidate_result_in_parent;

}  // namespace genetic
