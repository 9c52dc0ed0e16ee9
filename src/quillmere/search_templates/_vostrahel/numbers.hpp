// Reads numbers from loosely typed values: vocabulary metadata, era settings, analytics.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

using namespace host;

extern Function<bool(Ref)> is_finite_number;
bool is_finite(double number);  // the same
extern Function<Object(Ref, Ref)> read_float;
extern Function<Object(Ref, Ref)> read_int;
extern Function<Object(Ref, Ref)> read_positive_int;

// An item of a mapping as a real; 0.0 when it is missing or unreadable.
Object read_item(Ref mapping, Ref key);

// A yield rate as it may weigh: 1 + rate is never negative.
extern Function<Object(Ref)> safe_yield_rate;

}  // namespace vostrahel
