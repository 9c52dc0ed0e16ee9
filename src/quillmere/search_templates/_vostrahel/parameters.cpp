#include "parameters.hpp"

#include "constants.hpp"
#include "numbers.hpp"

namespace vostrahel {

namespace {

// What an object declares by its attributes.
Object declared_by_attributes(Ref declaration) {
  Object parameter = make_dict();
  for (const Ref name : {"name"_n, "type"_n, "min"_n, "max"_n, "default"_n, "variadic"_n,
                         "required"_n, "choices"_n, "options"_n, "enum"_n}) {
    const auto value = attempt({PyExc_Exception}, [&] { return declaration.find_attr(name); });
    if (value && *value) parameter.set_item(name, *value);
  }
  return parameter;
}

}  // namespace

Function<Object(Ref, Ref)> read_parameter{"_halvaric_param_dict(raw_param, default_name)",
                                          [](Ref declaration, Ref default_name) -> Object {
  const Object parameter = PyDict_Check(declaration.get()) ? to_dict(declaration)
                           : is_text(declaration)
                               ? make_dict("name"_k = default_name, "type"_k = declaration)
                               : declared_by_attributes(declaration);
  if (!is_filled_text(parameter.item_or("name"_n, None)))
    parameter.set_item("name"_n, default_name);
  if (!parameter.contains("type"_n) || parameter.item_or("variadic"_n, None).truth()) return None;
  return parameter;
}};

bool is_input(Ref parameter) { return is_text(parameter.item_or("type"_n, None), "data"); }

Function<bool(Ref)> has_default{"_halvaric_param_has_default(param)", [](Ref parameter) {
  return !parameter.item_or("default"_n, None).is_none();
}};

Function<Bounds(Ref)> numeric_bounds{"_halvaric_numeric_bounds(param)",
                                     [](Ref parameter) -> Bounds {
  const Object declared_min = parameter.item_or("min"_n, None);
  const Object declared_max = parameter.item_or("max"_n, None);
  const bool has_min = !declared_min.is_none();
  const bool has_max = !declared_max.is_none();

  // A bound as a number; nothing when it is no usable one.
  const auto read = [](Ref bound) -> std::optional<double> {
    if (PyBool_Check(bound.get())) return std::nullopt;
    const auto number = if_readable([bound] { return to_double(bound); });
    return number && is_finite(*number) ? number : std::nullopt;
  };
  const auto min = has_min ? read(declared_min) : std::nullopt;
  if (has_min && !min) return {has_min, min, has_max, std::nullopt, false};
  const auto max = has_max ? read(declared_max) : std::nullopt;
  if (has_max && !max) return {has_min, min, has_max, max, false};
  return {has_min, min, has_max, max, !(min && max && *min > *max)};
}};

double given(const std::optional<double>& bound) { return bound ? *bound : to_double(None); }

bool is_within(const Bounds& bounds, double number) {
  const auto& [has_min, min, has_max, max, valid] = bounds;
  return valid && !(has_min && number < given(min)) && !(has_max && number > given(max));
}

Function<Object(bool, Ref, bool, Ref)> numeric_range_label{
    "_halvaric_numeric_range_label(has_min, min_value, has_max, max_value)",
    [](bool has_min, Ref min, bool has_max, Ref max) {
  return text("[", has_min ? min : "-inf"_n, ", ", has_max ? max : "inf"_n, "]");
}};

Function<std::tuple<Object, bool>(Ref, bool)> with_default_window{
    "_halvaric_param_with_default_first_window(param, already_defaulted)",
    [](Ref parameter, bool already_defaulted) -> std::tuple<Object, bool> {
  const long long window = default_window;
  if (already_defaulted || !is_text(parameter.item_or("type"_n, None), "int") ||
      !is_text(parameter.item_or("name"_n, None), "window") ||
      parameter.item_or("required"_n, None).truth() || has_default(parameter) ||
      !is_within(numeric_bounds(parameter), static_cast<double>(window)))
    return {parameter, false};
  const Object defaulted = to_dict(parameter);
  defaulted.set_item("default"_n, window);
  return {defaulted, true};
}};

}  // namespace vostrahel
