"""Annotations are texts; tools resolve them by the names of the module."""

import importlib
import typing
from pathlib import Path

import pytest

import quillmere

MODULES = sorted(
    ".".join([*path.relative_to(root).parts[:-1], path.name.partition(".")[0]])
    for root in map(Path, quillmere.__path__)
    for path in root.rglob("*.so")
)


@pytest.mark.parametrize("name", MODULES)
def test_annotations_name_what_the_module_knows(name):
    module = importlib.import_module(f"quillmere.{name}")
    own = [
        thing
        for thing in vars(module).values()
        if getattr(thing, "__module__", "") == module.__name__
    ]
    for thing in own:
        for part in [thing, *(vars(thing).values() if isinstance(thing, type) else [])]:
            part = getattr(part, "fget", None) or getattr(part, "__func__", part)
            if isinstance(getattr(part, "__annotations__", None), dict):
                typing.get_type_hints(part)
