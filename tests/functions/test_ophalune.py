import math

import pytest

from quillmere.functions.evaluation_pipeline import ophalune


def test_the_registry_is_consistent():
    sizes = {"rotation": 14, "aggregation": 11, "reduction": 15, "filtration": 8}
    for function_type, size in sizes.items():
        checks = ophalune.get_ophalune_entries(function_type)
        assert [number for number, _ in checks] == list(range(1, size + 1))
        assert ophalune.get_check_names(function_type) == tuple(name for _, name in checks)
    aliases = ophalune.get_historical_check_alias_map()
    assert len(aliases) == 12
    for (function_type, historical), canonical in aliases.items():
        names = ophalune.get_check_names(function_type)
        assert canonical in names and historical not in names


def test_callers_own_what_they_get():
    ophalune.get_check_key_map("filtration").clear()
    assert ophalune.get_check_key_map("filtration")[4] == "determinism"
    assert ophalune.get_check_key_map("Rotation") == {}
    assert ophalune.get_ophalune_entries("") == ophalune.get_check_names("feature") == ()


@pytest.mark.parametrize(
    ("check", "outputs", "status", "evidence"),
    [
        ("determinism", {"other": 1}, "pass", {"outputs_match": True}),
        ("determinism", {"first_output": 1, "second_output": 2}, "fail", {"outputs_match": False}),
        (
            "determinism",
            {"first_output": math.nan, "second_output": math.nan},
            "fail",
            {"outputs_match": False},
        ),
        ("parallel_safety", {}, "pass", {"results_match": True, "thread_count": 0}),
        (
            "parallel_safety",
            {"thread_results": iter([1, 1, 2, 1])},
            "fail",
            {"results_match": False, "thread_count": 4},
        ),
        (
            "parallel_safety",
            {"thread_results": [math.nan]},
            "fail",
            {"results_match": False, "thread_count": 1},
        ),
    ],
)
def test_shared_checks(check, outputs, status, evidence):
    body = ophalune.get_shared_check_body_map()["filtration", check]
    assert body(**outputs) == ophalune.SharedCheckResult(status, evidence)
    with pytest.raises(TypeError):
        body(1)
