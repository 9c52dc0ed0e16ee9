"""What a retained row holds, and what a record refuses."""

import math
from types import SimpleNamespace

import pytest
from contributor_store import event

from quillmere.persistence import doskavel

NO_OBJECT = ValueError("retained contributor source must decode to an object")
NO_ARRAY = ValueError("retained contributor source must decode to an array")


@pytest.mark.parametrize(
    ("stored", "value", "as_object", "as_list"),
    [
        (None, None, None, None),
        ("", None, None, None),
        ("null", None, None, None),
        ('{"a": 1, "a": 2}', {"a": 2}, {"a": 2}, NO_ARRAY),
        ("[1]", [1], NO_OBJECT, [1]),
        ({"a": 1}, {"a": 1}, {"a": 1}, NO_ARRAY),
        ((1,), "(1,)", NO_OBJECT, NO_ARRAY),
        ("  ", "  ", NO_OBJECT, NO_ARRAY),
        ("abc", "abc", NO_OBJECT, NO_ARRAY),
        (2.5, 2.5, NO_OBJECT, NO_ARRAY),
        (True, "True", NO_OBJECT, NO_ARRAY),
        (b"{}", "b'{}'", NO_OBJECT, NO_ARRAY),
    ],
)
def test_json_columns(stored, value, as_object, as_list):
    assert doskavel._json_value(stored) == value
    for read, expected in (
        (doskavel._json_object, as_object or NO_OBJECT),
        (doskavel._nullable_json_object, as_object),
        (doskavel._nullable_json_list, as_list),
    ):
        if isinstance(expected, ValueError):
            with pytest.raises(ValueError, match=str(expected)):
                read(stored)
        else:
            assert read(stored) == expected


def test_json_may_hold_what_is_no_number():
    assert math.isnan(doskavel._json_object('{"a": NaN}')["a"])


def test_columns_are_read_by_name_or_position():
    assert doskavel._row_get({"id": 7}, "id", 0) == 7
    assert doskavel._row_get((7,), "id", 0) == 7
    for row in ((7,), {"key": 7}):
        with pytest.raises(KeyError, match="id"):
            doskavel._row_get(row, "id")


MADE = event("r")
TIME = "2026-01-01T00:00:00.000000Z"


def described(text):
    return SimpleNamespace(metadata_bytes=text)


@pytest.mark.parametrize(
    ("changed", "error", "message"),
    [
        ({"source_sort_key": ""}, ValueError, "source_sort_key must not be empty"),
        ({"source_record_id": None}, ValueError, "source_record_id must not be empty"),
        ({"source_mutation": None}, TypeError, "source_mutation must be callable"),
        ({"prepared_events": ()}, ValueError, "prepared_events must not be empty"),
        ({"prepared_events": (described("{}"),)}, TypeError, "must expose metadata_bytes"),
        ({"prepared_events": (None,)}, TypeError, "must expose metadata_bytes"),
        ({"prepared_events": (MADE, event("s"))}, ValueError, "source identity is unstable"),
        ({"prepared_events": (MADE,), "occurred_at_utc": "x"}, ValueError, "preserve occurred_at"),
    ],
)
def test_a_record_refuses_events_of_another_row(changed, error, message):
    sound = {
        "source_sort_key": "r",
        "source_record_id": "r",
        "occurred_at_utc": TIME,
        "source_mutation": print,
        "prepared_events": (
            MADE,
            described(f'{{"evaluation_id":"r","occurred_at_utc":"{TIME}"}}'.encode()),
        ),
    }
    doskavel.ContributorBackfillRecord(**sound)
    with pytest.raises(error, match=message):
        doskavel.ContributorBackfillRecord(**sound | changed)
