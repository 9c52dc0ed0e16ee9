/*
 * Builds the spec of a plainly safe rotation directly from vocabulary and registry metadata, or
 * finds the reason against it, and leaves all else open for the general rules. A function is first
 * admitted by its flags and type; then both schemas are read into Parameter views, merged, and
 * sorted into data inputs and configuration children. The views borrow from the metadata, so it
 * must stay alive and unchanged, and no caller's code may run, while they are in use. Limits and
 * the dictionaries that results are copied from are shared through Terms.
 */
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
#include <limits>
#include <vector>

using namespace host;

namespace vostrahel {

namespace {

// The code below applies these rules in its own words instead of calling each of them. That holds
// only while they are the module's own, so usual_function gives up when this is false.
bool rules_are_own() {
  return all_own(is_runtime_transform, registry_function_metadata, merge_registry_param_schema,
                 merge_param_metadata, schema_param_list, rotation_schema, declared_arity,
                 schema_params, read_parameter, has_default, with_default_window, config_child,
                 numeric_bounds, numeric_bounds_reason, config_value_reason, window_budget_reason,
                 is_finite_number, read_int);
}

// A function the registry does not know has null members in Registered, while a declaration
// without a value reads as None. Both count as absent.
bool is_missing(Ref value) { return !value || value.is_none(); }

// Other false values, such as 0 or an empty string, are not off. A function with such a flag is
// left to the general rules.
bool is_off(Ref flag) { return is_missing(flag) || flag.is(Py_False); }

// The registry goes before the vocabulary. Only a missing value falls through: a registered False
// stays False even if the vocabulary says True.
Ref first(Ref registered, Ref vocabulary) {
  return is_missing(registered) ? vocabulary : registered;
}

// The exact type is asked for because a subclass of str could bring methods of its own, which
// would run a caller's code.
bool is_plain_text(Ref value) { return PyUnicode_CheckExact(value.get()) && is_filled_text(value); }

using Declaration = Fields<"name", "type", "default", "min", "max", "required", "variadic",
                           "choices", "options", "enum">;

// A view of one declaration that owns nothing. The dictionary must outlive it, and completion
// points into the vector of the vocabulary's parameters, which must not grow or go away while the
// view is in use.
struct Parameter {
  explicit Parameter(Ref declaration)
      : dict(declaration),
        declared(declaration),
        name(declared.get<"name">()),
        type(named_type(declared.get<"type">())) {}

  // The constructor reads name and type through declared, so declared has to stay in front of
  // them: members are initialized in this order.
  Ref dict;
  Declaration declared;
  Ref name;
  ParameterType type;
  const Parameter* completion = nullptr;  // what the vocabulary says of the registry's parameter

