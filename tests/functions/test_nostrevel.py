from types import MappingProxyType

import pytest

from quillmere.functions import nostrevel

RETIRED = ["rotation_0a1b2c", "filtration_ABCDEF", "transform_x_runtime_FFFFFF"]
CURRENT = [
    "Rotation_0a1b2c",
    "rotation_0a1b2",
    "rotation_0a1b2c_x",
    "rotation_0a1b2g",
    "feature_0a1b2c",
    "runtime_transform_0a1b2c",
    "volume_Runtime_transform_0a1b2c",
    "rotation",
    7,
]


def test_tokens():
    for name in ("is_retired_public_function_token_name", "is_retired_function_token_name"):
        retired = getattr(nostrevel, name)
        assert [token for token in RETIRED + CURRENT if retired(token)] == RETIRED
    assert nostrevel.is_retired_runtime_transform_token_name(RETIRED[2])
    assert not nostrevel.is_retired_runtime_transform_token_name(RETIRED[0])


@pytest.mark.parametrize(
    ("path", "source", "suffix", "package"),
    [
        ("src.functions.rotations.virtualization.runtime_transform", True, True, False),
        ("a.functions.rotations.virtualization.runtime_transform.__init__", False, True, False),
        ("rotations.virtualization.runtime_transform", False, False, False),
        ("src.functions.transforms.__init__", False, False, True),
        ("src.functions.transforms.__init__.__init__", False, False, False),
        ("src.functions.transforms.x", False, False, False),
        (None, False, False, False),
    ],
)
def test_module_paths(path, source, suffix, package):
    assert nostrevel.is_retired_source_runtime_transform_module(path) is source
    assert nostrevel.is_retired_runtime_transform_module_path(path) is suffix
    assert nostrevel.is_retired_transform_package_module_path(path) is package


@pytest.mark.parametrize(
    ("value", "answer"),
    [
        ({RETIRED[0]: 1}, True),
        ([(MappingProxyType({"x": {RETIRED[1]}}),)], True),
        ([RETIRED[0].encode(), iter(RETIRED), f"see {RETIRED[0]}"], False),
        ([], False),
    ],
)
def test_a_search_reports_one_event(monkeypatch, value, answer):
    events = []
    for log in ("log_library_surface_event", "log_library_surface_events"):
        monkeypatch.setattr(nostrevel, log, lambda *a, **k: events.append((a, k)))
    assert nostrevel.contains_retired_function_token(value) is answer
    assert nostrevel.contains_retired_function_token(value, 1) is answer
    event = "error" if answer else nostrevel.LIBRARY_SURFACE_SUCCESS_EVENTS
    labels = {"sub_service": "obfuscation", "component": "tokens"}
    assert events == [
        (("Obfuscation", event), {**labels, "metadata": {"retired_token": answer}}),
    ]
