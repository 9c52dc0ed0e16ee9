"""Repairing failed results in plain Python, each step as one would say it."""

import copy
import json

from plain_parents import structural_key

from quillmere.search_templates import _engine, eliteness, jorumbel

TURNOVER = ("turnover_max", "turnover_exceeded")
MAX_WEIGHT = ("max_weight_max", "max_weight_exceeded")
DELTA_EXPOSURE = ("delta_exposure_max", "delta_exposure_exceeded")
WEIGHT_SUM = ("abs_weight_sum_mean_below_min",)
SHARPE = ("sharpe_min", "gross_returns_sharpe_below_min")
CONSTRAINTS = TURNOVER + MAX_WEIGHT + DELTA_EXPOSURE + WEIGHT_SUM
REPAIRABLE = CONSTRAINTS + SHARPE
MINIMA = SHARPE + WEIGHT_SUM + ("pnl_mi_below_threshold",)
OTHER_NEAR_MISSES = ("correlation_exceeded", "pnl_mi_below_threshold")


def number(value, default=0.0):
    try:
        return float(value)
    except (TypeError, ValueError, OverflowError):
        return default


def integer(value):
    try:
        return int(value)
    except (TypeError, ValueError, OverflowError):
        return 0


def metric_pair(failure):
    if not isinstance(failure, dict):
        return None, None
    pair = failure.get("value"), failure.get("threshold")
    if pair != (None, None):
        return pair
    detail = failure.get("detail")
    if isinstance(detail, str):
        try:
            detail = json.loads(detail)
        except (ValueError, RecursionError):
            detail = None
    if not isinstance(detail, dict):
        return None, None
    return detail.get("value"), detail.get("threshold")


def gate_metrics(result):
    stats = result.get("stats")
    return _engine._stats_gate_metrics(result if stats is None else stats)


def expanded(ctx, result):
    """The result with every gate that it failed; itself when there is nothing to add."""
    if result.get("passes"):
        return result
    thresholds = _engine._stats_gate_threshold_set(dict(ctx.thresholds), ctx.era_config)
    if not thresholds:
        return result
    judged = _engine.evaluate_threshold_gates(
        metrics=gate_metrics(result), threshold_set=thresholds
    )
    failures = dict(result.get("failures") or {})
    changed = False
    for failure in judged.failures:
        reason = _engine.threshold_gate_failure_reason(failure)
        if reason not in REPAIRABLE or metric_pair(failures.get(reason)) != (None, None):
            continue
        metric = _engine.threshold_gate_failure_metric(failure)
        detail = _engine._recorded_failure_detail(
            reason,
            metric,
            failure.actual,
            failure.threshold,
            gate=failure.gate,
            operator=failure.operator,
            category=failure.category,
        )
        failures[reason] = {"reason": reason, "detail": detail}
        changed = True
    return {**result, "failures": failures} if changed else result


def has_failure(result, reasons):
    return any(reason in (result.get("failures") or {}) for reason in reasons)


def progress_key(result):
    failures = {} if result.get("passes") else result.get("failures") or {}
    total = 0.0
    for reason, failure in failures.items():
        value, threshold = map(number, metric_pair(failure))
        scale = 1.0 if abs(threshold) <= 1e-12 else abs(threshold)
        excess = threshold - value if reason in MINIMA else value - threshold
        total += 0.0 if excess <= 0.0 else excess / scale
    return len(failures), total


def quality(result):
    return number(result.get("quality_score", result.get("sharpe", 0.0)))


def depth(result):
    return integer(result.get("improvement_depth", 0))


def priority_key(result):
    return -quality(result), depth(result), integer(result.get("candidate_index", 0))


def repair_priority_key(result):
    count, violation = progress_key(result)
    if count == 1 and violation <= 1.0 and has_failure(result, CONSTRAINTS):
        cost, level, index = priority_key(result)
        return 0, violation, level, cost, index
    return 1, *priority_key(result)


def feature_names(graph):
    names = {graph["node"]} if graph["type"] == "feature" else set()
    return names.union(*map(feature_names, graph.get("children", ())))


def overlap_key(source_features, graph):
    features = feature_names(graph)
    if not source_features or not features:
        return 0, 0.0
    common = len(source_features & features) / len(source_features | features)
    return int(source_features == features), common


