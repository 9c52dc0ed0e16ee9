"""Evaluated signals: how they read, and which are worth showing."""

from collections.abc import Iterable, Iterator
from dataclasses import dataclass

from .backtester import Stats


@dataclass(frozen=True)
class Signal:
    graph: dict
    stats: Stats


def formula(node: dict) -> str:
    if node["type"] == "rotation":
        return f"{node['node']}({', '.join(map(formula, node['children']))})"
    return str(node["node"])


def names(node: dict, kind: str) -> Iterator[str]:
    """The rotations or the features of a graph, repeated as they stand in it."""
    if node["type"] == kind:
        yield node["node"]
    for child in node.get("children", ()):
        yield from names(child, kind)


def best(signals: Iterable[Signal], count: int = 10) -> list[Signal]:
    """The highest Sharpe first. Of signals that come to the same, the shortest formula stays."""
    distinct = {}
    for signal in sorted(signals, key=lambda signal: len(formula(signal.graph))):
        result = round(signal.stats.sharpe, 1), round(signal.stats.unseen_sharpe, 1)
        distinct.setdefault(result, signal)
    return sorted(distinct.values(), key=lambda signal: -signal.stats.sharpe)[:count]
