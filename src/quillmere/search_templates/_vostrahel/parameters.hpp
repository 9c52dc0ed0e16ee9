// The declared parameters of a rotation: read from whatever form they are written in, with their
// numeric range.
#pragma once

#include "fields.hpp"
#include "host/host.hpp"

#include <optional>
#include <tuple>

namespace vostrahel {

enum class ParameterType { data, filtration, integer, real, text, boolean, list, unsupported };

inline bool is_configuration(ParameterType type) {
  return type >= ParameterType::integer && type <= ParameterType::list;
}

// Callers know a parameter as a dictionary with at least a name and a type.
class Parameter : public Fields<"name", "type", "default", "min", "max", "required", "choices",
                                "options", "enum", "variadic"> {
 public:
  using Fields::Fields;
  ParameterType type() const;
};

// Where a parameter stands in a schema: under a key of a mapping, or at a place of a sequence. An
// unnamed one is called after that.
class Position {
 public:
  explicit Position(host::Ref key) : key_(key) {}
  explicit Position(std::size_t index) : index_(index) {}

  operator host::Object() const { return key_ ? host::Object{key_} : host::text("param_", index_); }
  host::Object description() const {
    return key_ ? host::text("for ", host::to_repr(key_)) : host::text("at index ", index_);
  }

 private:
  host::Ref key_;
  std::size_t index_ = 0;
};

// (raw declaration, default name): a new parameter, or nothing when it cannot be used.
extern host::Function<std::optional<Parameter>(host::Ref, const Position&)> read_parameter;

// Reads the parameters of a mapping or a sequence in order, as long as `take` wants more.
template <class Take>
void read_parameters(host::Ref schema, Take take) {
  const auto read = [&take](host::Ref declaration, const Position& position) -> bool {
    return take(read_parameter(declaration, position), position);
  };
  if (PyDict_Check(schema.get())) {
    for (const auto [key, declaration] : host::entries(schema))
      if (!read(declaration, Position{key})) return;
  } else {
    std::size_t index = 0;
    for (const host::Object& declaration : host::iterate(schema))
      if (!read(declaration, Position{index++})) return;
  }
}

extern host::Function<bool(const Parameter&)> has_default;

// has a minimum, minimum, has a maximum, maximum, is valid
using Bounds = std::tuple<bool, std::optional<double>, bool, std::optional<double>, bool>;
extern host::Function<Bounds(const Parameter&)> numeric_bounds;
bool is_within(const Bounds& bounds, double number);
// A bound that is said to be there; TypeError when it is not.
double given(const std::optional<double>& bound);

// "[1.0, inf]"
extern host::Function<host::Object(bool, host::Ref, bool, host::Ref)> numeric_range_label;

// (parameter, whether an earlier one got it): gives a window without a default the usual one.
extern host::Function<std::tuple<Parameter, bool>(const Parameter&, bool)> with_default_window;

}  // namespace vostrahel
