"""How good a candidate is as a parent."""

from quillmere.config.search_settings import DEFAULT_DIVERSITY_WEIGHT, DEFAULT_PARSIMONY_WEIGHT


def score_candidate(
    record,
    *,
    sibling_correlations=(),
    pool_correlation=None,
    diversity_weight=DEFAULT_DIVERSITY_WEIGHT,
    parsimony_weight=DEFAULT_PARSIMONY_WEIGHT,
):
    """Its quality, less what it shares with other signals and what it is larger than needed."""
    correlations = [*sibling_correlations, pool_correlation]
    redundancy = max((abs(value) for value in correlations if value is not None), default=0.0)
    return (
        record.get("quality_score", 0.0)
        - diversity_weight * redundancy
        - parsimony_weight * _node_count(record.get("graph"))
    )


def _node_count(node):
    if not isinstance(node, dict):
        return 0
    return 1 + sum(map(_node_count, node.get("children") or ()))
