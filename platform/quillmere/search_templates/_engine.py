"""The names through which the search templates reach the generation support.

Templates look them up here at each call, so that a replacement made on this
module reaches every template.
"""

from quillmere.search_templates._vostrahel import (
    _function_entries_for_kind,
    _halvaric_cum_weights,
    _halvaric_current_analytics,
    _halvaric_feature_cum_weights_by_family,
    _halvaric_feature_names_by_rotation_family,
    _halvaric_feature_specs,
    _halvaric_leaf_safe_rotations,
    _halvaric_max_depth_within_node_budget,
    _halvaric_node_limit,
    _halvaric_required_era_value,
    _halvaric_rotations_within_node_budget,
    _halvaric_runtime_registry,
    _halvaric_window_limit,
    _halvaric_yield_maps,
    _signal_generation_safe_rotations,
    analyze_halvaric,
    logger,
)

__all__ = [
    "_function_entries_for_kind",
    "_halvaric_cum_weights",
    "_halvaric_current_analytics",
    "_halvaric_feature_cum_weights_by_family",
    "_halvaric_feature_names_by_rotation_family",
    "_halvaric_feature_specs",
    "_halvaric_leaf_safe_rotations",
    "_halvaric_max_depth_within_node_budget",
    "_halvaric_node_limit",
    "_halvaric_required_era_value",
    "_halvaric_rotations_within_node_budget",
    "_halvaric_runtime_registry",
    "_halvaric_window_limit",
    "_halvaric_yield_maps",
    "_signal_generation_safe_rotations",
    "analyze_halvaric",
    "logger",
]
