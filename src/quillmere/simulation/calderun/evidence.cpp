// Reads evidence that may be anything: a malformed value is an answer, not an error.

#include "calderun.hpp"

#include <cmath>

namespace calderun {

bool is_count(Ref value) { return is_integer(value) && saturated(value) >= 0; }

Function<std::pair<Object, bool>(Ref)> reason_value{
    "_reason_value(value: Any) -> tuple[str | None, bool]",
    [](Ref value) -> std::pair<Object, bool> {
  if (value.is_none()) return {None, false};
  if (!is_text(value)) return {None, true};
  const Object reason = value.call("strip"_n);
  if (!is_filled_text(reason)) return {None, true};
  return {reason, false};
}};

Function<std::pair<Object, bool>(Ref)> evidence_mapping{
    "_evidence_mapping(value: Any) -> tuple[Mapping[str, Any] | None, bool]\n"
    "Decode persisted JSON evidence while distinguishing absent from malformed.",
    [](Ref value) -> std::pair<Object, bool> {
  if (value.is_none() || is_mapping(value)) return {value, false};
  const auto decoded = attempt({PyExc_TypeError, PyExc_ValueError, PyExc_RecursionError},
                               [value] { return parse_json(value); });
  if (!decoded || !is_mapping(*decoded)) return {None, true};
  return {*decoded, false};
}};

Function<Object(Ref)> finite_evidence_number{"_finite_evidence_number(value: Any) -> float | None",
                                             [](Ref value) -> Object {
  if (!is_number(value)) return None;
  const auto number = if_readable([value] { return to_double(value); });
  return number && std::isfinite(*number) ? to_object(*number) : Object{None};
}};

Function<bool(Ref)> has_integrity_marker{"_evidence_has_integrity_marker(value: Any) -> bool",
                                         [](Ref value) {
  if (is_text(value)) {
    const Object lower = value.call("lower"_n);
    return lower.contains("tamper"_n) || lower.contains("stats_mismatch"_n);
  }
  if (is_plain_scalar(value)) return false;
  const RecursionGuard guard;
  if (is_mapping(value)) {
    for (const auto [key, item] : entries(value))
      if (has_integrity_marker(key) || has_integrity_marker(item)) return true;
  } else if (is_list_or_tuple(value)) {
    for (const Object& item : iterate(value))
      if (has_integrity_marker(item)) return true;
  }
  return false;
}};

}  // namespace calderun
