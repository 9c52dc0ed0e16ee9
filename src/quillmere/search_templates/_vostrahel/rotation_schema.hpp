// Decides from a rotation's declared parameters whether random graphs may use it, and with which
// data inputs and concrete values.
#pragma once

#include "host/host.hpp"

#include <tuple>
#include <vector>

namespace vostrahel {

// What graphs give a rotation, or the reason against it. Callers know it as {"safe": True,
// "data_params", "config_children"} or {"safe": False, "reason"}.
struct RotationSchema {
  RotationSchema() = default;
  explicit RotationSchema(host::Ref record);
  operator host::Object() const;

  host::Object data_params, config_children;
  host::Object reason;  // null when the rotation is safe
};

// (function metadata, lookback limit or None, node budget or None)
extern host::Function<RotationSchema(host::Ref, host::Ref, host::Ref)> rotation_schema;

// The declared number of data inputs, or None; and the reason against it, or None.
extern host::Function<std::tuple<host::Object, host::Object>(host::Ref)> declared_arity;

// The parameters, and the reason against them, or None.
extern host::Function<std::tuple<std::vector<host::Object>, host::Object>(host::Ref, host::Ref)>
    schema_params;

}  // namespace vostrahel
