"""Evaluated signals: how they read, and which are worth showing."""

from collections.abc import Iterable, Iterator
from dataclasses import dataclass

from quillmere.__main__ import visible


@dataclass(frozen=True)
class Signal:
    """Its Sharpe ratios are those over the minutes that rank it, and over those after them."""

    graph: dict
    sharpe: float
    unseen_sharpe: float


def formula(node: dict) -> str:
    name = visible(str(node["node"]))
    if node["type"] == "rotation":
        return f"{name}({', '.join(map(formula, node['children']))})"
    return name


def names(node: dict, kind: str) -> Iterator[str]:
    """The rotations or the features of a graph, repeated as they stand in it."""
    if node["type"] == kind:
        yield node["node"]
    for child in node.get("children", ()):
        yield from names(child, kind)


def _shortest_first(signal: Signal) -> tuple[int, str]:
    text = formula(signal.graph)
    return len(text), text


def best(signals: Iterable[Signal], count: int = 10) -> list[Signal]:
    """The highest Sharpe first. Of signals that come to the same, the shortest formula stays."""
    distinct = {}
    for signal in sorted(signals, key=_shortest_first):
        result = round(signal.sharpe, 1), round(signal.unseen_sharpe, 1)
        distinct.setdefault(result, signal)
    return sorted(distinct.values(), key=lambda signal: -signal.sharpe)[:count]
