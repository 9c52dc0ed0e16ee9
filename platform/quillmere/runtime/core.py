"""The runtime's configuration and feature files, as far as the compiled modules need them."""

from pathlib import Path
from types import SimpleNamespace
from typing import Any


def _attr_runtime_config(config_data: dict[str, Any]) -> SimpleNamespace:
    """The configuration with the dictionary's keys as attributes."""
    return SimpleNamespace(**config_data)


def _manifest_feature_entry(
    manifest: dict[str, Any],
    *,
    feature_name: str,
    expression_type: str,
    named_universe: str | None,
) -> dict[str, Any] | None:
    """The manifest's record of a feature's file: its "path" and "sha256"."""
    return manifest["features"].get(feature_name)


def _manifest_feature_file_path(
    data_dir: str,
    manifest: dict[str, Any],
    *,
    feature_name: str,
    expression_type: str,
    named_universe: str | None,
) -> str | None:
    """The feature's file below the data directory, if it is there."""
    entry = _manifest_feature_entry(
        manifest,
        feature_name=feature_name,
        expression_type=expression_type,
        named_universe=named_universe,
    )
    if entry is None:
        return None
    root = Path(data_dir).resolve()
    path = (root / entry["path"]).resolve()
    return str(path) if path.is_relative_to(root) and path.is_file() else None
