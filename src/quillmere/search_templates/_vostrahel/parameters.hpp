// The declared parameters of a rotation: read from whatever form they are written in, with their
// numeric range. A parameter is a dictionary with at least a name and a type; what else was
// declared stays in it.
#pragma once

#include "host/host.hpp"

#include <optional>
#include <tuple>

namespace vostrahel {

using namespace host;

// (raw declaration, default name): a new parameter, or None when it cannot be used.
extern Function<Object(Ref, Ref)> read_parameter;

// Reads the parameters of a mapping or a sequence in order, as long as `take(parameter, name)`
// wants more. An unnamed one is called after its place.
template <class Take>
void read_parameters(Ref schema, Take take) {
  if (PyDict_Check(schema.get())) {
    for (const auto [key, declaration] : entries(schema))
      if (!take(read_parameter(declaration, key), key)) return;
    return;
  }
  std::size_t index = 0;
  for (const Object& declaration : iterate(schema)) {
    const Object name = text("param_", index++);
    if (!take(read_parameter(declaration, name), name)) return;
  }
}

bool is_input(Ref parameter);  // a data input, which a graph gives a subgraph
extern Function<bool(Ref)> has_default;

// has a minimum, minimum, has a maximum, maximum, is valid
using Bounds = std::tuple<bool, std::optional<double>, bool, std::optional<double>, bool>;
extern Function<Bounds(Ref)> numeric_bounds;
bool is_within(const Bounds& bounds, double number);
// A bound that is said to be there; TypeError when it is not.
double given(const std::optional<double>& bound);

// "[1.0, inf]"
extern Function<Object(bool, Ref, bool, Ref)> numeric_range_label;

// (parameter, whether an earlier one got it): gives a window without a default the usual one.
extern Function<std::tuple<Object, bool>(Ref, bool)> with_default_window;

}  // namespace vostrahel
