// Value rules for the marginal-improvement part of the simulation contract: which numbers a
// payload may hold, and which field names it may not.

#include "host/host.hpp"

#include <cmath>

using namespace host;

namespace {

// The exact type is required, which keeps out True and False: bool is a subclass of int and would
// otherwise pass as 1 and 0.
bool is_number(Ref value) {
  return PyLong_CheckExact(value.get()) || PyFloat_CheckExact(value.get());
}

// The values of a dictionary or the items of a list or tuple, in order, until `test` holds.
template <class Test>
bool any_inside(Ref value, Test test) {
  // Only the values of a dictionary are tested, not its keys. Other kinds of values have nothing
  // inside and give false.
  if (PyDict_Check(value.get())) {
    for (const auto [key, item] : entries(value))
      if (test(item)) return true;
  } else if (is_list_or_tuple(value)) {
    for (const Object& item : iterate(value))
      if (test(item)) return true;
  }
  return false;
}

// An integer too large for a double, such as 10 to the power of 400, raises an overflow error in
// the conversion and so counts as not finite.
Function<bool(Ref)> is_finite_number{"_is_finite_number(value)", [](Ref value) {
  if (!is_number(value)) return false;
  const auto number =
      attempt({PyExc_OverflowError, PyExc_ValueError}, [value] { return to_double(value); });
  return number && std::isfinite(*number);
}};

extern Function<bool(Ref)> has_non_finite_number;
// A number is judged at once and ends the descent; containers are searched to any depth the guard
// allows. Texts give false, even "Infinity".
Function<bool(Ref)> has_non_finite_number{"_has_non_finite_number(value)", [](Ref value) {
  if (is_number(value)) return !is_finite_number(value);
  const RecursionGuard guard;
  return any_inside(value, [](Ref item) { return has_non_finite_number(item); });
}};

Function coerce_value{"_coerce_rudhaven_value(value)", [](Ref value) {
  // Builds the error without raising it, so that it can be raised alone or with a cause.
  const auto refusal = [] {
    return Ref{PyExc_ValueError}("is_pnl_mi must be a scalar number or Infinity");
  };
  // Only these two spellings stand for infinity. Other texts are refused, even "1.5". A float that
  // is already infinite passes, and NaN is refused further down.
  if (is_text(value, "Infinity")) return HUGE_VAL;
  if (is_text(value, "-Infinity")) return -HUGE_VAL;
  if (!is_number(value)) raise_object(refusal());
  double number = 0.0;
  try {
    number = to_double(value);
  } catch (const Error&) {
    const Caught error;
    // Only a number that does not fit becomes a refusal, with the first error as its cause. Other
    // errors go on unchanged.
    if (!error.is(PyExc_OverflowError) && !error.is(PyExc_ValueError)) error.rethrow();
    raise_from(error.value(), refusal());
  }
  if (std::isnan(number)) raise_object(refusal());
  return number;
}};

// The match is exact, so the field "is_pnl_mi" itself stays allowed.
bool is_disallowed_field(Ref key) {
  for (const char* name : {"is_pnl_mi_values", "is_mi_values", "is_mi"})
    if (is_text(key, name)) return true;
  return false;
}

extern Function<bool(Ref)> has_disallowed_field;
Function<bool(Ref)> has_disallowed_field{"_has_disallowed_rudhaven_field(value)", [](Ref value) {
  const RecursionGuard guard;
  // A list or tuple has no field names, but its items may be dictionaries that do.
  if (!PyDict_Check(value.get()))
    return any_inside(value, [](Ref item) { return has_disallowed_field(item); });
  // Keys are checked at each level, and a name is refused whatever its value is.
  for (const auto [key, item] : entries(value))
    if (is_disallowed_field(key) || has_disallowed_field(item)) return true;
  return false;
}};

}  // namespace

HOST_MODULE(rudhaven, "Values of the marginal-improvement contract.") {
  module.imports("math");
  module.bind(is_finite_number, has_non_finite_number, coerce_value, has_disallowed_field);
}
