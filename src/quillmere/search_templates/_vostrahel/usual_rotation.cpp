#include "usual_rotation.hpp"

#include "config_values.hpp"
#include "constants.hpp"
#include "numbers.hpp"
#include "parameters.hpp"
#include "registry.hpp"
#include "rotation_filter.hpp"
#include "rotation_schema.hpp"

#include <algorithm>
#include <array>
#include <cmath>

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

// An item of an exact dict, None when it is missing. Nothing here runs a caller's code, so that
// borrowed references last.
Ref item(Ref dict, Ref key) {
  PyObject* const found = PyDict_GetItemWithError(dict.get(), key.get());
  if (found == nullptr && PyErr_Occurred()) throw Error{};
  return found != nullptr ? Ref{found} : None;
}

bool is_off(Ref flag) { return flag.is_none() || flag.is(Py_False); }

bool is_plain_text(Ref value) { return PyUnicode_CheckExact(value.get()) && is_filled_text(value); }

struct Parameter {
  Ref declaration;  // an exact dict
  Ref name;
  ParameterType type;
  Ref completion = {};  // what the vocabulary says of the registry's parameter

  Ref value(Ref key) const {
    const Ref own = item(declaration, key);
    return own.is_none() && completion ? item(completion, key) : own;
  }
};

// A few parameters in order; false where one is not as usual, or does not fit in.
class Parameters {
 public:
  bool read(Ref schema) {
    if (PyDict_CheckExact(schema.get())) {
      for (const auto [key, declaration] : entries(schema))
        if (!read(declaration, key)) return false;
      return true;
    }
    if (!PyList_CheckExact(schema.get()) && !PyTuple_CheckExact(schema.get())) return false;
    for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(schema.get()); ++i)
      if (!read(PySequence_Fast_GET_ITEM(schema.get(), i), None)) return false;
    return true;
  }
  bool add(const Parameter& parameter) {
    if (size_ == items_.size()) return false;
    items_[size_++] = parameter;
    return true;
  }

  const Parameter* find(Ref name) const {  // the last one of this name
    for (const Parameter* parameter = end(); parameter != begin();)
      if (PyUnicode_Compare((--parameter)->name.get(), name.get()) == 0) return parameter;
    return nullptr;
  }
  long long inputs() const {
    return std::count_if(begin(), end(), [](const Parameter& parameter) {
      return parameter.type == ParameterType::data;
    });
  }
  const Parameter* begin() const { return items_.data(); }
  const Parameter* end() const { return items_.data() + size_; }
  long long size() const { return static_cast<long long>(size_); }

 private:
  bool read(Ref declaration, Ref default_name) {
    if (!PyDict_CheckExact(declaration.get()) || !is_off(item(declaration, "variadic"_n)))
      return false;
    const Ref own_name = item(declaration, "name"_n);
    const Ref name = is_filled_text(own_name) ? own_name : default_name;
    if (!is_plain_text(name) || !PyUnicode_CheckExact(item(declaration, "type"_n).get()))
      return false;
    return add({declaration, name, parameter_type(declaration)});
  }

  std::array<Parameter, 16> items_;
  std::size_t size_ = 0;
};

// The registry's parameters completed from the vocabulary's.
bool merge(const Parameters& source, const Parameters& registered, Ref arity, Parameters& merged) {
  if (registered.inputs() == 0 && (arity.is_none() || saturated(arity) == source.inputs()))
    for (const Parameter& parameter : source)
      if (parameter.type == ParameterType::data && !registered.find(parameter.name) &&
          !merged.add(parameter))
        return false;
  for (Parameter parameter : registered) {
    if (const Parameter* const same = source.find(parameter.name))
      parameter.completion = same->declaration;
    if (!merged.add(parameter)) return false;
  }
  return true;
}

// A plain number as a real; not a number for anything else, and for an integer beyond all reals.
double real(Ref value) {
  if (PyFloat_CheckExact(value.get())) return PyFloat_AS_DOUBLE(value.get());
  if (!PyLong_CheckExact(value.get())) return std::nan("");
  return if_readable([value] { return to_double(value); }).value_or(std::nan(""));
}

bool in_declared_range(const Parameter& parameter, double number) {
  const Ref min = parameter.value("min"_n);
  const Ref max = parameter.value("max"_n);
  return (min.is_none() || (std::isfinite(real(min)) && real(min) <= number)) &&
         (max.is_none() || (std::isfinite(real(max)) && number <= real(max)));
}

