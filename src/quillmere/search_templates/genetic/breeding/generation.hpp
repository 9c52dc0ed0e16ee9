// The graphs of one generation. Everything drawn for it comes from one generator, whose state the
// template keeps once the generation is complete.
#pragma once

#include "genetic.hpp"

namespace genetic {

// (prior results, batch size, rng, fresh factory, elite factory, elite fraction, diversity weight,
// parsimony weight, depth limit, validator)
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> compose_next_batch;

}  // namespace genetic
