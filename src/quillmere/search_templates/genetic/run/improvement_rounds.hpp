// The rounds that follow a generation's own batch: what nearly passed is repaired and evaluated
// again, as long as that makes it better.
#pragma once

#include "run/state.hpp"

namespace genetic {

struct Generation {
  Object results;  // of its batch, then of each round
  long long improvement_count = 0;
  long long round_count = 0;
};

// Why the rounds ended, or None; `latest` are the results of the generation's batch.
Object run_improvement_rounds(Run& run, Generation& generation, Object latest, Ref stop_event);

}  // namespace genetic
