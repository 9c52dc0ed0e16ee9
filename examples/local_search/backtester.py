"""Judges a signal by trading it against the rest of the market, minute by minute."""

import math
from dataclasses import dataclass, replace

import numpy as np

from quillmere.search_templates import _engine, _threshold_gates
from quillmere.simulation import calderun

from .market import Market, as_bars, is_taken_by
from .rotations import ROTATIONS, Rotation, relative

# From the minute whose end a signal knows to the first that it earns. Between them lies one to trade
# in: nobody gets the very prices that the signal was computed from.
LAG = 2
SEEN_SHARE = 0.7
ROUNDING = 1e-12  # the share of a figure that a difference has to exceed, or it may be nothing else
COLUMNS = ["profit"]
_THRESHOLDS = {*_threshold_gates._GATES, "is_pnl_mi_threshold"}  # the last is one of the pool


@dataclass(frozen=True)
class Stats:
    """What one backtest measured, over the minutes that rank a signal unless it says otherwise.

    Sharpe ratios are annualised, and before trading costs. The other figures are means over the
    minutes, of positions whose sizes add up to one.
    """

    sharpe: float
    unseen_sharpe: float  # over the minutes after those
    correlation: float  # of the profit with the mean return of the market
    turnover: float
    max_weight: float
    delta_exposure: float
    abs_weight_sum_mean: float
    returns: float  # all profit together
    drawdown: float  # the most that was lost after a peak
    row_count: int
    columns: dict[str, dict]  # `calderun.build_matrix_column_inventory` counts what is in them
    passed: bool = True  # the gates

    def __post_init__(self):
        for name, value in vars(self).items():
            if isinstance(value, np.generic):  # the record keeps only Python's own numbers
                object.__setattr__(self, name, value.item())
        for name in calderun._CORE_BACKTEST_STATS_FIELDS:
            if not math.isfinite(value := getattr(self, name)):
                raise ValueError(f"the {name} is {value}")
        counted = calderun.build_column_inventory(COLUMNS, self.columns)["columns"]
        if missing := [name for name in COLUMNS if "blocker" in counted[name]]:
            raise ValueError(f"the columns lack {', '.join(missing)}")

    @property
    def quality_score(self) -> float:
        return self.sharpe


class Registry:
    """The functions that the backtester can run."""

    def has(self, name: str) -> bool:
        return name in ROTATIONS

    def get_entry(self, name: str) -> Rotation:
        return ROTATIONS[name]


class Backtester:
    """Neutral positions are long what the signal puts above its mean over all assets, and short the
    rest; others are long what is above zero.
    """

    def __init__(self, market: Market, *, neutral: bool = True, thresholds: dict | None = None):
        for name, value in (thresholds or {}).items():
            if name not in _THRESHOLDS:
                raise ValueError(
                    f"no gate has a {name}; there are {', '.join(sorted(_THRESHOLDS))}"
                )
            if not math.isfinite(value):
                raise ValueError(f"the {name} is {value}")
        # From now on the allocator keeps what is freed: the system would need longer to hand out the
        # memory of a graph anew than the graph takes.
        np.empty(4_000_000)
        self.registry = Registry()
        self.thresholds = thresholds and {name: float(at) for name, at in thresholds.items()}
        self.market = market
        self._neutral = neutral

    def run_backtest(self, graph: dict) -> Stats:
        positions = self._positions(graph)[:-LAG]
        returns = self.market.returns[LAG:]
        profit = self.profit(positions, returns)
        seen = int(len(profit) * SEEN_SHARE)
        positions = positions[:seen]
        sizes = np.abs(positions)
        wealth = profit[:seen].cumsum()
        inventory = calderun.build_matrix_column_inventory(profit[:seen, np.newaxis], COLUMNS)
        stats = Stats(
            sharpe=_sharpe(profit[:seen], self.market.rows_per_year),
            unseen_sharpe=_sharpe(profit[seen:], self.market.rows_per_year),
            correlation=_correlation(profit[:seen], returns[:seen].mean(axis=1)),
            turnover=float(np.abs(np.diff(positions, axis=0)).sum(axis=1).mean()),
            max_weight=float(sizes.max(axis=1).mean()),
            delta_exposure=float(positions.sum(axis=1).mean()),
            abs_weight_sum_mean=float(sizes.sum(axis=1).mean()),
            returns=float(wealth[-1]),
            drawdown=float((np.maximum.accumulate(wealth) - wealth).max()),
            row_count=seen,
            columns=inventory["columns"],
        )
        return replace(stats, passed=not broken_gates(stats, self.thresholds))

    def profit(self, positions: np.ndarray, returns: np.ndarray) -> np.ndarray:
        """What each minute earns: the place for other rules of trading, such as costs."""
        return (positions * returns).sum(axis=1)

    def validate_graph(self, node: dict) -> None:
        """Raises ValueError for a graph that cannot be run, or that nobody would draw."""
        if node["type"] == "feature":
            if node["node"] not in self.market.features:
                raise ValueError(f"the market has no {node['node']}")
            return
        if not self.registry.has(node["node"]):
            raise ValueError(f"there is no function {node['node']}")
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

    def _positions(self, graph: dict) -> np.ndarray:
        signal = self._evaluate(graph)
        rounding = ROUNDING * np.abs(signal).sum(axis=1, keepdims=True)
        if self._neutral:
            if signal.shape[1] == 1:
                raise ValueError("positions in one asset are never neutral: give neutral=False")
            signal = relative(signal)
        size = np.abs(signal).sum(axis=1, keepdims=True)
        return np.divide(signal, size, out=np.zeros_like(signal), where=size > rounding)

    def _evaluate(self, node: dict) -> np.ndarray:
        if node["type"] == "feature":
            return self.market.features[node["node"]]
        if node["type"] == "rotation":
            function = self.registry.get_entry(node["node"]).factory
            values = function(*(self._evaluate(child) for child in node["children"]))
            if values is None:
                raise TypeError(f"{node['node']} returns nothing")
            return as_bars(node["node"], values, self.market.returns.shape)
        return node["node"]


def broken_gates(stats: Stats, thresholds: dict | None) -> tuple:
    metrics = _engine._stats_gate_metrics(stats)
    return _engine.evaluate_threshold_gates(metrics=metrics, threshold_set=thresholds).failures


def _sharpe(profit: np.ndarray, rows_per_year: float) -> float:
    mean, deviation = profit.mean(), profit.std()
    if deviation <= ROUNDING * abs(mean):
        return 0.0
    return float(mean / deviation * np.sqrt(rows_per_year))


def _correlation(left: np.ndarray, right: np.ndarray) -> float:
    left, right = left - left.mean(), right - right.mean()
    # Not by `@`, which starts a thread for each core in every worker.
    size = np.sqrt((left * left).sum() * (right * right).sum())
    return float((left * right).sum() / size) if size > 0.0 else 0.0
