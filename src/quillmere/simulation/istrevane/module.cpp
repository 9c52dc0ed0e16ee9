// The module's names, in the order in which they are bound.

#include "istrevane.hpp"

using namespace istrevane;

HOST_MODULE(istrevane, "SDK-local telemetry for simulation-contract projection mismatches.") {
  // projection_hash looks up "json" and "hashlib" by these names, and the constructor's signature
  // takes its default clock from "time".
  for (const char* name : {"hashlib", "json", "time"}) module.imports(name);
  for (const char* name : {"Any", "Callable", "Mapping", "Sequence"})
    module.imports_from("typing", name);
  for (const char* name : {"AnomalyRecord", "Severity", "TelemetryRuntime"})
    module.imports_from("quillmere.telemetry.sdk", name);

  // These are the ten fixed tags that make_tags writes, and the constructor registers them with
  // the call site. A tag added in one place belongs in the other too. Shape axes come on top and
  // are not listed.
  module.set("_TAG_KEYS", make_tuple("slot_id", "parent_home", "market_id", "era_number",
                                     "reason_code", "projection_version", "projection_hash",
                                     "consumer", "decision", "surface"));
  module.set("_PARENT_HOME", "src.data_platform.era_data_vault.simulation_data_contract");
  module.set("_CALL_SITE_NAME", "simulation_contract.projection_mismatch");
  module.set("SimulationContractSdkTelemetry", make_telemetry_class());
  // None means not made yet: default_telemetry creates the instance when it is first asked for.
  module.set("_DEFAULT_TELEMETRY", None);
  // Internal helpers are bound as well, but only the names exported below are public.
  module.bind(default_telemetry, configure_telemetry, record_mismatch, mismatch_reason,
              projection_hash, make_tags, shape_axes, projection_version, json_safe, bounded_text);
  module.exports({"SimulationContractSdkTelemetry", "configure_simulation_istrevane",
                  "default_simulation_istrevane", "projection_hash", "projection_mismatch_reason",
                  "record_projection_mismatch"});
}
