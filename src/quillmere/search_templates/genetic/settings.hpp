// The checks of a template's settings. Each returns the value as it is stored, or refuses it under
// the setting's name.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref, Ref)> positive_int;
extern Function<Object(Ref, Ref)> optional_nonnegative_int;
extern Function<Object(Ref, Ref)> positive_float;
extern Function<Object(Ref, Ref)> optional_nonnegative_float;
extern Function<Object(Ref, Ref)> nonnegative_float;
extern Function<Object(Ref)> operator_rates;  // a new map: the default rates below the given ones

// A run seed, and the state of the random generator that begins with it.
extern Function<Object()> generate_run_seed;
extern Function<Object(Ref)> managed_rng_state;
extern Function<Object(Ref)> rng_from_state;

}  // namespace genetic
