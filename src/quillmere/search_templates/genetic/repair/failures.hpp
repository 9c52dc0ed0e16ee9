// What a candidate result says of its failures.
#pragma once

#include "genetic.hpp"

namespace genetic {

// One field of a map or of any other object: (value, key, default)
extern Function<Object(Ref, Ref, Ref)> field_value;

}  // namespace genetic