Object default_of(const Parameter& parameter, bool& window_defaulted) {
  const Ref declared = parameter.value("default"_n);
  if (!declared.is_none()) return declared;
  if (window_defaulted || parameter.type != ParameterType::integer ||
      !parameter.name.equals("window"_n) || !is_off(parameter.value("required"_n)))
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
      const Object input = read_parameter(parameter.declaration, parameter.name);
      if (parameter.completion) complete_parameter(input, parameter.completion);
      checked(PyList_Append(data_params.get(), input.get()));
      continue;
    }
    const Object declared = default_of(parameter, window_defaulted);
    if (!declared) return false;
    const bool counts_minutes = parameter.type == ParameterType::integer;
    const Object value = usual_value(parameter, declared, counts_minutes ? lookback_limit : None);
    if (!value) return false;
    const Object child =
        make_dict("type"_k = item(parameter.declaration, "type"_n), "node"_k = value);
    checked(PyList_Append(children.get(), child.get()));
  }
  return true;
}

// What vocabulary and registry say of a function, the registry first.
class Metadata {
 public:
  Metadata(Ref entry, Ref registered) : entry_(entry), registered_(registered) {}

  Object value(Ref attribute, Ref key, Ref fallback = None) const {
    if (registered_) {
      Object own = registered_.attr_or(attribute, None);
      if (!own.is_none()) return own;
    }
    return entry_.item_or(key, fallback);
  }

 private:
  Ref entry_;
  Ref registered_;
};

bool may_be_runtime_transform(Ref subfamily) {
  return !subfamily.is_none() &&
         (!PyUnicode_CheckExact(subfamily.get()) || subfamily.equals("runtime_transform"_n));
}

// Whether the vocabulary itself excludes a function, or says something unusual.
bool may_be_excluded(Ref entry, Ref name) {
  for (const Ref flag : {"engine_only"_n, "public_alias"_n, "_halvaric_source_runtime_transform"_n})
    if (!is_off(item(entry, flag))) return true;
  const Ref module_path = item(entry, "module_path"_n);
  return item(entry, "submittable"_n).is(Py_False) ||
         may_be_runtime_transform(item(entry, "function_subfamily"_n)) ||
         may_be_runtime_transform(item(entry, "subfamily"_n)) ||
         !(module_path.is_none() || PyUnicode_CheckExact(module_path.get())) ||
         is_retired_token(name) || is_retired_module(module_path.is_none() ? ""_n : module_path);
}

}  // namespace

Object usual_rotation(Ref entry, Ref window_limit, Ref node_limit, Ref registry) {
  if (!rules_are_own() || !PyDict_CheckExact(entry.get())) return {};
  const Object name = item(entry, "name"_n);
  if (!is_plain_text(name) || may_be_excluded(entry, name)) return {};

  const Object registered =
      registry.is_none() ? Object{} : find_registry_entry(registry, name).value_or(Object{});
  const Metadata fn{entry, registered};
  const Object stateful = fn.value("stateful"_n, "stateful"_n);
  const Object arity = fn.value("arity"_n, "arity"_n);
  const Object subfamily = fn.value("subfamily"_n, "function_subfamily"_n, ""_n);
  if (!fn.value("function_type"_n, "function_type"_n).equals("rotation"_n) ||
      !is_off(fn.value("engine_only"_n, "engine_only"_n)) || may_be_runtime_transform(subfamily) ||
      !(is_off(stateful) || stateful.is(Py_True)) ||
      !(arity.is_none() || PyLong_CheckExact(arity.get())))
    return {};
  const Object family = fn.value("family"_n, "function_family"_n, ""_n);
  const Ref known = registered ? Ref{registered} : None;
  const Object registered_schema = known.attr_or("param_schema"_n, None);
  const Object registered_arity = known.attr_or("arity"_n, None);
  const Object source_schema = item(entry, "param_schema"_n);

  // From here on only exact built-in values are read.
  Parameters source, parameters;
  if (!source.read(source_schema)) return {};
  if (registered_schema.is_none()) {
    parameters = source;
  } else {
    Parameters own;
    if (!own.read(registered_schema) || source.size() == 0 || own.size() == 0 ||
        !(registered_arity.is_none() || PyLong_CheckExact(registered_arity.get())) ||
        !merge(source, own, registered_arity, parameters))
      return {};
  }
  const long long inputs = parameters.inputs();
  if (inputs == 0 || !(arity.is_none() || saturated(arity) == inputs) ||
      !(node_limit.is_none() || parameters.size() < saturated(node_limit)))
    return {};

  const Object data_params = make_list();
  const Object children = make_list();
  const Ref lookback_limit = stateful.is(Py_True) ? window_limit : None;
  if (!split(parameters, lookback_limit, data_params, children)) return {};
  return make_dict("name"_k = name, "function_type"_k = "rotation"_n, "function_family"_k = family,
                   "function_subfamily"_k = subfamily, "stateful"_k = stateful.is(Py_True),
                   "data_params"_k = data_params, "config_children"_k = children);
}

}  // namespace vostrahel
