"""Compiled code looks names up in its module when it needs them; a missing one would show late."""

import importlib
import re
from pathlib import Path

import pytest
from test_annotations import MODULES

SOURCES = Path(__file__).parents[1] / "src" / "quillmere"
DECLARED = re.compile(
    r'\b(?:Global|Record|(?:Constant|Function)(?:<[^;{]*?>)?)\s+\w+\s*\{\s*"(\w+)'
)
# `bound`, and what hands a name on to it.
LOOKED_UP = re.compile(r"\b(?:bound|check_plainly|current|fail|seconds)[(<]([^()]*)")


@pytest.mark.parametrize("name", MODULES)
def test_what_a_module_looks_up_later_is_there(name):
    place = SOURCES / name.replace(".", "/")
    files = [*place.rglob("*.?pp")] or [place.with_suffix(".cpp")]
    source = "\n".join(file.read_text() for file in files)
    names = set(DECLARED.findall(source))
    for arguments in LOOKED_UP.findall(source):
        names.update(re.findall(r'"(\w+)"(?:_n|>)', arguments))
    assert names
    assert names - vars(importlib.import_module(f"quillmere.{name}")).keys() == set()
