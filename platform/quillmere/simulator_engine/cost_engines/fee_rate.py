"""Fees at a fixed rate."""

from quillmere.simulator_engine.gristhollow import register_engine


@register_engine(
    registered_name="fee_rate",
    display_label="Fee rate",
    engine_type="cost",
)
class FeeRate:
    name = "fee_rate"
    breakdown_labels = ("maker", "taker")
