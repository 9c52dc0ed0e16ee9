"""Annotations are texts; tools resolve them by the names of the module, or read its .pyi file."""

import importlib
import os
import re
import subprocess
import sys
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


@pytest.mark.skipif(
    "libasan" in os.environ.get("LD_PRELOAD", ""), reason="sanitized modules bring no .pyi files"
)
def test_a_strict_check_finds_the_one_mistake(tmp_path):
    readme = Path(__file__).parents[1].joinpath("README.md").read_text()
    example = re.search("```python\n(.*?)```", readme, re.DOTALL)[1]
    mistaken = example.replace("timeout_seconds=10.0", 'timeout_seconds="10"')
    (tmp_path / "example.py").write_text(example)
    (tmp_path / "mistaken.py").write_text(mistaken)
    uses = [
        f"import quillmere.{name}\nquillmere.{name}.{known}"
        for name in MODULES
        for known, value in vars(importlib.import_module(f"quillmere.{name}")).items()
        if not known.startswith("_")
        and str(getattr(value, "__module__", "")).startswith("quillmere.")
    ]
    (tmp_path / "every_name.py").write_text("\n".join(uses))
    # Not all of our functions have annotations; the rest of the files is checked as strictly.
    (tmp_path / "mypy.ini").write_text("""
        [mypy]
        strict = True
        [mypy-quillmere.*]
        disable_error_code = no-untyped-def, type-arg
    """)
    checked = ["example", "mistaken", "every_name", *(f"quillmere.{name}" for name in MODULES)]
    command = [sys.executable, "-m", "mypy", *(f"-m{name}" for name in checked)]
    found = subprocess.run(command, cwd=tmp_path, capture_output=True, text=True)
    mistake, summary = found.stdout.splitlines()
    assert mistake.startswith("mistaken.py:") and '"timeout_seconds"' in mistake
    assert summary == f"Found 1 error in 1 file (checked {len(checked)} source files)"
