import math
from decimal import Decimal

import pytest

from quillmere.simulation import rudhaven

NAN, INFINITY, HUGE = math.nan, math.inf, 10**400


def test_finite_numbers():
    class Half(float):
        pass

    finite = [1, -0.0, 1.5, HUGE, True, NAN, INFINITY, Half(0.5), "1", None]
    assert [rudhaven._is_finite_number(value) for value in finite] == [True] * 3 + [False] * 7


@pytest.mark.parametrize(
    ("value", "answer"),
    [
        ({"a": [1, {"b": NAN}]}, True),
        ((HUGE,), True),
        ({NAN: 1}, False),
        ([True, "nan", {NAN}, None], False),
    ],
)
def test_non_finite_numbers_are_found(value, answer):
    assert rudhaven._has_non_finite_number(value) is answer


@pytest.mark.parametrize(
    ("value", "answer"),
    [
        ({"is_mi": 1}, True),
        ([{"x": 0}, {"x": ({"is_mi_values": 0},)}], True),
        ({"is_pnl_mi": "is_mi", 1: 2}, False),
    ],
)
def test_disallowed_fields_are_found(value, answer):
    assert rudhaven._has_disallowed_rudhaven_field(value) is answer


def test_coercion():
    coerce = rudhaven._coerce_rudhaven_value
    assert [coerce(v) for v in ("Infinity", "-Infinity", 3)] == [INFINITY, -INFINITY, 3.0]
    for refused in (True, "inf", " Infinity", "3", NAN, None, Decimal(1), HUGE):
        with pytest.raises(
            ValueError, match="^is_pnl_mi must be a scalar number or Infinity$"
        ) as e:
            coerce(refused)
        assert isinstance(e.value.__cause__, OverflowError) is (refused is HUGE)


@pytest.mark.parametrize(
    "search", [rudhaven._has_non_finite_number, rudhaven._has_disallowed_rudhaven_field]
)
def test_a_value_that_holds_itself_ends_in_an_error(search):
    loop = []
    loop.append({"x": loop})
    with pytest.raises(RecursionError):
        search(loop)
