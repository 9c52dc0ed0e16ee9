"""Judges a signal by trading it against the rest of the market, minute by minute."""

from dataclasses import dataclass

import numpy as np

from .market import MINUTES_PER_DAY, Market, is_taken_by
from .rotations import ROTATIONS, Rotation

SEEN_SHARE = 0.7
_MINUTES_PER_YEAR = 252 * MINUTES_PER_DAY


@dataclass(frozen=True)
class Stats:
    """Annualised Sharpe ratios, over the minutes that rank a signal and over those after them."""

    sharpe: float
    unseen_sharpe: float


class Registry:
    """The functions that the backtester can run."""

    def has(self, name: str) -> bool:
        return name in ROTATIONS

    def get_entry(self, name: str) -> Rotation:
        return ROTATIONS[name]


class Backtester:
    def __init__(self, market: Market):
        self.registry = Registry()
        self._market = market

    def run_backtest(self, graph: dict) -> Stats:
        """Buys what the signal puts above its mean over all assets, and sells the rest."""
        signal = self._evaluate(graph)
        positions = signal - signal.mean(axis=1, keepdims=True)
        size = np.abs(positions).sum(axis=1)
        profit = (positions[:-1] * self._market.returns[1:]).sum(axis=1)
        profit = np.divide(profit, size[:-1], out=np.zeros_like(profit), where=size[:-1] > 1e-12)
        seen = int(len(profit) * SEEN_SHARE)
        return Stats(_sharpe(profit[:seen]), _sharpe(profit[seen:]))

    def validate_graph(self, node: dict) -> None:
        """Raises ValueError for a graph with children that their function does not take."""
        if node["type"] == "feature":
            return
        function = self.registry.get_entry(node["node"])
        parameters = function.param_schema.values()
        if len(node["children"]) != len(parameters):
            raise ValueError(f"{function.name} takes {len(parameters)} children")
        for child, parameter in zip(node["children"], parameters, strict=True):
            if parameter["type"] != "data":
                if child != {"type": parameter["type"], "node": parameter["default"]}:
                    raise ValueError(f"{function.name} does not take the value {child}")
            elif child["type"] not in ("rotation", "feature"):
                raise ValueError(f"{function.name} takes data, not the value {child}")
            elif child["type"] == "feature" and not is_taken_by(function.family, child["node"]):
                raise ValueError(f"{function.name} does not take {child['node']}")
            else:
                self.validate_graph(child)

    def _evaluate(self, node: dict) -> np.ndarray:
        if node["type"] == "feature":
            return self._market.features[node["node"]]
        if node["type"] == "rotation":
            function = self.registry.get_entry(node["node"]).factory
            return function(*(self._evaluate(child) for child in node["children"]))
        return node["node"]


def _sharpe(profit: np.ndarray) -> float:
    deviation = profit.std()
    if deviation == 0.0:
        return 0.0
    return float(profit.mean() / deviation * np.sqrt(_MINUTES_PER_YEAR))
