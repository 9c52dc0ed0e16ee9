"""PnL by factor; the columns are those of the factor model."""

from quillmere.simulator_engine.gristhollow import register_engine


@register_engine(
    registered_name="factor_decomposition",
    display_label="Factor decomposition",
    engine_type="pnl",
)
class FactorDecomposition:
    name = "factor_decomposition"
