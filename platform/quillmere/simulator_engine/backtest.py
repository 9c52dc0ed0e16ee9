"""The column labels of a backtest's PnL matrix."""

from collections.abc import Mapping
from typing import Any

from quillmere.simulator_engine import gristhollow


def _members(engine: Any) -> dict[str, Any]:
    return dict(engine) if isinstance(engine, Mapping) else dict(vars(engine))


def _build_column_labels(config: Any, factor_model: Any = None) -> list[str]:
    pnl_engines = [_members(engine) for engine in config.pnl_engines or ()]
    for engine in pnl_engines:
        is_factors = engine.get("registered_name") == "factor_decomposition"
        if is_factors and not engine.get("column_labels"):
            engine["column_labels"] = list(factor_model.column_labels)
    return gristhollow.compute_column_labels(pnl_engines, config.cost_engines)
