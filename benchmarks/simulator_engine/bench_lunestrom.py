import numpy as np
from comparison import compare

from quillmere.simulator_engine import lunestrom

rng = np.random.default_rng(2)
liquidity, targets = rng.random((1000, 500)), rng.standard_normal((1000, 500))
for matrix in (liquidity, targets):
    matrix[rng.random(matrix.shape) < 0.1] = np.nan


def metric():
    return lunestrom.compute_liquidity_metric_value(
        masked_liquidity=liquidity,
        target_values=targets,
        transform_name="rank_weight",
        transform_params=None,
    )


def day_by_day():
    values = []
    for day, target in zip(liquidity, targets, strict=True):
        weights = np.abs(target)
        total = float(np.nansum(weights))
        values.append(float(np.nansum(weights * day)) / total if total > 0 else 0.0)
    return float(np.mean(values))


def all_days_at_once():
    weights = np.abs(targets)
    totals = np.nansum(weights, axis=1)
    return float(np.mean(np.nansum(weights * liquidity, axis=1) / totals))


title = "liquidity metric of 1000 days by 500 instruments"
compare(title, metric, day_by_day, name="NumPy day by day", target=20)
compare(title, metric, all_days_at_once, name="NumPy at once", target=6)
