"""The column labels of a backtest's PnL matrix."""

from collections.abc import Mapping
from typing import Any

from quillmere.simulator_engine import gristhollow


def _members(engine: Any) -> dict[str, Any]:
    if not isinstance(engine, Mapping):
        engine = {name: getattr(engine, name) for name in dir(engine) if not name.startswith("_")}
    return {"name": engine.get("registered_name"), **engine}


def _build_column_labels(config: Any, factor_model: Any = None) -> list[str]:
    pnl_engines, cost_engines = (
        [_members(engine) for engine in getattr(config, kind, None) or ()]
        for kind in ("pnl_engines", "cost_engines")
    )
    for engine in pnl_engines:
        is_factors = engine.get("registered_name") == "factor_decomposition"
        if is_factors and not engine.get("column_labels"):
            engine["column_labels"] = list(getattr(factor_model, "column_labels", ()))
    return gristhollow.compute_column_labels(pnl_engines, cost_engines)
