"""Yield rates from analytics rows in plain Python: what the compiled pass is measured against."""

import math

PAIR = (list, tuple)
COLLECTION = (list, tuple, set, frozenset)
MAX_ROWS = 10000
MAX_NAMES_PER_ROW = 64
MAX_UNIQUE_NAMES = 4096
MAX_WEIGHT = 1000000000
MAX_YIELD_RATE = 1000.0


def is_finite(value):
    return value == value and math.isfinite(value)


def read_float(value, default):
    try:
        number = float(value)
    except (TypeError, ValueError, OverflowError):
        return default
    return number if is_finite(number) else default


def read_int(value, default):
    if isinstance(value, bool):
        return default
    try:
        return int(value)
    except (TypeError, ValueError, OverflowError):
        return default


def safe_yield_rate(value):
    rate = read_float(value, 0.0)
    if rate > MAX_YIELD_RATE:
        return MAX_YIELD_RATE
    return max(rate, -1.0)


def valid_names(names):
    if not isinstance(names, COLLECTION):
        return []
    valid = []
    for index, name in enumerate(names):
        if index >= MAX_NAMES_PER_ROW:
            break
        if isinstance(name, str) and name:
            valid.append(name)
    return valid


def named_entry(row):
    name = row.get("name", "")
    if not isinstance(name, str) or not name:
        return None
    rate = read_float(row.get("yield_rate", 0.0), 0.0)
    count = read_int(row.get("evaluation_count", 0), 0)
    if row.get("type", "function") == "feature":
        return [], [name], rate, count
    return [name], [], rate, count


def grouped_entry(row):
    group_key = getattr(row, "group_key", None)
    windows = getattr(row, "windows", None)
    if not group_key or not windows or not isinstance(group_key, PAIR) or len(group_key) != 2:
        return None
    try:
        window = windows[0]
        rate = read_float(getattr(window, "yield_rate", 0.0), 0.0)
        functions = valid_names(group_key[0])
        features = valid_names(group_key[1])
    except (IndexError, KeyError, TypeError, AttributeError):
        return None
    if not functions and not features:
        return None
    count = read_int(getattr(row, "evaluation_count", getattr(window, "evaluation_count", 0)), 0)
    if count <= 0:
        count = read_int(getattr(window, "evaluation_count", 0), 0)
    return functions, features, rate, count


def entries(analytics):
    if not analytics or not getattr(analytics, "rows", None):
        return
    for index, row in enumerate(analytics.rows):
        if index >= MAX_ROWS:
            return
        entry = named_entry(row) if isinstance(row, dict) else grouped_entry(row)
        if entry is not None:
            yield entry


def is_skipped(name, allowed, seen):
    if not isinstance(name, str) or not name or (allowed is not None and name not in allowed):
        return True
    if name in seen:
        return False
    if len(seen) >= MAX_UNIQUE_NAMES:
        return True
    seen.add(name)
    return False


def add_stat(stats, name, rate, count):
    if not isinstance(name, str) or not name:
        return
    count = min(max(0, read_int(count, 0)), MAX_WEIGHT)
    weight = float(count) if count > 0 else 1.0
    item = stats.setdefault(name, {"yield_total": 0.0, "weight_total": 0.0, "evaluation_count": 0})
    item["yield_total"] += safe_yield_rate(rate) * weight
    item["weight_total"] += weight
    item["evaluation_count"] += count


def finalize(stats):
    for item in stats.values():
        rate = (
            safe_yield_rate(item["yield_total"] / item["weight_total"])
            if item["weight_total"] > 0.0
            else 0.0
        )
        item["yield_rate"] = rate
        item["failure_rate"] = min(1.0, max(0.0, 1.0 - rate))


def name_stats(analytics, allowed_functions, allowed_features):
    allowed = [
        None if names is None else set(names) for names in (allowed_functions, allowed_features)
    ]
    seen = [set(), set()]
    stats = [{}, {}]
    for functions, features, rate, count in entries(analytics):
        for side, names in enumerate((functions, features)):
            for name in names:
                if not is_skipped(name, allowed[side], seen[side]):
                    add_stat(stats[side], name, rate, count)
    finalize(stats[0])
    finalize(stats[1])
    return stats


def yield_maps(analytics, function_names=None, feature_names=None):
    function_stats, feature_stats = name_stats(analytics, function_names, feature_names)
    return (
        {name: safe_yield_rate(item["yield_rate"]) for name, item in function_stats.items()},
        {name: safe_yield_rate(item["yield_rate"]) for name, item in feature_stats.items()},
    )
