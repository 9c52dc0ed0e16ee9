"""What a signal adds to a pool of this machine, which nobody else writes to."""


class AgentPoolPnlSyncMissingError(RuntimeError):
    """The pool's own series have not been fetched."""


class PoolMetricNotYetComputableError(RuntimeError):
    """The backtest did not measure what the pool is compared by."""


def _submission_mi_threshold_and_pool(era, pool, thresholds):
    return (thresholds or {}).get("is_pnl_mi_threshold"), pool


def _submission_correlation_threshold_and_pool(era, pool):
    return getattr(era, "is_correlation_threshold", None), pool


def _correlation(stats):
    correlation = getattr(stats, "correlation", None)
    if correlation is None:
        raise PoolMetricNotYetComputableError("the backtest has no correlation with the pool")
    return correlation


def _submission_correlation_from_backtest_or_compute(backtester, stats, era, pool):
    """The size of the correlation with the pool, and whether it stays within its threshold."""
    size = abs(_correlation(stats))
    threshold, _ = _submission_correlation_threshold_and_pool(era, pool)
    return size, threshold is None or size <= threshold


def _submission_pnl_mi_from_backtest_or_compute(backtester, stats, era, pool, thresholds):
    """What the signal tells that the pool does not, and whether that is enough."""
    news = 1.0 - _correlation(stats) ** 2
    threshold, _ = _submission_mi_threshold_and_pool(era, pool, thresholds)
    return news, threshold is None or news >= threshold


def _refresh_submission_manifest_membership(era, pool, sync_mgr):
    return True


def _selected_pool_has_synced_found_signal_ids(era, pool):
    return False


def _normalize_required_pool_pnl_matrix(stats, era, pool):
    if getattr(stats, "pnl_series", None) is None:
        raise ValueError("the backtest has no PnL series")


def _evaluation_metaparameters_for_pool(pool, metaparameters):
    return metaparameters


def _call_backtester_with_transform_context(
    backtester, method, graph, metaparameters, universe, *, extra_kwargs
):
    return getattr(backtester, method)(graph, **extra_kwargs)


def _annotate_submission_client_manifest(payload, sync_mgr):
    get_manifest = getattr(sync_mgr, "get_manifest", None)
    manifest = get_manifest() if get_manifest else None
    for name in ("market_id", "era_number"):
        if manifest and name in manifest:
            payload[f"client_manifest_{name}"] = manifest[name]
