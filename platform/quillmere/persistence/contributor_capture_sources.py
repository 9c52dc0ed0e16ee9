"""Events made from the rows of finished and running work.

A record may be captured while it happens and once more when history is replayed, and both must
give the same bytes. So everything comes from the row itself, and only what never changes again.
"""

import math
from collections.abc import Mapping, Sequence
from dataclasses import dataclass
from datetime import UTC, datetime
from hashlib import sha256
from typing import Any

from quillmere.persistence.ambrecott import canonical_json_bytes
from quillmere.persistence.contributor_events import (
    PreparedContributorEvent,
    prepare_contributor_event,
)

SCHEMA_VERSION = "quillmere-contributor-event/v1"
_LONGEST_VALUE = 2048  # in bytes of JSON; the values of one event must stay below its limit


@dataclass(frozen=True)
class ContributorSourceContext:
    wallet_address: str
    instance_id: str
    library_version: str  # in no event: an upgrade changes it


def utc_from_epoch(seconds: float) -> str:
    moment = datetime.fromtimestamp(seconds, UTC)
    return moment.isoformat(timespec="microseconds").replace("+00:00", "Z")


def _finite(value: Any) -> Any:
    """The value with null for every number that has no JSON form."""
    if isinstance(value, float) and not math.isfinite(value):
        return None
    if isinstance(value, Mapping):
        return {key: _finite(item) for key, item in value.items()}
    if isinstance(value, list | tuple):
        return [_finite(item) for item in value]
    return value


def _real(value: Any) -> Any:
    """As a column of real numbers gives it back: SQLite forgets the sign of zero."""
    return value + 0.0 if isinstance(value, int | float) else value


def _digest(value: Any) -> str:
    return sha256(canonical_json_bytes(_finite(value))).hexdigest()


def _bounded(facts: Mapping[str, Any]) -> dict[str, Any]:
    """Members of a payload; of a long value only the digest."""
    payload = {}
    for name, value in facts.items():
        value = _finite(value)
        if len(canonical_json_bytes(value)) > _LONGEST_VALUE:
            name, value = f"{name}_sha256", _digest(value)
        payload[name] = value
    return payload


def _project_summary_statistics(statistics: Mapping[str, Any] | None) -> dict[str, Any] | None:
    """The plain numbers of a simulation's statistics."""
    if statistics is None:
        return None
    return {
        name: _finite(value) for name, value in statistics.items() if isinstance(value, int | float)
    }


def _prepare_simulation(
    context: ContributorSourceContext,
    simulation_id: str,
    state: str,
    occurred_at_utc: str,
    payload: dict[str, Any],
) -> PreparedContributorEvent:
    return prepare_contributor_event(
        event_type=f"simulation_{state}",
        event_schema_version=SCHEMA_VERSION,
        wallet_address=context.wallet_address,
        instance_id=context.instance_id,
        occurred_at_utc=occurred_at_utc,
        source_record_type="simulation",
        source_record_id=simulation_id,
        payload=_bounded(payload),
    )


def prepare_simulation_lifecycle(
    *,
    context: ContributorSourceContext,
    simulation_id: str,
    graph: Mapping[str, Any],
    resolved_config: Mapping[str, Any],
    era_number: int,
    market_id: str | None,
    evaluation_id: int | None,  # not known for good before the end
    lifecycle_state: str,
    changed_at_utc: str,
    pool_name: str | None,
    named_universe: str | None,
    frequency: str | None,
    failure_classification: str | None,
) -> PreparedContributorEvent:
    """A simulation that has not finished; `changed_at_utc` is the time of its creation."""
    payload = {
        "graph_sha256": _digest(graph),
        "resolved_config_sha256": _digest(resolved_config),
        "era_number": era_number,
        "market_id": market_id,
        "pool_name": pool_name,
        "named_universe": named_universe,
        "frequency": frequency,
        "failure_classification": failure_classification,
    }
    return _prepare_simulation(context, simulation_id, lifecycle_state, changed_at_utc, payload)


