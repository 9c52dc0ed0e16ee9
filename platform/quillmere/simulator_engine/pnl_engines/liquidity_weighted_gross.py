"""Gross PnL, weighted by liquidity."""

from quillmere.simulator_engine.gristhollow import register_engine


@register_engine(
    registered_name="liquidity_weighted_pnl_gross",
    display_label="Liquidity-weighted gross PnL",
    engine_type="pnl",
)
class LiquidityWeightedGross:
    name = "liquidity_weighted_pnl_gross"
    column_labels = ("long", "short")
