"""Checks of documents from outside; each names what it refuses."""

from collections.abc import Mapping
from typing import Any


def require_exact_mapping_keys(value: Mapping[str, Any], *, expected: frozenset, name: str) -> None:
    if set(value) != expected:
        raise ValueError(f"{name} must have exactly the keys {', '.join(sorted(expected))}")


def require_exact_revision(value: Any, *, expected: int, name: str) -> None:
    if type(value) is not type(expected) or value != expected:
        raise ValueError(f"{name} must be {expected!r}, not {value!r}")


def require_nonempty_string(value: Any, *, name: str) -> str:
    if not isinstance(value, str):
        raise TypeError(f"{name} must be a string")
    if not value.strip():
        raise ValueError(f"{name} must not be empty")
    return value
