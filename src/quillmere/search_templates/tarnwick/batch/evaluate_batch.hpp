// The entry: evaluates a batch of candidates in workers of its own.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// (candidates, simulate, *, config=None): the results of the candidates that completed, in the
// order of the candidates.
extern Function<Object(Ref, Ref, Ref)> evaluate_candidate_batch;

}  // namespace tarnwick