def repair_key(result, metric, reasons):
    """A peer that failed the same gate comes later, and so does one further from zero."""
    failed = has_failure(result, reasons)
    candidates = [gate_metrics(result).get(metric)]
    candidates += [metric_pair(result["failures"].get(reason))[0] for reason in reasons]
    known = [abs(value) for value in (number(c, None) for c in candidates) if value is not None]
    return int(failed), known[0] if known else float("inf") if failed else 1.0


def peer_graphs(results, source):
    source_key = structural_key(source["graph"])
    source_features = feature_names(source["graph"])
    seen = {source_key}
    peers = []
    for position, result in enumerate(results):
        key = structural_key(result["graph"])
        if result is source or key in seen:
            continue
        seen.add(key)
        order = overlap_key(source_features, result["graph"]), priority_key(result), position
        for metric, reasons in (("delta_exposure", DELTA_EXPOSURE), ("max_weight", MAX_WEIGHT)):
            if has_failure(source, reasons):
                is_comparison = result["graph"]["node"].split("_")[0] == "comparison"
                order = int(is_comparison), repair_key(result, metric, reasons), *order
                break
        peers.append((order, result["graph"]))
    peers.sort(key=lambda peer: peer[0])
    return [graph for _, graph in peers]


def safe_rotations(ctx):
    specs = _engine._signal_generation_safe_rotations(
        _engine._function_entries_for_kind(ctx.vocabulary, "rotation"),
        _engine._halvaric_window_limit(ctx, ctx.max_depth),
        _engine._halvaric_node_limit(ctx),
        _engine._halvaric_runtime_registry(ctx),
        log_context={},
        template_name="plain",
        stage="plain",
        generator="plain",
    )
    return [copy.deepcopy(spec) for spec in specs]


def improvements(ctx, result, peers):
    result = expanded(ctx, result)
    return jorumbel.derive_reaction_improvements(
        result,
        vocabulary=ctx.vocabulary,
        safe_rotation_specs=safe_rotations(ctx),
        validator=None,
        structural_key=structural_key,
        improvement_depth=depth(result) + 1,
        extra_data_graphs=peers,
    )


def improvement_batch(ctx, results, evaluated_keys, plans_per_result=8):
    """The repaired graphs of a whole round, without a limit on their number."""
    sources = sorted((expanded(ctx, result) for result in results), key=repair_priority_key)
    accepted = []
    for source in sources:
        if source.get("passes") or not has_failure(source, REPAIRABLE):
            continue
        left = plans_per_result
        for item in improvements(ctx, source, peer_graphs(sources, source)):
            if _engine._graph_depth_for_attempt_marker(item["graph"]) > ctx.max_depth:
                continue
            key = structural_key(item["graph"])
            if key in evaluated_keys:
                continue
            evaluated_keys.add(key)
            accepted.append(item)
            left -= 1
            if left == 0:
                break
    return accepted


def near_miss_key(result):
    cost, level, index = priority_key(result)
    score = eliteness.score_candidate(result, pool_correlation=result.get("correlation"))
    return *progress_key(result), -score, cost, level, index


def is_reversible(result):
    """Whether the opposite of a signal would reach the Sharpe ratio that it missed."""
    thresholds = [metric_pair(result["failures"].get(reason))[1] for reason in SHARPE]
    known = [value for value in (number(t, None) for t in thresholds) if value is not None]
    return bool(known) and result["sharpe"] < 0.0 <= known[0] <= -result["sharpe"]


def near_miss_parents(results, batch_size):
    limit = max(4 * batch_size, 8)
    candidates, seen = [], set()
    for result in results:
        if result.get("passes") or not has_failure(result, REPAIRABLE + OTHER_NEAR_MISSES):
            continue
        if (result["sharpe"] <= 0.0 or quality(result) <= 0.0) and not is_reversible(result):
            continue
        key = structural_key(result["graph"])
        if key not in seen:
            seen.add(key)
            candidates.append(result)
    best = {}
    for result in candidates:
        signature = tuple(sorted(result["failures"]))
        if set(signature) & set(REPAIRABLE):
            known = best.get(signature)
            if known is None or near_miss_key(result) < near_miss_key(known):
                best[signature] = result
    selected = sorted(best.values(), key=near_miss_key)
    for result in sorted(candidates, key=near_miss_key):
        if len(selected) >= limit:
            break
        if not any(result is other for other in selected):
            selected.append(result)
    return selected[:limit]
