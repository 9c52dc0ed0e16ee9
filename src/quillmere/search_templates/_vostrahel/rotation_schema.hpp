// Decides from a rotation's declared parameters whether random graphs may use it, and with which
// data inputs and concrete values.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

// (function metadata, lookback limit or None, node budget or None): {"safe": True, "data_params",
// "config_children"} or {"safe": False, "reason"}.
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> rotation_schema;

// The declared number of data inputs, or None; and the reason against it, or None.
extern host::Function<std::tuple<host::Object, host::Object>(host::Ref)> declared_arity;

// The parameters, and the reason against them, or None.
extern host::Function<std::tuple<host::Object, host::Object>(host::Ref, host::Ref)> schema_params;

}  // namespace vostrahel
