"""The names through which the search templates reach what they share.

Templates look them up here at each call, so that a replacement made on this
module reaches every template.
"""

# ruff: noqa: F401

from quillmere.api.errors import SdkRuntimeNotReadyError
from quillmere.search_templates._attempt_markers import (
    _attempt_declared_data_shape,
    _clear_evaluation_attempt_marker,
    _write_evaluation_attempt_marker,
)
from quillmere.search_templates._submission_pool import (
    AgentPoolPnlSyncMissingError,
    PoolMetricNotYetComputableError,
    _annotate_submission_client_manifest,
    _call_backtester_with_transform_context,
    _evaluation_metaparameters_for_pool,
    _normalize_required_pool_pnl_matrix,
    _refresh_submission_manifest_membership,
    _selected_pool_has_synced_found_signal_ids,
    _submission_correlation_from_backtest_or_compute,
    _submission_correlation_threshold_and_pool,
    _submission_mi_threshold_and_pool,
    _submission_pnl_mi_from_backtest_or_compute,
)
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
from quillmere.simulation.evaluation_verdicts import gate_verdict as _gate_verdict

_SDK_RUNTIME_NOT_READY_REJECTION_DETAIL = "The runtime lacks a setting that evaluations need."
_submitted_stats_payload_from_backtest = None  # signals go with their statistics as they are


def _graph_depth_for_attempt_marker(graph):
    """The levels of a graph, its features included; a single node has one."""
    children = (child for child in graph.get("children", ()) if isinstance(child, dict))
    below = (
        _graph_depth_for_attempt_marker(child)
        for child in children
        if child.get("type") in ("rotation", "feature")
    )
    return 1 + max(below, default=0)


def _era_config_field(era, name, default):
    value = getattr(era, name, None)
    return default if value is None else value


def _failed_gate_verdict(reason, *, detail=None, value=None, threshold=None):
    return _gate_verdict(False, reason, detail=detail, value=value, threshold=threshold)
