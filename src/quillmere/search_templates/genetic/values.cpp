/*
 * Reads loosely typed result values as floats, dictionary entries and failure records, and
 * forwards three calls to quillmere.simulation. The two float readers share the same guarded
 * conversion but part ways on input it cannot read: one hands back a fallback, the other raises
 * ValueError.
 */
#include "values.hpp"

#include <cmath>

namespace genetic {

Object entry_of(Ref value, Ref key) {
  return PyDict_Check(value.get()) ? value.item_or(key, None) : Object{None};
}

Function<Object(Ref, Ref)> number{"_number(value, default=0.0)", [](Ref value, Ref fallback) {
  const auto read = if_readable([&] { return to_double(value); });
  // The fallback comes back as the caller gave it, not converted, so it need not be a float.
  return read ? to_object(*read) : Object{fallback};
}};

Object negated(Ref number) { return Object::take(PyNumber_Negative(number.get())); }

Function<Object(Ref)> optional_correlation{"_optional_correlation(value)", [](Ref value) -> Object {
  if (value.is_none()) return None;
  const auto read = if_readable([&] { return to_double(value); });
  // NaN and the infinities convert without an error, so they need the separate finiteness test.
  if (!read || !std::isfinite(*read))
    raise(PyExc_ValueError, "candidate correlation must be a finite number or None");
  return to_object(*read);
}};

Function<Object(Ref)> evaluation_exception_failure{"_evaluation_exception_failure(exc)",
                                                   [](Ref error) {
  if (error.isinstance(engine.get().attr("SdkRuntimeNotReadyError"_n)))
    return make_tuple("sdk_runtime_not_ready",
                      engine.get().attr("_SDK_RUNTIME_NOT_READY_REJECTION_DETAIL"_n));
  return make_tuple("evaluate_exception", to_text(error));
}};

std::optional<Object> parameters_of(Ref callable) {
  // Python's inspect.signature raises TypeError for objects it does not support and ValueError
  // when it finds no signature; both become an empty result here.
  return attempt({PyExc_TypeError, PyExc_ValueError}, [&] {
    return bound("_inspect"_n).call("signature"_n, callable).attr("parameters"_n);
  });
}

Function<Object(Ref, Ref)> build_attempt_column_inventory{
    "_build_attempt_column_inventory(expected_columns, per_column_stats)",
    [](Ref columns, Ref stats) {
  return import_from("quillmere.simulation.calderun", "build_column_inventory")(columns, stats);
}};

Function<Object(Ref)> attempt_json_ready{"_attempt_json_ready(value)", [](Ref value) {
  return import_from("quillmere.simulation.calderun", "json_ready")(value);
}};

Function<Object()> not_evaluated_verdict{"_not_evaluated_verdict()", [] {
  return import_from("quillmere.simulation.evaluation_verdicts", "not_evaluated_verdict")();
}};

}  // namespace genetic
