from collections.abc import Mapping

from comparison import compare
from payloads import nested

from quillmere.functions import nostrevel

HEX = frozenset("0123456789abcdefABCDEF")
FAMILIES = frozenset({"rotation", "reduction", "aggregation", "filtration"})


def six_hex_suffix(value):
    return isinstance(value, str) and len(value) == 6 and all(c in HEX for c in value)


def is_runtime_transform(value):
    if not isinstance(value, str):
        return False
    parts = value.split("_")
    if len(parts) < 4 or "runtime" not in parts or "transform" not in parts:
        return False
    return six_hex_suffix(parts[-1])


def is_retired(value):
    if is_runtime_transform(value):
        return True
    if not isinstance(value, str):
        return False
    family, separator, rest = value.partition("_")
    return separator == "_" and family in FAMILIES and six_hex_suffix(rest)


def contains_retired(value, depth=0):
    if is_retired(value):
        return True
    if isinstance(value, Mapping):
        return any(
            contains_retired(key, depth + 1) or contains_retired(item, depth + 1)
            for key, item in value.items()
        )
    if isinstance(value, list | tuple | set | frozenset):
        return any(contains_retired(item, depth + 1) for item in value)
    return False


data = nested(100_000)
compare(
    "search for a retired token among 100,000 scalars",
    lambda: nostrevel.contains_retired_function_token(data),
    lambda: contains_retired(data),
    target=10,
)
