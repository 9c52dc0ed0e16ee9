#include "parameters.hpp"

#include "constants.hpp"
#include "numbers.hpp"

using namespace host;

namespace vostrahel {

namespace {

bool is_word(Ref value, Ref word) {
  return PyUnicode_Check(value.get()) && is_same_text(value, word);
}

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

ParameterType Parameter::type() const {
  const Ref type = get<"type">();
  if (is_word(type, "data"_n)) return ParameterType::data;
  if (is_word(type, "int"_n)) return ParameterType::integer;
  if (is_word(type, "float"_n)) return ParameterType::real;
  if (is_word(type, "string"_n)) return ParameterType::text;
  if (is_word(type, "bool"_n)) return ParameterType::boolean;
  if (is_word(type, "list"_n)) return ParameterType::list;
  if (is_word(type, "filtration"_n)) return ParameterType::filtration;
  return ParameterType::unsupported;
}

Function<std::optional<Parameter>(Ref, const Position&)> read_parameter{
    "_halvaric_param_dict(raw_param, default_name)",
    [](Ref declaration, const Position& default_name) -> std::optional<Parameter> {
  std::optional<Parameter> parameter{
      PyDict_Check(declaration.get()) ? Object{declaration}
      : is_text(declaration)          ? make_dict("name"_k = default_name, "type"_k = declaration)
                                      : declared_by_attributes(declaration)};
  parameter->copy();
  if (!is_filled_text(parameter->get<"name">())) parameter->set<"name">(default_name);
  if (!parameter->get<"type">(Ref{}) || parameter->get<"variadic">().truth()) parameter.reset();
  return parameter;
}};

Function<bool(const Parameter&)> has_default{
    "_halvaric_param_has_default(param)",
    [](const Parameter& parameter) { return !parameter.get<"default">().is_none(); }};

Function<Bounds(const Parameter&)> numeric_bounds{"_halvaric_numeric_bounds(param)",
                                                  [](const Parameter& parameter) -> Bounds {
  const Object declared_min = parameter.get<"min">();
  const Object declared_max = parameter.get<"max">();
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

Function<std::tuple<Parameter, bool>(const Parameter&, bool)> with_default_window{
    "_halvaric_param_with_default_first_window(param, already_defaulted)",
    [](const Parameter& parameter, bool already_defaulted) -> std::tuple<Parameter, bool> {
  if (already_defaulted || parameter.type() != ParameterType::integer ||
      !is_word(parameter.get<"name">(), "window"_n) || parameter.get<"required">().truth() ||
      has_default(parameter))
    return {parameter, false};

  const long long window = default_window;
  if (!is_within(numeric_bounds(parameter), static_cast<double>(window))) return {parameter, false};
  Parameter defaulted = parameter;
  defaulted.copy();
  defaulted.set<"default">(window);
  return {defaulted, true};
}};

}  // namespace vostrahel
