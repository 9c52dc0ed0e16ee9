// Gives each configuration parameter of a rotation its one concrete value, which is always a
// declared default, or says why it can have none.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

using namespace host;

// Whether a parameter of this type takes such a value.
bool is_configuration(Ref type);

// A value and None, or None and the reason against it.
using Judged = std::tuple<Object, Object>;

// (rotation's name, parameter, lookback limit or None)
extern Function<Judged(Ref, Ref, Ref)> config_child;

// A copy that shares nothing with the vocabulary; ValueError when it is not plain or too large.
extern Function<Object(Ref, long long)> plain_config_value;

// The reason against a value, or None.
extern Function<Object(Ref, Ref)> numeric_bounds_reason;
extern Function<Object(Ref, Ref, bool)> config_value_reason;
extern Function<Object(Ref, Ref, Ref)> window_budget_reason;

}  // namespace vostrahel
