// Bounds on what vocabulary and analytics can make the search do.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

using namespace host;

// The deepest graph that is considered.
inline const Constant<long long> max_recursive_depth{"_HALVARIC_MAX_RECURSIVE_DEPTH", 128};

// One pass over the analytics.
inline const Constant<long long> max_analytics_rows{"_HALVARIC_MAX_ANALYTICS_ROWS", 10000};
inline const Constant<long long> max_names_per_row{"_HALVARIC_MAX_ANALYTICS_NAMES_PER_ROW", 64};
inline const Constant<long long> max_unique_names{"_HALVARIC_MAX_ANALYTICS_UNIQUE_NAMES", 4096};
inline const Constant<long long> max_row_weight{"_HALVARIC_MAX_ANALYTICS_WEIGHT", 1000000000};
inline const Constant<double> max_yield_rate{"_HALVARIC_MAX_ABS_YIELD_RATE", 1000.0};

// One configuration value of a rotation.
inline const Constant<long long> max_config_int{"_HALVARIC_MAX_ABS_CONFIG_INT", 1000000000};
inline const Constant<double> max_config_float{"_HALVARIC_MAX_ABS_CONFIG_FLOAT", 1e9};
inline const Constant<long long> max_collection_items{"_HALVARIC_MAX_CONFIG_COLLECTION_ITEMS", 64};
inline const Constant<long long> default_window{"_SIGNAL_GENERATION_DEFAULT_WINDOW", 60};

}  // namespace vostrahel
