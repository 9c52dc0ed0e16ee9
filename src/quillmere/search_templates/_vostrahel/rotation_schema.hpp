// Decides from a rotation's declared parameters whether random graphs may use it, and with which
// data inputs and concrete values.
#pragma once

#include "host/host.hpp"

#include <tuple>
#include <vector>

namespace vostrahel {

using namespace host;

// What graphs give a rotation, {"safe": True, "data_params", "config_children"}, or the reason
// against it, {"safe": False, "reason"}: (function metadata, lookback limit or None, node budget or
// None)
extern Function<Object(Ref, Ref, Ref)> rotation_schema;

// The declared number of data inputs, or None; and the reason against it, or None.
extern Function<std::tuple<Object, Object>(Ref)> declared_arity;

// The parameters, and the reason against them, or None.
extern Function<std::tuple<std::vector<Object>, Object>(Ref, Ref)> schema_params;

}  // namespace vostrahel
