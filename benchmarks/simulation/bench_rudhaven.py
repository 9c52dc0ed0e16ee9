import math

from comparison import compare
from payloads import nested

from quillmere.simulation import rudhaven


def is_finite_number(value):
    if type(value) is not int and type(value) is not float:
        return False
    try:
        number = float(value)
    except (OverflowError, ValueError):
        return False
    return math.isfinite(number)


def has_non_finite_number(value):
    if type(value) is int or type(value) is float:
        return not is_finite_number(value)
    if isinstance(value, dict):
        return any(has_non_finite_number(item) for item in value.values())
    if isinstance(value, list | tuple):
        return any(has_non_finite_number(item) for item in value)
    return False


data = nested(100_000)
compare(
    "search for a non-finite number among 100,000 scalars",
    lambda: rudhaven._has_non_finite_number(data),
    lambda: has_non_finite_number(data),
    target=10,
)
