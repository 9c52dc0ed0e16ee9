"""The kinds of artifact, and what a reference to one of each kind holds."""

from collections.abc import Mapping
from dataclasses import asdict, dataclass, fields
from enum import Enum
from typing import Any

from quillmere.data_platform._validation import require_exact_mapping_keys, require_nonempty_string


class ArtifactKind(Enum):
    FEATURE_SET = "feature_set"
    EVALUATION_REPORT = "evaluation_report"


@dataclass(frozen=True)
class FeatureSetReference:
    name: str
    version: str


@dataclass(frozen=True)
class EvaluationReportReference:
    evaluation_id: str


@dataclass(frozen=True)
class ArtifactContract:
    kind: ArtifactKind
    reference_type: type
    selectable: bool  # whether an author may ask for it

    def parse_authored_reference(self, payload: Mapping[str, Any]) -> Any:
        names = [field.name for field in fields(self.reference_type)]
        title = f"{self.kind.value} reference"
        require_exact_mapping_keys(payload, expected=frozenset(names), name=title)
        return self.reference_type(
            *(require_nonempty_string(payload[name], name=f"{title} {name}") for name in names)
        )

    def serialize_authored_reference(self, reference: Any) -> dict[str, Any]:
        return asdict(reference)


_CONTRACTS = (
    ArtifactContract(ArtifactKind.FEATURE_SET, FeatureSetReference, selectable=True),
    ArtifactContract(ArtifactKind.EVALUATION_REPORT, EvaluationReportReference, selectable=False),
)


def artifact_contract(kind: str) -> ArtifactContract:
    for contract in _CONTRACTS:
        if contract.kind.value == kind:
            return contract
    raise ValueError(f"unknown artifact kind: {kind!r}")


def artifact_contract_for_reference(reference: Any) -> ArtifactContract:
    for contract in _CONTRACTS:
        if type(reference) is contract.reference_type:
            return contract
    raise ValueError(f"no artifact reference: {reference!r}")
