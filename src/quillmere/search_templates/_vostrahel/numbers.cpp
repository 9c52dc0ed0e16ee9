#include "numbers.hpp"

#include "constants.hpp"

#include <algorithm>
#include <cmath>

namespace vostrahel {

Function<bool(Ref)> is_finite_number{"_halvaric_is_finite_number(value)", [](Ref value) {
  if (!value.equals(value)) return false;
  const double number = PyFloat_AsDouble(value.get());  // unlike float(), it reads no text
  if (number == -1.0 && PyErr_Occurred()) throw Error{};
  return std::isfinite(number);
}};

bool is_finite(double number) { return is_finite_number(to_object(number)); }

Function<Object(Ref, Ref)> read_float{"_halvaric_float(value, default)",
                                      [](Ref value, Ref fallback) -> Object {
  const auto number = if_readable([value] { return Object::take(PyNumber_Float(value.get())); });
  return number && is_finite_number(*number) ? *number : Object{fallback};
}};

Object read_item(Ref mapping, Ref key) {
  const Object zero = to_object(0.0);
  return read_float(mapping.item_or(key, zero), zero);
}

Function<Object(Ref, Ref)> read_int{"_halvaric_int(value, default)",
                                    [](Ref value, Ref fallback) -> Object {
  if (PyBool_Check(value.get())) return fallback;
  return if_readable([value] { return to_int(value); }).value_or(fallback);
}};

Function<Object(Ref, Ref)> read_positive_int{"_halvaric_positive_int(value, default)",
                                             [](Ref value, Ref fallback) -> Object {
  const Object number = read_int(value, fallback);
  return PyLong_Check(number.get()) && saturated(number) > 0 ? number : Object{fallback};
}};

Function<Object(Ref)> safe_yield_rate{"_halvaric_safe_yield_rate(value)", [](Ref value) {
  const double rate = to_double(read_float(value, to_object(0.0)));
  return to_object(std::max(-1.0, std::min(rate, max_yield_rate.value())));
}};

}  // namespace vostrahel
