"""Era limits, node budget, features by family, and the surface of the module."""

from types import SimpleNamespace

import pytest

from quillmere.search_templates import _engine, _sandbox
from quillmere.search_templates import _vostrahel as support


def test_module_is_closed_to_sandboxed_code_and_shared_by_the_engine():
    assert "quillmere.search_templates._vostrahel" in _sandbox._forbidden_import_modules
    shared = [name for name in vars(_engine) if name.startswith(("_halvaric", "_signal"))]
    assert shared
    assert all(getattr(_engine, name) is getattr(support, name) for name in shared)


@pytest.mark.parametrize(
    ("read", "value", "expected"),
    [
        ("float", " 2.5 ", 2.5),
        ("float", "nan", "default"),
        ("float", 10**400, "default"),
        ("float", True, 1.0),
        ("int", True, "default"),
        ("int", -3.9, -3),
        ("int", "12", 12),
        ("int", "1.5", "default"),
        ("int", float("inf"), "default"),
        ("positive_int", 0, "default"),
        ("positive_int", 7, 7),
    ],
)
def test_loose_values_are_read_as_numbers(read, value, expected):
    assert getattr(support, f"_halvaric_{read}")(value, "default") == expected


def test_window_limit_is_the_share_of_one_level():
    old, new = (
        SimpleNamespace(buffer_duration_minutes=None),
        SimpleNamespace(buffer_duration_minutes=390.5),
    )
    ctx = SimpleNamespace(era_config=old, _era_config=new)
    assert [support._halvaric_window_limit(ctx, depth) for depth in (4, 500, 0, True, "x")] == [
        97,
        1,
        390,
        390,
        390,
    ]


def spec(name, inputs, values):
    return {"name": name, "data_params": [{}] * inputs, "config_children": [{}] * values}


def test_depth_is_the_deepest_whose_worst_case_fits(caplog):
    specs = [spec("two", 2, 0), spec("value", 1, 1)]
    counts = [support._halvaric_worst_case_node_count(specs, depth, 25) for depth in range(6)]
    assert counts == [1, 1, 4, 10, 22, 26]
    deepest = support._halvaric_max_depth_within_node_budget
    assert [deepest(specs, 6, budget) for budget in (1, 3, 4, 25)] == [1, 1, 2, 4]
    assert deepest([], 6, 25) == 1
    assert deepest(specs[:1], 100, 2**70) == 70  # 2**70 - 1 nodes
    assert support._halvaric_worst_case_node_count(specs[:1], 70, 2**63) == 2**63 + 1
    assert deepest([spec("flat", 1, 0)], 500, 10**6) == 128
    assert support._halvaric_rotations_within_node_budget([*specs, spec("wide", 3, 0), {}], 3) == [
        *specs,
        {},
    ]
    (record,) = caplog.records
    assert record.args[3:] == ("wide", "minimum node count 4 exceeds node budget 3")


def test_features_are_grouped_under_the_families_that_take_them(caplog):
    entries = [
        {"name": "A"},
        5,
        {"name": ""},
        {"name": "B", "rotation_families": ("T", "", 7, "T")},
    ]
    specs = support._halvaric_feature_specs(entries)
    assert specs == [
        {"name": "A", "feature_family": "", "feature_subfamily": "", "rotation_families": []},
        {
            "name": "B",
            "feature_family": "",
            "feature_subfamily": "",
            "rotation_families": ["T", "T"],
        },
    ]
    assert [record.args[3] for record in caplog.records] == ["<feature_entry>", "<missing_name>"]
    names = support._halvaric_feature_names_by_rotation_family(specs)
    anything = support._halvaric_any_feature_family()
    assert list(names.items()) == [("T", ["B", "B"]), (anything, ["A", "B"])]
    assert support._halvaric_leaf_safe_rotations([{}], names) == [{}]
    assert support._halvaric_leaf_safe_rotations([{}], {}) == []