def prepare_simulation_terminal(
    *,
    context: ContributorSourceContext,
    simulation_id: str,
    graph: Mapping[str, Any],
    resolved_config: Mapping[str, Any],
    era_number: int,
    market_id: str | None,
    evaluation_id: int | None,
    completed_at_utc: str,
    terminal_status: str,
    elapsed_seconds: float,
    summary_statistics: Mapping[str, Any] | None,
    failure_classification: str | None,
) -> PreparedContributorEvent:
    payload = {
        "graph_sha256": _digest(graph),
        "resolved_config_sha256": _digest(resolved_config),
        "era_number": era_number,
        "market_id": market_id,
        "evaluation_id": evaluation_id,
        "elapsed_seconds": _real(elapsed_seconds),
        "summary_statistics": summary_statistics,
        "failure_classification": failure_classification,
    }
    return _prepare_simulation(context, simulation_id, terminal_status, completed_at_utc, payload)


def prepare_evaluation_bundle(
    *,
    context: ContributorSourceContext,
    evaluation_source_id: str,
    product_type: str,
    graph: Mapping[str, Any],
    metaparameters: Mapping[str, Any],
    per_column_statistics: Mapping[str, Any] | None,
    stats: Mapping[str, Any],
    source: str,
    tree_depth: int,
    rotation_families: Sequence[Any],
    is_correlation: float | None,
    is_pnl_mi: float | None,
    agent_is_pnl_mi: float | None,
    era_number: int,
    pool_name: str | None,
    named_universe: str,
    passed: bool,
    submitted: bool,
    elapsed_seconds: float | None,
    rejection_code: str | None,
    failure_reason: str | None,
    referenced_signal_ids: Sequence[Any] | None,
    signal_pool_name: str | None,
    functions: Sequence[str],
    features: Sequence[str],
    function_families: Mapping[str, tuple[str | None, str | None]],
    feature_families: Mapping[str, tuple[str | None, str | None]],
    detailed_verdicts: Mapping[str, Any],
    occurred_at_utc: str,
) -> tuple[PreparedContributorEvent, ...]:
    """The evaluation and, once it has been submitted, that as an event of its own."""
    facts = {
        "stats": {name: _real(value) for name, value in stats.items()},
        "source": source,
        "tree_depth": tree_depth,
        "rotation_families": rotation_families,
        "is_correlation": _real(is_correlation),
        "is_pnl_mi": _real(is_pnl_mi),
        "agent_is_pnl_mi": _real(agent_is_pnl_mi),
        "era_number": era_number,
        "pool_name": pool_name,
        "named_universe": named_universe,
        "passed": passed,
        "elapsed_seconds": _real(elapsed_seconds),
        "rejection_code": rejection_code,
        "failure_reason": failure_reason,
        "referenced_signal_ids": referenced_signal_ids,
        "signal_pool_name": signal_pool_name,
        "functions": functions,
        "features": features,
        "function_families": function_families,
        "feature_families": feature_families,
        "detailed_verdicts": detailed_verdicts,
    }
    payload = {
        "graph_sha256": _digest(graph),
        "metaparameters_sha256": _digest(metaparameters),
        "per_column_statistics_sha256": _digest(per_column_statistics),
        **_bounded(facts),
    }

    def event(event_type: str, payload: dict[str, Any]) -> PreparedContributorEvent:
        return prepare_contributor_event(
            event_type=event_type,
            event_schema_version=SCHEMA_VERSION,
            wallet_address=context.wallet_address,
            instance_id=context.instance_id,
            occurred_at_utc=occurred_at_utc,
            source_record_type=f"{product_type}_evaluation",
            source_record_id=evaluation_source_id,
            payload=payload,
        )

    made = event("evaluation", payload)
    return (made, event("evaluation_submitted", {})) if submitted else (made,)
