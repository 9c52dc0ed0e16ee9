"""What trading costs beside fees."""

from quillmere.simulator_engine.gristhollow import register_engine


@register_engine(
    registered_name="trading_cost",
    display_label="Trading cost",
    engine_type="cost",
)
class TradingCost:
    name = "trading_cost"
    breakdown_labels = ("spread", "impact")
