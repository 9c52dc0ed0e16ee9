"""The names through which the search templates reach what they share.

Templates look them up here at each call, so that a replacement made on this
module reaches every template.
"""

from quillmere.api.errors import SdkRuntimeNotReadyError
from quillmere.search_templates._threshold_gates import (
    _recorded_failure_detail,
    _stats_gate_metrics,
    _stats_gate_threshold_set,
    evaluate_threshold_gates,
    threshold_gate_failure_metric,
    threshold_gate_failure_reason,
)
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
    "SdkRuntimeNotReadyError",
    "_SDK_RUNTIME_NOT_READY_REJECTION_DETAIL",
    "_function_entries_for_kind",
    "_graph_depth_for_attempt_marker",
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
    "_recorded_failure_detail",
    "_signal_generation_safe_rotations",
    "_stats_gate_metrics",
    "_stats_gate_threshold_set",
    "analyze_halvaric",
    "evaluate_threshold_gates",
    "logger",
    "threshold_gate_failure_metric",
    "threshold_gate_failure_reason",
]

_SDK_RUNTIME_NOT_READY_REJECTION_DETAIL = "The runtime lacks a setting that evaluations need."


def _graph_depth_for_attempt_marker(graph):
    """The levels of a graph, its features included; a single node has one."""
    children = (child for child in graph.get("children", ()) if isinstance(child, dict))
    below = (
        _graph_depth_for_attempt_marker(child)
        for child in children
        if child.get("type") in ("rotation", "feature")
    )
    return 1 + max(below, default=0)
