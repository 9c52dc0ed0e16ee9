"""The records of authored artifact requirements."""

from dataclasses import dataclass
from typing import Any

ARTIFACT_CONTRACT_REVISION = 1


@dataclass(frozen=True)
class AuthoredArtifactRequirement:
    requirement_id: str
    reference: Any


@dataclass(frozen=True)
class AuthoredArtifactRequirementEnvelope:
    contract_revision: int
    requirements: tuple[AuthoredArtifactRequirement, ...]
