#include "usual_rotation.hpp"

#include "config_values.hpp"
#include "constants.hpp"
#include "fields.hpp"
#include "numbers.hpp"
#include "parameters.hpp"
#include "registry.hpp"
#include "rotation_filter.hpp"
#include "rotation_schema.hpp"

#include <algorithm>
#include <cmath>
#include <iterator>
#include <vector>

using namespace host;

namespace vostrahel {

namespace {

bool rules_are_own() {
  return all_own(is_runtime_transform, registry_function_metadata, merge_registry_param_schema,
                 merge_param_metadata, schema_param_list, rotation_schema, declared_arity,
                 schema_params, read_parameter, has_default, with_default_window, config_child,
                 numeric_bounds, numeric_bounds_reason, config_value_reason, window_budget_reason,
                 is_finite_number, read_int);
}

bool is_missing(Ref value) { return !value || value.is_none(); }

bool is_off(Ref flag) { return is_missing(flag) || flag.is(Py_False); }

Ref first(Ref registered, Ref vocabulary) {
  return is_missing(registered) ? vocabulary : registered;
}

bool is_plain_text(Ref value) { return PyUnicode_CheckExact(value.get()) && is_filled_text(value); }

using Declaration = Fields<"name", "type", "default", "min", "max", "required", "variadic">;

struct Parameter {
  Ref dict;
  Declaration declared;
  Ref name;
  ParameterType type;
  const Parameter* completion = nullptr;  // what the vocabulary says of the registry's parameter

