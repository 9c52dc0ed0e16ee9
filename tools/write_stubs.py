"""Writes a .pyi file for each compiled module: what editors and type checkers know of it.

Arguments: the package's folder to write into; the two folders that the package is made of, its
compiled modules and the others; and the names of the compiled modules.
"""

import re
import shutil
import sys
from dataclasses import MISSING, fields, is_dataclass
from enum import Enum
from importlib import import_module
from inspect import signature
from pathlib import Path
from tempfile import TemporaryDirectory
from types import GenericAlias, ModuleType
from typing import TypeVar

# The names by which the interpreter calls its types, and what classes are made with.
HEAD = """\
from dataclasses import dataclass
from enum import Enum
from types import MappingProxyType as mappingproxy, ModuleType as module
from typing import Any, Protocol, TypeVar
"""


class Unquoted(str):
    __repr__ = str.__str__


def public_first(names) -> list:
    return sorted(names.items(), key=lambda item: item[0].startswith("_"))


def is_function(value) -> bool:
    return callable(value) and hasattr(type(value), "__signature__")


def function_text(name: str, function) -> str:
    declared = signature(function)
    parameters = []
    for parameter in declared.parameters.values():
        if isinstance(parameter.annotation, str):
            parameter = parameter.replace(annotation=Unquoted(parameter.annotation))
        if repr(parameter.default).startswith("<") and parameter.default is not parameter.empty:
            parameter = parameter.replace(default=Unquoted("..."))
        parameters.append(parameter)
    returns = declared.return_annotation
    if returns is declared.empty:
        returns = "None" if name == "__init__" else "Any"
    declared = declared.replace(parameters=parameters, return_annotation=Unquoted(returns))
    told = re.sub(r"^[\w.]+\(.*\n?", "", function.__doc__)  # without the declaration
    return f"def {name}{declared}: {repr(told) if told else '...'}"


def class_text(cls: type) -> str:
    lines = [f"class {cls.__name__}({', '.join(base.__name__ for base in cls.__bases__)}):"]
    if cls.__doc__ and not cls.__doc__.startswith(f"{cls.__name__}("):
        lines.append(repr(cls.__doc__))
    if is_dataclass(cls):
        lines[0] = f"@dataclass(frozen={cls.__dataclass_params__.frozen})\n{lines[0]}"
        for field in fields(cls):
            required = field.default is MISSING and field.default_factory is MISSING
            lines.append(f"{field.name}: {field.type}{'' if required else ' = ...'}")
    elif issubclass(cls, Enum):
        lines += [f"{member.name} = {member.value!r}" for member in cls]
    elif is_function(vars(cls).get("__init__")) and "__getattr__" not in vars(cls):
        lines.append("def __getattr__(self, name: str) -> Any: ...")  # what __init__ sets
    for name, member in public_first(vars(cls)):
        if isinstance(member, property):
            lines += ["@property", function_text(name, member.fget)]
        elif isinstance(member, classmethod) and is_function(member.__func__):
            lines += ["@classmethod", function_text(name, member.__func__)]
        elif is_function(member):
            lines.append(function_text(name, member))
    return "\n    ".join(lines)


def value_text(name: str, value) -> str:
    if isinstance(value, GenericAlias):
        return f"{name} = {value}"
    if isinstance(value, TypeVar):
        return f"{name} = TypeVar({name!r}, bound={value.__bound__.__name__})"
    kind = type(value)
    known = value is not None and kind.__module__ == "builtins"
    return f"{name}: {kind.__name__ if known else 'Any'}"


def stub_text(module: ModuleType) -> str:
    own, imported = [], {}
    if hasattr(module, "__all__"):
        own.append(f"__all__ = {list(module.__all__)}")
    for name, value in public_first(vars(module)):
        home = getattr(value, "__module__", None)
        if name.startswith("__"):
            continue
        if isinstance(value, ModuleType):
            package, _, module_name = value.__name__.rpartition(".")
            source = f"from {package} " if package else ""
            imported[name] = f"{source}import {module_name} as {name}"
        elif isinstance(value, GenericAlias | TypeVar) or not hasattr(value, "__name__"):
            own.append(value_text(name, value))
        elif home == "builtins":
            own.append(f"{name} = {value.__name__}")
        elif home != module.__name__:
            imported[name] = f"from {home} import {value.__name__} as {name}"
        elif isinstance(value, type):
            own.append(class_text(value))
        else:
            own.append(function_text(name, value))
    text = "\n".join(own)
    told = [
        line
        for name, line in imported.items()
        if not name.startswith("_") or re.search(rf"\b{name}\b", text)
    ]
    return "\n".join([HEAD, *told, text, ""])


def main(target: str, compiled: str, others: str, *names: str) -> None:
    Path(target).mkdir(parents=True)
    with TemporaryDirectory(dir=target) as root:  # some machines let nothing be loaded from /tmp
        for folder in (others, compiled):
            shutil.copytree(folder, Path(root, "quillmere"), dirs_exist_ok=True)
        sys.path.insert(0, root)
        for name in names:
            stub = Path(target, *name.split(".")).with_suffix(".pyi")
            stub.parent.mkdir(parents=True, exist_ok=True)
            stub.write_text(stub_text(import_module(f"quillmere.{name}")))
    Path(target, "py.typed").write_text("partial\n")  # the rest of the package tells its own types


main(*sys.argv[1:])
