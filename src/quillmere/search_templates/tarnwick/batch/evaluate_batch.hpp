// The entry: evaluates a batch of candidates in workers of its own.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// (candidates, simulate, *, config=None): the results of the candidates that completed, in the
// order of the candidates.
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> evaluate_candidate_batch;

}  // namespace tarnwick
