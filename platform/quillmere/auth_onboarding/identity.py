"""Who the contributor of a data directory is."""

import json
from pathlib import Path
from typing import Any


def resolve_identity_for_data_dir(data_dir: str | Path) -> dict[str, Any]:
    identity = json.loads((Path(data_dir) / "identity.json").read_text())
    if not isinstance(identity, dict) or not identity.get("wallet_address"):
        raise ValueError("identity.json names no wallet address")
    return identity
