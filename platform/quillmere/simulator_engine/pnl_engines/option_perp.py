"""PnL of options and of the perpetuals that hedge them."""

from quillmere.simulator_engine.gristhollow import register_engine


@register_engine(
    registered_name="derive_option_perp",
    display_label="Options and perpetuals",
    engine_type="pnl",
)
class OptionPerp:
    name = "derive_option_perp"
    column_labels = ("option", "perp")
