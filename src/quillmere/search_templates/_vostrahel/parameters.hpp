// The declared parameters of a rotation: read from whatever form they are written in, with their
// numeric range. A parameter is a dictionary with at least a name and a type.
#pragma once

#include "host/host.hpp"

#include <optional>
#include <tuple>

namespace vostrahel {

enum class ParameterType { data, filtration, integer, real, text, boolean, list, unsupported };
ParameterType named_type(host::Ref type);
ParameterType parameter_type(host::Ref parameter);

inline bool is_configuration(ParameterType type) {
  return type >= ParameterType::integer && type <= ParameterType::list;
}

// A plain dictionary with the same items.
host::Object shallow_copy(host::Ref dict);

// (raw declaration, default name): a new parameter, or None when it cannot be used.
extern host::Function<host::Object(host::Ref, host::Ref)> read_parameter;

// The same for one that stands in a sequence, where an unnamed one is called after its place.
host::Object read_parameter_at(long long index, host::Ref declaration);

extern host::Function<bool(host::Ref)> has_default;

// has a minimum, minimum, has a maximum, maximum, is valid
using Bounds = std::tuple<bool, std::optional<double>, bool, std::optional<double>, bool>;
extern host::Function<Bounds(host::Ref)> numeric_bounds;

// "[1.0, inf]"
extern host::Function<host::Object(bool, host::Ref, bool, host::Ref)> numeric_range_label;

// (parameter, whether an earlier one got it): gives a window without a default the usual one.
extern host::Function<std::tuple<host::Object, bool>(host::Ref, bool)> with_default_window;

}  // namespace vostrahel
