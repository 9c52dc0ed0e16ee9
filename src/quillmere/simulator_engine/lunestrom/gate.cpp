// Judges a metric value by the bounds of its gate.

#include "lunestrom.hpp"

namespace lunestrom {

Record gate_verdict{
    "LiquidityMetricGateVerdict(passed: bool, reason: str | None, category: str, actual: float, "
    "threshold: float | None, operator: str | None)",
    {.frozen = true}};

Function<Object(Ref, Ref, Ref)> field_value{
    "_field_value(value: Any, key: str, default: Any = None) -> Any",
    [](Ref value, Ref key, Ref fallback) {
  // Only a dict or a subclass of it is read by key. Other configurations, including other kinds of
  // mappings, are read by attribute.
  return PyDict_Check(value.get()) ? value.item_or(key, fallback) : value.attr_or(key, fallback);
}};

Function<Object(Ref, Ref)> evaluate_gate{
    "evaluate_liquidity_metric_gate(config: Any, observed_value: float) "
    "-> LiquidityMetricGateVerdict\n"
    "Judge an observed metric value by the lower and the upper bound of a gate.",
    [](Ref config, Ref observed_value) {
  // A bound that is absent and one that is None mean the same: that side is open. With both open,
  // every value passes.
  const Object minimum = field_value(config, "min"_n, None);
  const Object maximum = field_value(config, "max"_n, None);
  const Object given_category = field_value(config, "category"_n, "quality"_n);
  // An explicit None or empty category falls back to "quality" too, not only a missing one.
  const Object category = given_category.truth() ? to_text(given_category) : Object{"quality"_n};
  const double actual = to_double(observed_value);

  // Builds the failing verdicts. The threshold is the bound that was broken, and the operator
  // tells how the value relates to it.
  const auto verdict = [&](const char* reason, double threshold, const char* comparison) {
    return gate_verdict("passed"_k = false, "reason"_k = reason, "category"_k = category,
                        "actual"_k = actual, "threshold"_k = threshold, "operator"_k = comparison);
  };
  // The comparison is strict, so a value on the bound passes: with a minimum of 0.2, 0.2 passes
  // and 0.19 fails.
  if (!minimum.is_none())
    if (const double bound = to_double(minimum); actual < bound)
      return verdict("liquidity_below_min", bound, "<");
  // Reached only if the lower bound holds, so a verdict names one reason at most and the minimum
  // takes precedence.
  if (!maximum.is_none())
    if (const double bound = to_double(maximum); actual > bound)
      return verdict("liquidity_above_max", bound, ">");
  return gate_verdict("passed"_k = true, "reason"_k = None, "category"_k = category,
                      "actual"_k = actual, "threshold"_k = None, "operator"_k = None);
}};

}  // namespace lunestrom