  template <Literal Key>
  Ref value() const {
    const Ref own = declared.get<Key>();
    return own.is_none() && completion != nullptr ? completion->declared.get<Key>() : own;
  }
};

using Parameters = std::vector<Parameter>;

// False when a parameter is not as usual.
bool read_parameter_into(Parameters& parameters, Ref dict, Ref default_name) {
  if (!PyDict_CheckExact(dict.get())) return false;
  const Declaration declared{dict};
  const Ref own_name = declared.get<"name">();
  const Ref name = is_filled_text(own_name) ? own_name : default_name;
  const Ref type = declared.get<"type">();
  if (!is_plain_text(name) || !PyUnicode_CheckExact(type.get()) ||
      !is_off(declared.get<"variadic">()))
    return false;
  parameters.push_back({dict, declared, name, named_type(type)});
  return true;
}

bool read_schema(Ref schema, Parameters& parameters) {
  if (PyDict_CheckExact(schema.get())) {
    parameters.reserve(PyDict_GET_SIZE(schema.get()));
    for (const auto [key, declaration] : entries(schema))
      if (!read_parameter_into(parameters, declaration, key)) return false;
    return true;
  }
  if (!PyList_CheckExact(schema.get()) && !PyTuple_CheckExact(schema.get())) return false;
  parameters.reserve(PySequence_Fast_GET_SIZE(schema.get()));
  for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(schema.get()); ++i)
    if (!read_parameter_into(parameters, PySequence_Fast_GET_ITEM(schema.get(), i), None))
      return false;
  return true;
}

const Parameter* find(const Parameters& parameters, Ref name) {  // the last one of this name
  const auto found = std::find_if(parameters.rbegin(), parameters.rend(),
                                  [name](const auto& one) { return is_same_text(one.name, name); });
  return found != parameters.rend() ? &*found : nullptr;
}

long long count_inputs(const Parameters& parameters) {
  return std::count_if(parameters.begin(), parameters.end(),
                       [](const auto& one) { return one.type == ParameterType::data; });
}

// The registry's parameters completed from the vocabulary's.
Parameters merge(const Parameters& source, const Parameters& registered, Ref arity) {
  Parameters merged;
  merged.reserve(source.size() + registered.size());
  if (count_inputs(registered) == 0 &&
      (is_missing(arity) || saturated(arity) == count_inputs(source)))
    std::copy_if(source.begin(), source.end(), std::back_inserter(merged), [&](const auto& one) {
      return one.type == ParameterType::data && find(registered, one.name) == nullptr;
    });
  for (const Parameter& parameter : registered) {
    merged.push_back(parameter);
    merged.back().completion = find(source, parameter.name);
  }
  return merged;
}

// A plain number as a real; not a number for anything else, and for an integer beyond all reals.
double real(Ref value) {
  if (PyFloat_CheckExact(value.get())) return PyFloat_AS_DOUBLE(value.get());
  if (!PyLong_CheckExact(value.get())) return std::nan("");
  const double number = PyLong_AsDouble(value.get());
  if (number != -1.0 || !PyErr_Occurred()) return number;
  PyErr_Clear();
  return std::nan("");
}

bool in_declared_range(const Parameter& parameter, double number) {
  const Ref min = parameter.value<"min">();
  const Ref max = parameter.value<"max">();
  return (min.is_none() || (std::isfinite(real(min)) && real(min) <= number)) &&
         (max.is_none() || (std::isfinite(real(max)) && number <= real(max)));
}

Object default_of(const Parameter& parameter, bool& window_defaulted) {
  const Ref declared = parameter.value<"default">();
  if (!declared.is_none()) return declared;
  if (window_defaulted || parameter.type != ParameterType::integer ||
      !is_same_text(parameter.name, "window"_n) || !is_off(parameter.value<"required">()))
    return {};
  window_defaulted = true;
  return to_object(default_window.value());
}

// The concrete value of a configuration parameter; null when it is not plainly right.
Object usual_value(const Parameter& parameter, Ref value, Ref lookback_limit) {
  const double number = real(value);
  switch (parameter.type) {
    case ParameterType::integer:
      if (!PyLong_CheckExact(value.get()) || !(1.0 <= number && number <= max_config_int.value()) ||
          !(lookback_limit.is_none() || number <= real(lookback_limit)))
        return {};
      return in_declared_range(parameter, number) ? Object{value} : Object{};
    case ParameterType::real:
      if (!(std::abs(number) <= max_config_float)) return {};
      return in_declared_range(parameter, number) ? to_object(number) : Object{};
    case ParameterType::text:
      return is_plain_text(value) ? Object{value} : Object{};
    case ParameterType::boolean:
      return PyBool_Check(value.get()) ? Object{value} : Object{};
    case ParameterType::list:
      if (!PyList_CheckExact(value.get())) return {};
      return attempt({PyExc_ValueError}, [value] {
        return plain_config_value(value, 0);
      }).value_or(Object{});
    default:
      return {};
  }
}

// Data inputs and configuration children; false when a parameter is not as usual.
bool split(const Parameters& parameters, Ref lookback_limit, Ref data_params, Ref children) {
  bool window_defaulted = false;
  for (const Parameter& parameter : parameters) {
    if (parameter.type == ParameterType::data) {
      const Object input = shallow_copy(parameter.dict);
      if (!parameter.name.is(parameter.declared.get<"name">()))
        input.set_item("name"_n, parameter.name);
      if (parameter.completion != nullptr) complete_parameter(input, parameter.completion->dict);
      checked(PyList_Append(data_params.get(), input.get()));
      continue;
    }
    const Object declared = default_of(parameter, window_defaulted);
    if (!declared) return false;
    const bool counts_minutes = parameter.type == ParameterType::integer;
    const Object value = usual_value(parameter, declared, counts_minutes ? lookback_limit : None);
    if (!value) return false;
    const Object child = make_dict("type"_k = parameter.declared.get<"type">(), "node"_k = value);
    checked(PyList_Append(children.get(), child.get()));
  }
  return true;
}

bool may_be_runtime_transform(Ref subfamily) {
  return !is_missing(subfamily) &&
         (!PyUnicode_CheckExact(subfamily.get()) || is_same_text(subfamily, "runtime_transform"_n));
}

bool is_retired(Ref name, Ref module_path) {
  return !(module_path.is_none() || PyUnicode_CheckExact(module_path.get())) ||
         is_retired_token(name) || is_retired_module(module_path.is_none() ? ""_n : module_path);
}

// What the registry says of a function.
struct Registered {
  Registered() = default;
  explicit Registered(Ref entry)
      : type(entry.find_attr("function_type"_n)),
        family(entry.find_attr("family"_n)),
        subfamily(entry.find_attr("subfamily"_n)),
        schema(entry.find_attr("param_schema"_n)),
        stateful(entry.find_attr("stateful"_n)),
        arity(entry.find_attr("arity"_n)),
        engine_only(entry.find_attr("engine_only"_n)) {}

