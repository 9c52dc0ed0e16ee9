"""The column layout of the PnL matrix."""

from collections.abc import Iterable, Mapping
from typing import Any


def compute_column_labels(
    pnl_entries: Iterable[Mapping[str, Any]], cost_entries: Iterable[Mapping[str, Any]]
) -> list[str]:
    """One column for each label of an entry, or one for an entry without labels."""
    columns = []
    for entries, key in ((pnl_entries, "column_labels"), (cost_entries, "breakdown_labels")):
        for entry in entries:
            labels = entry.get(key)
            name = entry["name"]
            columns += [f"{name}.{label}" for label in labels] if labels else [name]
    return columns
