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

ParameterType named_type(Ref type) {
  if (is_word(type, "data"_n)) return ParameterType::data;
  if (is_word(type, "int"_n)) return ParameterType::integer;
  if (is_word(type, "float"_n)) return ParameterType::real;
  if (is_word(type, "string"_n)) return ParameterType::text;
  if (is_word(type, "bool"_n)) return ParameterType::boolean;
  if (is_word(type, "list"_n)) return ParameterType::list;
  if (is_word(type, "filtration"_n)) return ParameterType::filtration;
  return ParameterType::unsupported;
}

ParameterType parameter_type(Ref parameter) {
  return named_type(parameter.item_or("type"_n, None));
}

Object shallow_copy(Ref dict) {
  return PyDict_CheckExact(dict.get()) ? Object::take(PyDict_Copy(dict.get()))
                                       : Ref{&PyDict_Type}(dict);
}

Function<Object(Ref, Ref)> read_parameter{"_halvaric_param_dict(raw_param, default_name)",
                                          [](Ref declaration, Ref default_name) -> Object {
  const Object parameter = PyDict_Check(declaration.get()) ? shallow_copy(declaration)
                           : PyUnicode_Check(declaration.get())
                               ? make_dict("name"_k = default_name, "type"_k = declaration)
                               : declared_by_attributes(declaration);
  if (parameter.size() == 0) return None;
  if (!is_filled_text(parameter.item_or("name"_n, None)))
    parameter.set_item("name"_n, default_name);
  if (!parameter.contains("type"_n)) return None;
  if (parameter.item_or("variadic"_n, None).truth()) return None;
  return parameter;
}};

Object read_parameter_at(long long index, Ref declaration) {
  const bool named = read_parameter.own() && PyDict_CheckExact(declaration.get()) &&
                     is_filled_text(declaration.item_or("name"_n, None));
  return read_parameter(declaration, named ? Object{None} : text("param_", index));
}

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
    return number && is_finite_number(to_object(*number)) ? number : std::nullopt;
  };
  const auto min = has_min ? read(declared_min) : std::nullopt;
  if (has_min && !min) return {has_min, min, has_max, std::nullopt, false};
  const auto max = has_max ? read(declared_max) : std::nullopt;
  if (has_max && !max) return {has_min, min, has_max, max, false};
  return {has_min, min, has_max, max, !(min && max && *min > *max)};
}};

Function<Object(bool, Ref, bool, Ref)> numeric_range_label{
    "_halvaric_numeric_range_label(has_min, min_value, has_max, max_value)",
    [](bool has_min, Ref min, bool has_max, Ref max) {
  return text("[", has_min ? min : "-inf"_n, ", ", has_max ? max : "inf"_n, "]");
}};

Function<std::tuple<Object, bool>(Ref, bool)> with_default_window{
    "_halvaric_param_with_default_first_window(param, already_defaulted)",
    [](Ref parameter, bool already_defaulted) -> std::tuple<Object, bool> {
  const std::tuple<Object, bool> unchanged{parameter, false};
  if (already_defaulted || parameter_type(parameter) != ParameterType::integer ||
      !is_word(parameter.item_or("name"_n, None), "window"_n) ||
      parameter.item_or("required"_n, None).truth() || has_default(parameter))
    return unchanged;

  const auto [has_min, min, has_max, max, valid] = numeric_bounds(parameter);
  const long long window = default_window;
  const double minutes = static_cast<double>(window);
  if (!valid || (has_min && minutes < *min) || (has_max && minutes > *max)) return unchanged;
  const Object defaulted = shallow_copy(parameter);
  defaulted.set_item("default"_n, window);
  return {defaulted, true};
}};

}  // namespace vostrahel
