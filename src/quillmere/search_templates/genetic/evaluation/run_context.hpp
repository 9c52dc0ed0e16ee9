// What the search context says of the market and the era of a run. A value may stand in several
// places; the first usable one counts.
#pragma once

#include "genetic.hpp"

namespace genetic {

// One field of a map or of any other object: (value, key, default)
extern Function<Object(Ref, Ref, Ref)> field_value;

extern Function<Object(Ref)> context_era_config;
extern Function<Object(Ref)> positive_int_or_none;
extern Function<Object(Ref)> context_market_id;
extern Function<Object(Ref)> context_era_number;

}  // namespace genetic