  Object type, family, subfamily, schema, stateful, arity, engine_only;
};

using Entry = Fields<"param_schema", "function_type", "function_family", "function_subfamily",
                     "stateful", "arity", "submittable", "subfamily", "engine_only", "public_alias",
                     "_halvaric_source_runtime_transform">;

// Whether nothing speaks against a function, its parameters aside.
bool is_admitted(const Entry& fn, const Registered& registered, Ref type) {
  return is_off(fn.get<"engine_only">()) && is_off(registered.engine_only) &&
         is_off(fn.get<"public_alias">()) &&
         is_off(fn.get<"_halvaric_source_runtime_transform">()) &&
         !fn.get<"submittable">().is(Py_False) &&
         !may_be_runtime_transform(fn.get<"function_subfamily">()) &&
         !may_be_runtime_transform(fn.get<"subfamily">()) &&
         !may_be_runtime_transform(registered.subfamily) && PyUnicode_CheckExact(type.get()) &&
         is_same_text(type, "rotation"_n);
}

// The parameters as vocabulary and registry declare them together; none when they are not as usual.
// They refer to the vocabulary's own, which `source` keeps.
Parameters declared_parameters(Ref schema, const Registered& registered, Parameters& source) {
  if (!read_schema(schema, source)) return {};
  if (is_missing(registered.schema)) return std::move(source);
  Parameters own;
  if (!read_schema(registered.schema, own) || source.empty() || own.empty() ||
      !(is_missing(registered.arity) || PyLong_CheckExact(registered.arity.get())))
    return {};
  return merge(source, own, registered.arity);
}

}  // namespace

UsualFunction usual_function(Ref entry, Ref window_limit, Ref node_limit, Ref registry) {
  if (!rules_are_own() || !PyDict_CheckExact(entry.get())) return {};
  const Object name = entry.item_or("name"_n, None);
  if (!is_plain_text(name) || is_retired(name, entry.item_or("module_path"_n, None))) return {};
  const Object known =
      registry.is_none() ? Object{} : find_registry_entry(registry, name).value_or(Object{});
  const Registered registered = known ? Registered{known} : Registered{};

  // From here on only built-in values are read, and no caller's code runs.
  const Entry fn{entry};
  if (!is_admitted(fn, registered, first(registered.type, fn.get<"function_type">()))) return {};
  UsualFunction usual{name, {}};

  const Ref stateful = first(registered.stateful, fn.get<"stateful">());
  const Ref arity = first(registered.arity, fn.get<"arity">());
  Parameters source;
  const Parameters parameters = declared_parameters(fn.get<"param_schema">(), registered, source);
  const long long inputs = count_inputs(parameters);
  if (inputs == 0 || !(is_off(stateful) || stateful.is(Py_True)) ||
      !(arity.is_none() || (PyLong_CheckExact(arity.get()) && saturated(arity) == inputs)) ||
      !(node_limit.is_none() || std::ssize(parameters) < saturated(node_limit)))
    return usual;

  const Object data_params = make_list();
  const Object children = make_list();
  const Ref lookback_limit = stateful.is(Py_True) ? window_limit : None;
  if (!split(parameters, lookback_limit, data_params, children)) return usual;

  usual.spec = make_dict(
      "name"_k = name, "function_type"_k = "rotation"_n,
      "function_family"_k = first(registered.family, fn.get<"function_family">(""_n)),
      "function_subfamily"_k = first(registered.subfamily, fn.get<"function_subfamily">(""_n)),
      "stateful"_k = stateful.is(Py_True), "data_params"_k = data_params,
      "config_children"_k = children);
  return usual;
}

}  // namespace vostrahel
