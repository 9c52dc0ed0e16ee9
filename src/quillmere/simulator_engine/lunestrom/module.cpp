// The module's names, in the order in which they are bound.

#include "lunestrom.hpp"

using namespace lunestrom;

// Fills the module's namespace with its imports, the transform names, the list of exports and the
// functions.
HOST_MODULE(lunestrom, "Internal liquidity metric math for simulator gate evaluation.") {
  module.imports("importlib");
  // The transform code looks this name up in the module when it builds the rotation's context, as
  // it does importlib when it loads the rotation.
  module.imports_from("types", "SimpleNamespace");
  for (const char* name : {"Any", "Callable", "Mapping"}) module.imports_from("typing", name);
  module.imports("numpy", "np");
  remember_numpy_sums();
  bind_transform_names(module);
  module.exports({"LiquidityMetricGateVerdict", "SUPPORTED_LIQUIDITY_METRIC_NAMES",
                  "compute_liquidity_metric_value", "evaluate_liquidity_metric_gate",
                  "validate_liquidity_metric_transform"});
  module.bind(gate_verdict, validate_transform, compute_metric, evaluate_gate, field_value,
              load_rotation, apply_rotation, transformed_values);
}
