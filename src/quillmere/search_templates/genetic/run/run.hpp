// The search itself: generation after generation is bred, evaluated, stored, submitted and
// repaired, until the search context's stop event is set or nothing more can come of it.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<void(Ref, Ref)> run_genetic_search;  // (context, template)

}  // namespace genetic
