// Reads numbers from loosely typed values: vocabulary metadata, era settings, analytics.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

extern host::Function<bool(host::Ref)> is_finite_number;
bool is_finite(double number);  // the same
extern host::Function<host::Object(host::Ref, host::Ref)> read_float;
extern host::Function<host::Object(host::Ref, host::Ref)> read_int;
extern host::Function<host::Object(host::Ref, host::Ref)> read_positive_int;

// A real, or one that is an item of a mapping; 0.0 when it is missing or unreadable.
double read_real(host::Ref value);
double read_item(host::Ref mapping, host::Ref key);

// A yield rate as it may weigh: 1 + rate is never negative.
extern host::Function<double(host::Ref)> safe_yield_rate;

}  // namespace vostrahel