  // When the vocabulary's parameter has none of these, whole skips the completion. Name and type
  // do not count as values.
  bool has_values() const {
    return !(is_missing(declared.find<"default">()) && is_missing(declared.find<"min">()) &&
             is_missing(declared.find<"max">()) && is_missing(declared.find<"required">()) &&
             is_missing(declared.find<"choices">()) && is_missing(declared.find<"options">()) &&
             is_missing(declared.find<"enum">()));
  }
  template <Literal Key>
  Ref value() const {
    // Completion works field by field. If the registry gives a minimum of 1 and no maximum, and
    // the vocabulary a maximum of 60, the range is 1 to 60.
    const Ref own = declared.get<Key>();
    return own.is_none() && completion != nullptr ? completion->declared.get<Key>() : own;
  }
};

using Parameters = std::vector<Parameter>;

// False when a parameter is not as usual.
bool read_parameter_into(Parameters& parameters, Ref dict, Ref default_name) {
  if (!PyDict_CheckExact(dict.get())) return false;
  // The parameter is added before it is checked, so after a false result the vector ends with a
  // rejected one and must not be used. declared_parameters then returns an empty list.
  Parameter& parameter = parameters.emplace_back(dict);
  if (!is_filled_text(parameter.name)) parameter.name = default_name;
  return parameter.declared.has_plain_keys() && is_plain_text(parameter.name) &&
         is_off(parameter.declared.get<"variadic">()) &&
         PyUnicode_CheckExact(parameter.declared.get<"type">().get());
}

bool read_schema(Ref schema, Parameters& parameters) {
  if (PyDict_CheckExact(schema.get())) {
    parameters.reserve(PyDict_GET_SIZE(schema.get()));
    for (const auto [key, declaration] : entries(schema))
      if (!read_parameter_into(parameters, declaration, key)) return false;
    return true;
  }
  // Subclasses are turned away because the macros below read the storage of a real list or tuple
  // directly.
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
  // Data inputs come from the vocabulary only if the registry declares none and its arity, if
  // given, agrees. With inputs x and y in the vocabulary, a registered arity of 2 puts both in
  // front, and an arity of 1 takes neither. An input whose name the registry uses for another
  // parameter is left out.
  if (count_inputs(registered) == 0 &&
      (is_missing(arity) || saturated(arity) == count_inputs(source)))
    std::copy_if(source.begin(), source.end(), std::back_inserter(merged), [&](const auto& one) {
      return one.type == ParameterType::data && find(registered, one.name) == nullptr;
    });
  for (const Parameter& parameter : registered) {
    merged.push_back(parameter);
    // This points into source, so the caller has to keep that vector. Configuration parameters
    // that only the vocabulary declares are not taken over.
    merged.back().completion = find(source, parameter.name);
  }
  return merged;
}

// A plain finite number as a real; for anything else one that no comparison lets pass.
double real(Ref value) {
  double number = std::nan("");
  // Exact types again: True is an int by inheritance but gets NaN here, not 1.
  if (PyFloat_CheckExact(value.get())) {
    number = PyFloat_AS_DOUBLE(value.get());
  } else if (PyLong_CheckExact(value.get())) {
    number = PyLong_AsDouble(value.get());
    // -1.0 is both a valid result and the sign of an error, so the pending exception decides. It
    // has to be cleared, or it would surface in some later, unrelated call.
    if (number == -1.0 && PyErr_Occurred()) {  // beyond all reals
      PyErr_Clear();
      return std::nan("");
    }
  }
  return std::isfinite(number) ? number : std::nan("");
}

bool in_declared_range(const Parameter& parameter, double number) {
  const Ref min = parameter.value<"min">();
  const Ref max = parameter.value<"max">();
  // Both bounds are inclusive. A bound that is no plain number becomes NaN and fails its
  // comparison, so the parameter goes to the general rules. Without bounds even a NaN number
  // passes, which is why usual_child tests its own limits first.
  return (min.is_none() || real(min) <= number) && (max.is_none() || number <= real(max));
}

// A parameter as a dictionary of its own, with all that is declared of it.
Object whole(const Parameter& parameter) {
  // The name and the completion are written into a copy, so the vocabulary's and the registry's
  // declarations stay as they are.
  const Object dict = shallow_copy(parameter.dict);
  if (!parameter.name.is(parameter.declared.get<"name">())) dict.set_item("name"_n, parameter.name);
  if (parameter.completion != nullptr && parameter.completion->has_values())
    complete_parameter(dict, parameter.completion->dict);
  return dict;
}

// The child of a configuration parameter that is plainly right; else null.
Object usual_child(const Parameter& parameter, Ref lookback_limit, const Terms& terms) {
  const Ref value = parameter.value<"default">();
  const double number = real(value);
  switch (parameter.type) {
    case ParameterType::integer:
      // The tests are negated as a whole so that NaN ends in the refusal. With a lookback limit of
      // 120, a default of 60 gives a child at once, while 240 gives null and goes on to
      // config_child, which can say what is wrong.
      if (!PyLong_CheckExact(value.get()) || !(1.0 <= number && number <= terms.largest_int) ||
          !(lookback_limit.is_none() || number <= real(lookback_limit)) ||
          !in_declared_range(parameter, number))
        return {};
      return copy_with(terms.int_child, "node"_k = value);
    case ParameterType::real:
      if (!(std::abs(number) <= terms.largest_float) || !in_declared_range(parameter, number))
        return {};
      // A whole number such as 2 is stored as the real 2.0, so the node of a float child is a
      // float in either case.
      return PyFloat_CheckExact(value.get()) ? copy_with(terms.float_child, "node"_k = value)
                                             : copy_with(terms.float_child, "node"_k = number);
    case ParameterType::text:
      return is_plain_text(value) ? copy_with(terms.string_child, "node"_k = value) : Object{};
    case ParameterType::boolean:
      return PyBool_Check(value.get()) ? copy_with(terms.bool_child, "node"_k = value) : Object{};
    default:
      return {};
  }
}

// Whether the rules can judge a configuration parameter without running a caller's code.
bool is_plain(const Parameter& parameter) {
  // These reads fall back to the vocabulary where the registry is silent, so what is checked here
  // is the completed parameter.
  const Ref value = parameter.value<"default">();
  return is_configuration(parameter.type) &&
         (is_plain_scalar(value) || PyList_CheckExact(value.get())) &&
         is_plain_scalar(parameter.value<"min">()) && is_plain_scalar(parameter.value<"max">()) &&
         is_plain_scalar(parameter.value<"required">());
}

// Sorts parameters into data inputs and configuration children. False when it cannot: there is a
// reason against one of them, or, without a reason, one is not as usual.
bool sort(const Parameters& parameters, Ref lookback_limit, const Terms& terms,
          UsualFunction& usual, Ref data_params, Ref children) {
  bool window_defaulted = false;
  for (const Parameter& parameter : parameters) {
    if (parameter.type == ParameterType::data) {
      append(data_params, whole(parameter));
      continue;
    }
    // Null is not yet a verdict: a parameter may lack a default and still be fine. If its values
    // are plain, config_child decides, with the default window filled in where one applies.
    Object child = usual_child(parameter, lookback_limit, terms);
    if (!child) {
      if (!is_plain(parameter)) return false;
      const auto [param, defaulted] = with_default_window(whole(parameter), window_defaulted);
      window_defaulted |= defaulted;
      // Statefulness needs no test here, because the caller passes None as the limit for a
      // rotation that is not stateful.
      const bool counts_minutes = parameter.type == ParameterType::integer;
      const auto [judged, reason] =
          config_child(usual.name, param, counts_minutes ? lookback_limit : None);
      if (!reason.is_none()) {  // wording it can run any code: nothing borrowed is read after this
        usual.reason = reason;
        return false;
      }
      child = judged;
    }
    append(children, child);
  }
  return true;
}

bool may_be_runtime_transform(Ref subfamily) {
  // A subfamily that is not an exact string cannot be compared without risk of running its code,
  // so it counts as a possible transform.
  return !is_missing(subfamily) &&
         (!PyUnicode_CheckExact(subfamily.get()) || is_same_text(subfamily, "runtime_transform"_n));
}

bool is_retired(Ref name, Ref module_path) {
  // Likewise, a module path that is neither None nor an exact string counts as retired, which
  // leaves the function to the general rules.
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

  // These are owned references, unlike the fields of Entry. Parameter views and the results of
  // first borrow from them, so a Registered must outlive both.
  Object type, family, subfamily, schema, stateful, arity, engine_only;
};

using Entry = Fields<"module_path", "param_schema", "function_type", "function_family",
                     "function_subfamily", "stateful", "arity", "submittable", "subfamily",
                     "engine_only", "public_alias", "_halvaric_source_runtime_transform">;

// Whether nothing speaks against a function, its parameters aside.
bool is_admitted(const Entry& fn, const Registered& registered, Ref type) {
  // The submittable flag works the other way round from the rest: only an explicit False speaks
  // against the function, and a missing one does not.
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
  // Nothing points into source yet, so its contents can be handed over instead of copied.
  if (is_missing(registered.schema)) return std::move(source);
  Parameters own;
  constexpr std::size_t most = 64;  // more are not compared with each other
  // An empty schema on either side is not as usual, nor is a registered arity that is no plain
  // integer, since merge compares it with a count.
  if (!read_schema(registered.schema, own) || source.empty() || own.empty() || own.size() > most ||
      !(is_missing(registered.arity) || PyLong_CheckExact(registered.arity.get())))
    return {};
  return merge(source, own, registered.arity);
}

// Sets a spec, or a reason against one, or neither when the parameters are not as usual.
void judge_parameters(const Entry& fn, const Registered& registered, const Terms& terms,
                      UsualFunction& usual) {
  const Ref stateful = first(registered.stateful, fn.get<"stateful">());
  const Ref arity = first(registered.arity, fn.get<"arity">());
  // This must live as long as the merged parameters, whose completions point into it.
  Parameters source;
  const Parameters parameters = declared_parameters(fn.get<"param_schema">(), registered, source);
  const long long inputs = count_inputs(parameters);
  // Returning here sets neither spec nor reason, so the general rules find the wording. The
  // rotation itself takes one node: a budget of 4 admits 3 parameters but not 4.
  if (inputs == 0 || !(is_off(stateful) || stateful.is(Py_True)) ||
      !(arity.is_none() || (PyLong_CheckExact(arity.get()) && saturated(arity) == inputs)) ||
      std::ssize(parameters) >= terms.node_budget)
    return;

  const Object data_params = make_list();
  const Object children = make_list();
  const Ref lookback_limit = stateful.is(Py_True) ? terms.window_limit : None;
  if (!sort(parameters, lookback_limit, terms, usual, data_params, children)) return;
  usual.spec = copy_with(
      terms.spec, "name"_k = usual.name,
      "function_family"_k = first(registered.family, fn.get<"function_family">(""_n)),
      "function_subfamily"_k = first(registered.subfamily, fn.get<"function_subfamily">(""_n)),
      "stateful"_k = stateful.is(Py_True), "data_params"_k = data_params,
      "config_children"_k = children);
}

}  // namespace

// The three arguments are borrowed and must outlive the Terms. A node limit that is neither None
// nor an exact integer gives a budget of 0, which no number of parameters stays below, so no spec
// is made and the general rules deal with the limit.
Terms::Terms(Ref window, Ref nodes, Ref known)
    : window_limit(window),
      node_limit(nodes),
      registry(known),
      node_budget(nodes.is_none()                  ? std::numeric_limits<long long>::max()
                  : PyLong_CheckExact(nodes.get()) ? saturated(nodes)
                                                   : 0),
      largest_int(static_cast<double>(max_config_int.value())),
      largest_float(max_config_float),
      spec(make_dict("name"_k = None, "function_type"_k = "rotation"_n, "function_family"_k = None,
                     "function_subfamily"_k = None, "stateful"_k = None, "data_params"_k = None,
                     "config_children"_k = None)),
      int_child(make_dict("type"_k = "int"_n, "node"_k = None)),
      float_child(make_dict("type"_k = "float"_n, "node"_k = None)),
      string_child(make_dict("type"_k = "string"_n, "node"_k = None)),
      bool_child(make_dict("type"_k = "bool"_n, "node"_k = None)) {}

UsualFunction usual_function(Ref entry, const Terms& terms) {
  if (!rules_are_own() || !PyDict_CheckExact(entry.get())) return {};
  const Object name = entry.item_or("name"_n, None);
  if (!is_plain_text(name)) return {};
  // A name the registry does not know is treated as if there were no registry: the vocabulary
  // alone is judged here.
  const Object known = terms.registry.is_none()
                           ? Object{}
                           : find_registry_entry(terms.registry, name).value_or(Object{});
  // Reading attributes can run Python code, so it is done before anything is borrowed from the
  // entry.
  const Registered registered = known ? Registered{known} : Registered{};

  // Metadata is borrowed from here on: only built-in values are read, and no caller's code runs.
  const Entry fn{entry};
  if (!is_admitted(fn, registered, first(registered.type, fn.get<"function_type">()))) return {};
  // Held as an owned reference because wording a reason in judge_parameters can run any code, and
  // the path is still needed after it.
  const Object module_path = fn.get<"module_path">();
  UsualFunction usual{name, {}, {}};
  judge_parameters(fn, registered, terms, usual);
  // For a retired function even a reason already found is dropped, so the caller sees the same
  // empty result as for one that was not admitted.
  return is_retired(name, module_path) ? UsualFunction{} : usual;
}

}  // namespace vostrahel
