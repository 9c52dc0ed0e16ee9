"""Compiled code looks its module's names up where it needs them. Those that stand there in so many
words, as the classes of rare errors do, can be told to be missing before that."""

import re
from importlib import import_module
from pathlib import Path

from test_annotations import MODULES

SOURCES = Path(__file__).parents[1] / "src" / "quillmere"
LATE_NAME = re.compile(r'\b(?:(?:bound|fail)\(|(?:Global|Constant<[\w: ]+>) \w+\{)"(\w+)"')


def test_names_that_are_looked_up_late_are_there():
    looked_up = {
        (f"quillmere.{name}", found)
        for name in MODULES
        for source in (".cpp", "/**/*.?pp")
        for file in SOURCES.glob(name.replace(".", "/") + source)
        for found in LATE_NAME.findall(file.read_text())
    }
    assert looked_up
    assert [late for late in looked_up if not hasattr(import_module(late[0]), late[1])] == []
