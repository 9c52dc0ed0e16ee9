/*
 * Judges the declared default of a configuration parameter and wraps an accepted one in a
 * dictionary with its type and value. config_child settles what holds for all types, then hands
 * int, float and list defaults to a helper and deals with bool and string itself. The numeric
 * helpers ask numeric_bounds_reason about the declared range and config_value_reason about the
 * hard bound, while lists are copied by plain_config_value. A refusal travels back as a text
 * beside None, not as an exception.
 */
#include "config_values.hpp"

#include "constants.hpp"
#include "numbers.hpp"
#include "parameters.hpp"

#include <algorithm>
#include <cmath>

namespace vostrahel {

namespace {

// The outermost value has depth 0, so [[[[1]]]] passes with its 1 at depth 4, and one more pair of
// brackets puts the 1 at depth 5 and raises.
constexpr long long deepest_plain_value = 4;

template <class... A>
Judged refuse(A&&... reason) {
  return {None, text(std::forward<A>(reason)...)};
}

// "config param 'window'": how the reasons against a parameter begin.
Object labelled(Ref name) { return text("config param ", to_repr(name)); }

Object child(Ref type, Ref value) { return make_dict("type"_k = type, "node"_k = value); }

// Without a declared minimum, or with invalid range metadata, zero is not admitted. A minimum of 0
// or -5 admits it, a minimum of 1 does not.
bool admits_zero(Ref parameter) {
  const auto [has_min, min, has_max, max, valid] = numeric_bounds(parameter);
  return valid && has_min && given(min) <= 0.0;
}

Judged integer_child(Ref name, Ref parameter, Ref value, Ref window_limit) {
  if (!is_integer(value)) return refuse(labelled(name), " has no safe int default/range");
  Object reason = numeric_bounds_reason(parameter, value);
  // Reasons from numeric_bounds_reason lack the parameter's name, so the label is added here.
  // Those from window_budget_reason and config_value_reason already carry it and are passed on as
  // they are.
  if (!reason.is_none()) return refuse(labelled(name), " ", reason);
  reason = window_budget_reason(name, value, window_limit);
  if (!reason.is_none()) return {None, reason};
  // Zero counts as "no value" unless it is declared; as a lookback it never makes sense.
  const long long sign = saturated(value);
  // With a declared minimum of 0, a default of 0 passes when there is no window limit and is
  // refused when there is one. A default of -3 is refused even if the declared range includes it.
  if (sign < 0 || (sign == 0 && (!window_limit.is_none() || !admits_zero(parameter))))
    return refuse(labelled(name), " has no safe int default/range");
  reason = config_value_reason(name, value, true);
  if (!reason.is_none()) return {None, reason};
  return {child("int"_n, to_int(value)), None};
}

// An integer default is accepted too and converted, so 3 is emitted as 3.0.
Judged float_child(Ref name, Ref parameter, Ref value) {
  if (!is_integer(value) && !PyFloat_Check(value.get()))
    return refuse(labelled(name), " has no safe float default/range");
  Object reason = numeric_bounds_reason(parameter, value);
  if (!reason.is_none()) return refuse(labelled(name), " ", reason);
  reason = config_value_reason(name, value, false);
  if (!reason.is_none()) return {None, reason};
  return {child("float"_n, to_object(to_double(value))), None};
}

Judged list_child(Ref name, Ref value) {
  try {
    const Object copy = plain_config_value(value);
    // plain_config_value also accepts other plain values, such as a string or a dictionary, so the
    // result still has to be checked for being a list.
    if (!PyList_CheckExact(copy.get())) return refuse(labelled(name), " default is not a list");
    return {child("list"_n, copy), None};
  } catch (const Error&) {
    const Caught error;
    // A ValueError is how plain_config_value objects to a default, and its message becomes the
    // reason. Anything else is a real failure and goes on to the caller.
    if (!error.is(PyExc_ValueError)) error.rethrow();
    return refuse(labelled(name), " ", error.value());
  }
}

}  // namespace

bool is_configuration(Ref type) {
  constexpr const char* types[] = {"int", "float", "string", "bool", "list"};
  return std::any_of(std::begin(types), std::end(types),
                     [type](const char* one) { return is_text(type, one); });
}

// The order of the tests decides which reason is reported. A required parameter without a default
// is reported first, even if its type is unsupported too. The opening words matter beyond the
// message, because exclusion_logger picks the log level by them.
Function<Judged(Ref, Ref, Ref)> config_child{
    "_halvaric_config_child(function_name, param, window_limit=None)",
    [](Ref, Ref parameter, Ref window_limit) -> Judged {
  const Object type = parameter.item_or("type"_n, None);
  const Object name = parameter.item_or("name"_n, ""_n);
  const bool defaulted = has_default(parameter);
  if (!defaulted && parameter.item_or("required"_n, None).truth())
    return refuse("rotation requires explicit config param ", to_repr(name),
                  " for SIGNAL generation");
  if (!is_configuration(type)) return refuse("unsupported config param type ", to_repr(type));
  if (!defaulted) return refuse(labelled(name), " missing required ", type, " default");

  const Object value = parameter.item_or("default"_n, None);
  if (is_text(type, "int")) return integer_child(name, parameter, value, window_limit);
  if (is_text(type, "float")) return float_child(name, parameter, value);
  if (is_text(type, "list")) return list_child(name, value);
  if (is_text(type, "bool")) {
    if (!PyBool_Check(value.get())) return refuse(labelled(name), " has no safe bool default");
    return {child("bool"_n, value), None};
  }
  // Only "string" is left here, since is_configuration admitted five types and the other four have
  // returned. An empty default is refused.
  if (!is_filled_text(value)) return refuse(labelled(name), " has no safe string default/range");
  return {child("string"_n, as_text(value)), None};
}};

// Copies lists and dictionaries recursively and returns the immutable values themselves. The tests
// are for exact types, so an instance of a subclass ends at the ValueError on the last line.
Function<Object(Ref, long long)> plain_config_value{"_halvaric_plain_config_value(value, depth=0)",
                                                    [](Ref value, long long depth) -> Object {
  if (depth > deepest_plain_value)
    raise(PyExc_ValueError, "nested config default exceeds depth limit");
  // A bool is not an exact int, so without its own test here True would be refused as an
  // unsupported type.
  if (value.is_none() || PyUnicode_CheckExact(value.get()) || PyBool_Check(value.get()))
    return value;

  if (PyLong_CheckExact(value.get())) {
    const long long number = saturated(value);
    // The bound is inclusive on both sides: at 1000000000, that number passes and 1000000001
    // raises.
    if (number > max_config_int || number < -max_config_int)
      raise(PyExc_ValueError, "integer config default exceeds hard bound");
    return value;
  }
  if (PyFloat_CheckExact(value.get())) {
    // This has to come before the comparison below, which is false for NaN and would let it
    // through.
    if (!is_finite_number(value)) raise(PyExc_ValueError, "float config default is not finite");
    if (std::abs(to_double(value)) > max_config_float)
      raise(PyExc_ValueError, "float config default exceeds hard bound");
    return value;
  }
  if (PyList_CheckExact(value.get())) {
    // The limit applies to one list at a time, not to the total over nested ones. The size is
    // checked before any item is copied.
    if (value.size() > max_collection_items)
      raise(PyExc_ValueError, "list config default exceeds item limit");
    std::vector<Object> items;
    for (const Object& item : iterate(value)) items.push_back(plain_config_value(item, depth + 1));
    return to_object(items);
  }
  if (PyDict_CheckExact(value.get())) {
    if (value.size() > max_collection_items)
      raise(PyExc_ValueError, "dict config default exceeds item limit");
    const Object copy = make_dict();
    for (const auto [key, item] : entries(value)) {
      // One unusable key rejects the whole default; no entry is silently dropped.
      if (!PyUnicode_CheckExact(key.get()) || !is_filled_text(key))
        raise(PyExc_ValueError, "dict config default keys must be non-empty strings");
      copy.set_item(key, plain_config_value(item, depth + 1));
    }
    return copy;
  }
  raise(PyExc_ValueError, "unsupported config default type ", Ref{value.type()}.attr("__name__"_n));
}};

// Returns a phrase without the parameter's name, which the caller puts in front. Broken range
// metadata is reported before the comparison, so a value is not measured against a range that
// cannot be trusted to exist.
Function<Object(Ref, Ref)> numeric_bounds_reason{"_halvaric_numeric_bounds_reason(param, value)",
                                                 [](Ref parameter, Ref value) -> Object {
  const auto number = if_readable([value] { return to_double(value); });
  if (!number) return "has non-numeric default/range"_n;
  if (!is_finite(*number)) return "has non-finite numeric default/range"_n;
  const Bounds bounds = numeric_bounds(parameter);
  const auto& [has_min, min, has_max, max, valid] = bounds;
  if (!valid) return "has invalid numeric range metadata"_n;
  if (!is_within(bounds, *number))
    return text({"default ", to_repr(value), " outside declared range ",
                 numeric_range_label({has_min, min, has_max, max})});
  return None;
}};

Function<Object(Ref, Ref, bool)> config_value_reason{
    "_halvaric_config_value_reason(param_name, value, integer)",
    [](Ref name, Ref value, bool integer) -> Object {
  const auto number = if_readable([value] { return to_double(value); });
  if (!number) return text(labelled(name), " has non-numeric emitted value");
  if (!is_finite(*number)) return text(labelled(name), " has non-finite emitted value");
  // The flag picks the limit, not the way of comparing: an integer is compared as a double as
  // well. A value equal to the limit passes.
  const double limit =
      integer ? static_cast<double>(max_config_int.value()) : max_config_float.value();
  if (std::abs(*number) > limit)
    return text({labelled(name), " emitted value ", to_repr(value),
                 " exceeds hard config bound +/-", limit});
  return None;
}};

Function<Object(Ref, Ref, Ref)> window_budget_reason{
    "_halvaric_window_budget_reason(param_name, value, window_limit)",
    [](Ref name, Ref value, Ref window_limit) -> Object {
  // No limit means no budget to exceed. With a limit of 60, a value of 60 passes and 61 gives a
  // reason.
  if (window_limit.is_none() || !value.greater(window_limit)) return None;
  return text({labelled(name), " window ", to_repr(value), " exceeds per-node lookback budget ",
               to_repr(window_limit)});
}};

}  // namespace vostrahel
