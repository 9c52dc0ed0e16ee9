import hashlib
import json
import math
import signal
import time
from collections import UserDict
from enum import Enum
from types import SimpleNamespace

import numpy as np
import pytest

from quillmere.simulation import istrevane
from quillmere.telemetry.sdk import Severity, TelemetryRuntime

DATA = {"market_id": "m1", "era_number": 7, "venue": "x" * 97}


class Colour(str, Enum):
    RED = "red"


@pytest.fixture(autouse=True)
def own_telemetry(monkeypatch):
    monkeypatch.setattr(istrevane, "_DEFAULT_TELEMETRY", None)


def record(telemetry=istrevane, **arguments):
    return telemetry.record_projection_mismatch(
        **{"data": DATA, "projection": None, "mismatches": ["a", "", "b"]} | arguments
    )


def hash_by_the_host(projection):
    text = json.dumps(projection, sort_keys=True, separators=(",", ":"))
    return hashlib.sha256(text.encode()).hexdigest()[:16]


def test_the_newest_mismatches_are_read_back():
    before = time.time_ns()
    for number in range(200):
        projection = {"b": (number, [1.5, math.nan]), "a": {"ü": None, "\t": True}}
        assert record(projection=projection, mismatches=(f"shape_key of {number}",)) is True
    telemetry = istrevane.default_simulation_istrevane()
    assert telemetry.dropped_count == 72
    records = telemetry.snapshot_anomalies()
    assert [r.reason for r in records] == [f"shape_key of {number}" for number in range(72, 200)]
    for number, r in enumerate(records, 72):
        shuffled = {"a": {"\t": True, "ü": None}, "b": [number, (1.5, math.nan)]}
        assert r.tags["projection_hash"] == hash_by_the_host(shuffled)
    last = records[-1]
    assert (last.value, last.severity) == (1.0, Severity.WARN)
    assert before <= last.epoch_ns <= time.time_ns()
    assert last.message == (
        "simulation contract projection mismatch reason=shape_mismatch market=m1 era=7 "
        f"hash={last.tags['projection_hash']}"
    )
    assert telemetry.drain_anomalies() == list(records)
    assert telemetry.snapshot_anomalies() == ()


@pytest.mark.parametrize(
    ("mismatches", "code"),
    [
        ([], "projection_mismatch"),
        ([3, "venue"], "projection_mismatch"),
        (["shape_key differs", "ERA_NUMBER differs"], "market_era_mismatch"),
        (["shape_key"], "shape_mismatch"),
        (("market_id is MISSING",), "invalid_projection"),
        (["market_id is not an", "object"], "invalid_projection"),
    ],
)
def test_the_gravest_reason_counts(mismatches, code):
    assert istrevane.projection_mismatch_reason(mismatches) == code


def test_values_without_a_json_form_are_hashed_as_texts():
    assert istrevane.projection_hash({}) == hash_by_the_host({})
    assert istrevane.projection_hash(["a"]) == "none"
    odd = {1: 0, "1": {2}, Colour.RED: Colour.RED, "n": np.int64(5), "f": np.float64(0.5)}
    plain = {"1": "{2}", "Colour.RED": "red", "n": "5", "f": 0.5}
    assert istrevane.projection_hash(UserDict(odd)) == hash_by_the_host(plain)
    loop = {}
    loop["loop"] = [loop]
    with pytest.raises(RecursionError):
        record(projection=loop)


@pytest.mark.parametrize(
    ("projection", "version", "axes"),
    [
        (None, "none", {}),
        ({"shape_key": 5}, "unspecified", {}),
        ({"projection_version": 0, "version": "", "schema_version": 3}, "3", {}),
        (
            {"version": "v" * 97, "shape_fields": ["", 1, "venue", "none"]},
            "v" * 93 + "...",
            {"venue": "x" * 93 + "...", "none": "unknown"},
        ),
        (
            {"shape_fields": ("era_number",), "shape_key": {"era_number": None, "other": 1}},
            "unspecified",
            {"era_number": "None"},
        ),
        (
            {"shape_fields": [], "shape_key": {"b": "x" * 96, 1: "lost"}},
            "unspecified",
            {"b": "x" * 96, "1": "unknown"},
        ),
    ],
)
def test_tags_are_short_and_follow_the_projection(projection, version, axes):
    tags = istrevane._tags(data=DATA, projection=projection, reason_code="r")
    fixed = {
        "slot_id": "simulation_data_contract_projection",
        "parent_home": "src.data_platform.era_data_vault.simulation_data_contract",
        "market_id": "m1",
        "era_number": "7",
        "reason_code": "r",
        "projection_version": version,
        "projection_hash": istrevane.projection_hash(projection),
        "consumer": "quillmere_sdk",
        "decision": "mismatch",
        "surface": "sdk_runtime",
    }
    assert tuple(fixed) == istrevane._TAG_KEYS
    assert list(tags.items()) == list((fixed | axes).items())


def make_runtime():
    return TelemetryRuntime(component="test", lanes=1, ring_capacity=9)


def test_reason_and_time_of_a_record():
    telemetry = istrevane.SimulationContractSdkTelemetry(make_runtime(), clock_ns=lambda: 1.5)
    record(telemetry)
    record(telemetry, epoch_ns=0, mismatches=[""])
    record(telemetry, epoch_ns=2, mismatches=(3,))
    assert [(r.epoch_ns, r.reason) for r in telemetry.snapshot_anomalies()] == [
        (1, "a; ; b"),
        (0, "projection_mismatch"),
        (2, "3"),
    ]


def test_what_cannot_be_recorded_is_no_error(alarm):
    def fail(*arguments, **options):
        raise OSError

    telemetry = istrevane.SimulationContractSdkTelemetry(make_runtime(), clock_ns=fail)
    assert record(telemetry) is record(telemetry, epoch_ns="now") is False
    telemetry.runtime = SimpleNamespace(warn=fail)
    assert record(telemetry, epoch_ns=1) is False
    with pytest.raises(TypeError):
        record(telemetry, mismatches=None)
    telemetry.runtime.warn = lambda *_, **options: signal.raise_signal(signal.SIGALRM)
    with pytest.raises(TimeoutError):
        record(telemetry, epoch_ns=1)


def test_the_shared_telemetry_can_be_replaced(monkeypatch):
    first = istrevane.default_simulation_istrevane()
    assert first is istrevane.default_simulation_istrevane()
    runtime = make_runtime()
    second = istrevane.configure_simulation_istrevane(runtime)
    assert record()
    assert len(runtime.snapshot_anomalies()) == 1
    assert second is istrevane.default_simulation_istrevane()
    third = istrevane.configure_simulation_istrevane()
    assert third.runtime not in (first.runtime, runtime)

    # Configured by another thread while the first use makes an instance of its own.
    def configure_meanwhile(**options):
        istrevane.configure_simulation_istrevane(runtime)
        return make_runtime()

    monkeypatch.setattr(istrevane, "_DEFAULT_TELEMETRY", None)
    monkeypatch.setattr(istrevane, "TelemetryRuntime", configure_meanwhile)
    assert istrevane.default_simulation_istrevane().runtime is runtime


def test_every_version_is_bounded(monkeypatch):
    monkeypatch.setattr(istrevane, "_bounded_text", lambda value, max_len=96: [value])
    for projection, version in (({}, "unspecified"), ({"version": 2}, 2)):
        assert istrevane._projection_version(projection) == [version]
