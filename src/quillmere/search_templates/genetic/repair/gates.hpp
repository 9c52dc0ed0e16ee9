// The gates that a search sets for its candidates.
#pragma once

#include "genetic.hpp"

namespace genetic {

// All thresholds that the search context knows, as the engine's gates take them.
extern Function<Object(Ref)> context_thresholds;

}  // namespace genetic
