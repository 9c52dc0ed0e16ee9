// Gives each configuration parameter of a rotation its one concrete value, which is always a
// declared default, or says why it can have none.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

// Whether a parameter of this type takes such a value.
bool is_configuration(host::Ref type);

// A value and None, or None and the reason against it.
using Judged = std::tuple<host::Object, host::Object>;

// (rotation's name, parameter, lookback limit or None)
extern host::Function<Judged(host::Ref, host::Ref, host::Ref)> config_child;

// A copy that shares nothing with the vocabulary; ValueError when it is not plain or too large.
extern host::Function<host::Object(host::Ref, long long)> plain_config_value;

// The reason against a value, or None.
extern host::Function<host::Object(host::Ref, host::Ref)> numeric_bounds_reason;
extern host::Function<host::Object(host::Ref, host::Ref, bool)> config_value_reason;
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> window_budget_reason;

}  // namespace vostrahel
