// Prepares random signal generation: which rotations and features graphs may be built from, how
// deep they may grow, and how often each name is drawn.

#include "analytics_rows.hpp"
#include "config_values.hpp"
#include "constants.hpp"
#include "era_limits.hpp"
#include "exclusions.hpp"
#include "features.hpp"
#include "host/host.hpp"
#include "name_stats.hpp"
#include "numbers.hpp"
#include "parameters.hpp"
#include "registry.hpp"
#include "rotation_filter.hpp"
#include "rotation_schema.hpp"
#include "weights.hpp"

using namespace host;
using namespace vostrahel;

HOST_MODULE(_vostrahel, "Which functions and features may be drawn, and how often.") {
  module.imports("importlib");
  module.imports_from("quillmere.api.errors", "SdkRuntimeNotReadyError");
  constexpr const char* schema = "quillmere.search_templates.vocabulary_schema";
  module.imports_from(schema, "feature_entries", "_feature_entries");
  module.imports_from(schema, "function_entries_for_kind", "_function_entries_for_kind");
  constexpr const char* tokens = "quillmere.functions.nostrevel";
  module.imports_from(tokens, "is_retired_runtime_transform_module_path",
                      "_is_retired_runtime_transform_module_path");
  module.imports_from(tokens, "is_retired_runtime_transform_token_name",
                      "_is_retired_runtime_transform_token_name");
  module.imports_from(tokens, "is_retired_transform_package_module_path",
                      "_is_retired_transform_package_module_path");
  module.set("logger", import_module("logging").call("getLogger"_n, "quillmere.search_templates"));

  // Sandboxed template code gets this module's services, but not the module.
  module.imports_from("quillmere.search_templates", "_sandbox");
  bound("_sandbox"_n).call("_register_forbidden_import_module"_n, bound("__name__"_n));

  module.bind(max_recursive_depth, max_analytics_rows, max_names_per_row, max_unique_names);
  module.bind(max_row_weight, max_yield_rate, max_config_int, max_config_float);
  module.bind(max_collection_items, default_window);

  module.bind(exclusion_logger, generation_log_context, halvaric_log_context, log_exclusion);
  module.bind(current_analytics, analyze_halvaric, runtime_registry);

  // The filter of rotations.
  module.bind(safe_rotations, function_safety, is_runtime_transform);
  module.bind(schema_param_list, merge_param_metadata, merge_registry_param_schema);
  module.bind(registry_function_metadata, registry_safety_reason, lazy_factory_resolves);
  module.bind(generation_context, unsafe_function_reason);
  module.bind(rotation_schema, declared_arity, schema_params, read_parameter);
  module.bind(plain_config_value, has_default, with_default_window, config_child);
  module.bind(is_finite_number, numeric_bounds, numeric_range_label, numeric_bounds_reason);
  module.bind(config_value_reason, window_budget_reason);

  // Features.
  module.bind(feature_specs, feature_names_by_rotation_family, feature_cum_weights_by_family);
  module.bind(leaf_safe_rotations, feature_family_for_rotation, any_feature_family);

  // Analytics and the weights that follow from them.
  module.bind(cum_weights, yield_maps, analytics_entries, valid_names, analytics_stats);
  module.bind(allowed_name_set, skip_analytics_name, add_stat, finalize_stats);
  module.bind(normalized_weights, function_weight_report, feature_weight_report, weight_entry);
  module.bind(safe_yield_rate, read_float, read_int, read_positive_int);

  // The limits of the era.
  module.bind(era_value, required_era_value, required_positive_int, node_limit);
  module.bind(buffer_duration_limit, window_limit, min_node_count);
  module.bind(rotations_within_node_budget, max_depth_within_node_budget, worst_case_node_count);
}
