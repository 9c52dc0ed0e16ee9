"""PnL that no factor explains, weighted by liquidity."""

from quillmere.simulator_engine.gristhollow import register_engine


@register_engine(
    registered_name="liquidity_weighted_pnl_idio",
    display_label="Liquidity-weighted idiosyncratic PnL",
    engine_type="pnl",
)
class LiquidityWeightedIdio:
    name = "liquidity_weighted_pnl_idio"
    column_labels = ("long", "short")
