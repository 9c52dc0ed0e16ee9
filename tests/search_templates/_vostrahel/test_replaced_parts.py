"""What a replaced function is given, and what becomes of its answer."""

from types import SimpleNamespace

import pytest
from stand_ins import stand_in

from quillmere.search_templates import _vostrahel as support

ROTATION = {"name": "f", "function_type": "rotation"}
CONTEXT = SimpleNamespace(
    vocabulary={"functions": []},
    era_config=SimpleNamespace(max_depth=3, buffer_duration_minutes=9, max_node_count=4),
)
LABELS = ("t", "s", "g")
ROWS = SimpleNamespace(rows=[{"name": "f"}, SimpleNamespace(group_key=(["f"], []), windows=[1])])

CASES = {
    "a refused rotation is logged before it gets its verdict": (
        {
            "_halvaric_rotation_schema": {"safe": False},
            "_halvaric_log_exclusion": None,
            "_halvaric_unsafe_function_reason": "verdict",
        },
        lambda: support._halvaric_function_safety([ROTATION], True),
        ([], {"f": "verdict"}),
        [
            f"_halvaric_rotation_schema({ROTATION}, None, None)",
            "_halvaric_log_exclusion('unsupported rotation metadata', 'f', None)",
            "_halvaric_unsafe_function_reason('rotation', None, None)",
        ],
    ),
    "and so is a function that is no rotation": (
        {"_halvaric_log_exclusion": None, "_halvaric_unsafe_function_reason": "verdict"},
        lambda: support._halvaric_function_safety([{"name": "f"}], True),
        ([], {"f": "verdict"}),
        [
            "_halvaric_log_exclusion('function_type=None is not rotation', 'f', None)",
            "_halvaric_unsafe_function_reason(None, None, None)",
        ],
    ),
    "a reason does without its template": (
        {"_signal_generation_context": LABELS},
        lambda: support._halvaric_unsafe_function_reason("rotation", "why"),
        "why",
        ["_signal_generation_context(None)"],
    ),
    "the report judges without a log": (
        {"_halvaric_function_safety": ([], {"f": "why"})},
        lambda: support.analyze_halvaric(CONTEXT)["unsafe_functions"],
        {"f": "why"},
        ["_halvaric_function_safety([], False, 3, 4, None)"],
    ),
    "a list is copied from its top": (
        {"_halvaric_plain_config_value": [2]},
        lambda: support._halvaric_config_child("f", {"type": "list", "default": [1]}),
        ({"type": "list", "node": [2]}, None),
        ["_halvaric_plain_config_value([1])"],
    ),
    "labels are named": (
        {"_signal_generation_log_context": {"template": 1, "stage": 2, "generator": 3}},
        lambda: (support._signal_generation_safe_rotations([]), support._halvaric_log_context()),
        ([], (1, 2, 3)),
        [
            "_signal_generation_log_context(None, template_name='signal_generation', "
            "stage='fresh_candidates', generator='signal_generation')",
            "_signal_generation_log_context(None, template_name='halvaric', "
            "stage='fresh_candidates', generator='halvaric_graphs')",
        ],
    ),
    "a missing rate is a real number": (
        {"_halvaric_float": "rate"},
        lambda: list(support._halvaric_analytics_entries(ROWS)),
        [(1, ["f"], [], "rate", 0)] * 2,
        ["_halvaric_float(0.0, 0.0)"] * 2,
    ),
    "rates are kept as they are read": (
        {"_halvaric_safe_yield_rate": "rate", "_halvaric_float": "share"},
        lambda: support._halvaric_weight_entry({}, {}, "f"),
        {
            "yield_rate": "rate",
            "failure_rate": "share",
            "evaluation_count": 0,
            "cold_weight": "share",
            "warm_weight": "share",
            "warm_delta": "share",
        },
        None,
    ),
}


@pytest.mark.parametrize(("names", "act", "answer", "calls"), CASES.values(), ids=CASES)
def test_replaced_functions(monkeypatch, names, act, answer, calls):
    noted = stand_in(monkeypatch, support, **names)
    assert act() == answer
    assert calls is None or noted() == calls
