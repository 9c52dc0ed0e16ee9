"""Telemetry that stays on this machine: the newest anomalies, for callers to read back."""

from collections import deque
from collections.abc import Mapping
from dataclasses import dataclass
from enum import Enum
from types import SimpleNamespace


class Severity(Enum):
    WARN = "warn"


@dataclass(frozen=True)
class AnomalyRecord:
    call_site: str
    epoch_ns: int
    value: float
    reason: str
    tags: Mapping[str, str]
    severity: Severity
    message: str


class TelemetryRuntime:
    def __init__(self, *, component, lanes, ring_capacity):
        self.component = component
        self.lanes = lanes
        self.dropped_count = 0
        self._ring = deque(maxlen=ring_capacity)

    def register_call_site(self, **description):
        return SimpleNamespace(**description)

    def warn(self, call_site, value, *, epoch_ns, reason, tags, severity):
        message = call_site.message_template.format_map(tags)
        self.dropped_count += len(self._ring) == self._ring.maxlen
        self._ring.append(
            AnomalyRecord(call_site.name, epoch_ns, value, reason, tags, severity, message)
        )
        return True

    def snapshot_anomalies(self):
        return tuple(self._ring)

    def drain_anomalies(self):
        records = list(self._ring)
        self._ring.clear()
        return records
