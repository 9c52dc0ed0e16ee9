import dataclasses
from collections import namedtuple
from enum import Enum
from http import HTTPStatus
from types import MappingProxyType, SimpleNamespace

import pytest

from quillmere.cli import fenwarrow
from quillmere.cli.fenwarrow import render_fenwarrow

SETTLEMENT = "Settlement: pending -- a recorded amount is owed, not yet paid."
OWED = {"owed": {"display": "12.50"}}
IDLE = [
    "Worker: not running",
    "Process: not running",
    "Download: unknown",
    "Signals: 0 found, 0 submitted",
    "Recent errors: none",
]


def check(command, payload, lines):
    assert render_fenwarrow(command.split(), payload) == lines


@pytest.mark.parametrize(
    ("payload", "lines"),
    [
        (None, ["Earnings: unavailable", "Reason: unknown"]),
        ({"owed": {"currency": "X"}, "error": 0}, ["Earnings: unavailable", "Reason: 0"]),
        (
            OWED | {"stale": True, "records": {"a": 1}, "showRecords": True},
            ["Owed: 12.50 USDC", "Source: central ledger", "Entries: 0", SETTLEMENT],
        ),
        (
            {
                "owed": {"display": "", "currency": "EUR"},
                "walletAddress": "0xab",
                "fromCache": True,
                "stale": True,
                "freshnessState": "late",
                "error": "timeout",
                "showRecords": True,
                "records": [
                    {
                        "amount": {"display": "3", "currency": "EUR"},
                        "occurredAtUtc": "noon",
                        "attributionType": "signal",
                        "signalId": "s",
                        "strategyId": "t",
                    },
                    {"signalId": "", "strategyId": "t"},
                    7,
                ],
            },
            [
                "Owed:  EUR",
                "Wallet: 0xab",
                "Source: cached central ledger, unknown age, stale",
                "Ledger freshness when cached: late",
                "Warning: central ledger unreachable: timeout",
                "Entries: 3",
                "Note: this server does not report which submission produced each entry.",
                "  3 EUR on noon for signal (s)",
                "  0 USDC (t)",
                "  0 USDC",
                SETTLEMENT,
            ],
        ),
    ],
)
def test_earnings(payload, lines):
    check("earnings", payload, lines)


@pytest.mark.parametrize(
    ("payload", "line"),
    [
        ({}, None),
        ({"error": "timeout"}, "Earnings: unavailable (timeout)"),
        (OWED | {"stale": True}, "Earnings: 12.50 USDC owed"),
        (
            OWED | {"fromCache": 1, "ageSeconds": 120, "stale": 1, "error": "timeout"},
            "Earnings: 12.50 USDC owed [cached, 2m old, stale]"
            " -- central ledger unreachable: timeout",
        ),
    ],
)
def test_earnings_in_the_status(payload, line):
    check("status", {"earnings": payload}, IDLE[:4] + [line] * bool(line) + IDLE[4:])


def test_ages():
    ages = {
        "0s": (0, -0.5),
        "89s": (89.9,),
        "1m": (90, True + 89),
        "89m": (5399,),
        "1h": (5400,),
        "47h": (172799,),
        "2d": (172800,),
        "2m": ("120",),
        "-5s": (-5.5,),
        "unknown": (None, "soon", "nan", float("inf"), 10**400),
    }
    for shown, seconds in ages.items():
        for age in seconds:
            assert fenwarrow._age_text(age).split()[0] == shown, age


ROTATION = {"market": "m", "named_universes": ["u1", "u2"], "algorithm": "a", "family": "f"}


@pytest.mark.parametrize(
    ("command", "payload", "lines"),
    [
        ("status", {}, IDLE),
        ("start", {"running": 0, "recent_errors": "text", "earnings": []}, IDLE),
        (
            "start",
            {
                "running": True,
                "pid": 812,
                "library_version": "2.1.0",
                "process_health": {"heartbeat_age_seconds": 3},
                "data_download_progress": {
                    "phase": "fetching",
                    "percent": "50",
                    "completed_bytes": 300,
                    "total_bytes": 600,
                },
                "signals_found": 4,
                "signals_submitted": 1,
                "recent_errors": ["timeout", None, False],
            },
            [
                "Worker: started pid=812",
                "Library: quillmere 2.1.0",
                "Process: running heartbeat_age=3.0s",
                "Download: fetching 50% (300/600 bytes)",
                "Signals: 4 found, 1 submitted",
                "Recent errors: timeout; ; false",
            ],
        ),
        (
            "stop",
            {
                "running": True,
                "pid": 0,
                "algorithm_state": {"state": "", "algorithm": "genetic"},
                "process_health": {"heartbeat_age_seconds": "soon"},
                "data_download_progress": {"percent": 12.345, "total_bytes": 600},
                "rotation_status": {
                    "state": "s",
                    "selected_feature_count": 120,
                    "next_rotation_due": "no",
                },
                "rotation_settings": ROTATION
                | {"feature_budget_gb": 8, "rotation_frequency": "q", "rotation_seed": 17},
            },
            [
                "Worker: stopping pid=0",
                "Algorithm: genetic",
                "Process: ",
                "Download: unknown 12.3%",
                "Signals: 0 found, 0 submitted",
                "Recent errors: none",
                "Feature rotation: s; budget=8GB; market=m; universes=u1,u2; algorithm=a; family=f;"
                " frequency=q; seed=17; selected=120; due=true",
            ],
        ),
        (
            "status",
            {"rotation_status": {"next_rotation_due": 0}},
            [
                *IDLE,
                "Feature rotation: unknown; budget=defaultGB; market=unknown; universes=unknown;"
                " algorithm=unknown; frequency=unknown; seed=unknown; due=false",
            ],
        ),
    ],
)
def test_status(command, payload, lines):
    check(command, payload, lines)


def test_percentages():
    shown = {50.0: "50%", -0.0: "0%", "soon": "soon", "inf": "inf%", None: ""}
    assert {percent: fenwarrow._format_percent(percent) for percent in shown} == shown
    assert fenwarrow._format_percent(1e22) == f"{10**22}%"
    with pytest.raises(OverflowError):
        check("status", {"data_download_progress": {"percent": 10**400}}, [])


@pytest.mark.parametrize(
    ("command", "payload", "lines"),
    [
        ("init", None, ["Settings: updated unknown", "Configured data dir: unknown"]),
        (
            "init",
            {"settings_created": True, "settings_path": "/s", "data_dir": "/d"},
            ["Settings: created /s", "Configured data dir: /d"],
        ),
        ("register", None, ["Registration: complete", "Address: unknown"]),
        ("local", {"platform": ""}, ["Local service: inactive"]),
        ("local status", {"active": 1, "platform": "p"}, ["Local service: active", "Platform: p"]),
        ("local status", {"active": 1, "installed": False}, ["Local service: not installed"]),
        ("local install", {"installed": 0}, ["Local service: installed"]),
        ("local install", {"installed": False}, ["Local service: not installed"]),
        ("local uninstall", {}, ["Local service: uninstall requested"]),
        ("local uninstall", {"installed": False}, ["Local service: uninstalled"]),
        ("local start now", {"state": "x"}, ["Local service: started"]),
        ("local stop", {}, ["Local service: stopped"]),
        ("local stop", {"action": "killed"}, ["Local service: killed"]),
        ("local restart", {}, ["Local service: restart"]),
        ("local restart", {"state": "x"}, ["Local service: x"]),
    ],
)
def test_setup(command, payload, lines):
    check(command, payload, lines)


@pytest.mark.parametrize(
    ("command", "payload", "lines"),
    [
        ("register", {"enabled": 0}, ["Callback: callback unknown enabled"]),
        ("register file", {"enabled": False}, ["Callback: file unknown disabled"]),
        (
            "register x",
            {"type": "file", "callback_id": 1, "path": "/p", "interval_seconds": 5},
            ["Callback: file 1 enabled", "Path: /p"],
        ),
        (
            "register scheduled_improvement",
            {"path": "/p", "interval_seconds": 5},
            ["Callback: scheduled_improvement unknown enabled", "Interval: 5 seconds"],
        ),
        ("list", {"callbacks": {"a": 1}}, ["Callbacks: none"]),
        (
            "list",
            {"callbacks": [{"callback_id": "c", "type": "file", "enabled": False}, 7, {}]},
            ["Callbacks: 3 registered", "- c: file disabled", "- unknown: unknown enabled"],
        ),
        ("emit", {}, ["Event: unknown", "Severity: unknown", "Callbacks dispatched: 0"]),
        ("remove", {}, ["Callback: not found unknown"]),
        ("remove", {"removed": 1, "callback_id": "c"}, ["Callback: removed c"]),
    ],
)
def test_callbacks(command, payload, lines):
    check("callbacks " + command, payload, lines)


@pytest.mark.parametrize(
    ("events", "lines"),
    [
        (None, []),
        ({"event": "a"}, []),
        ([7], []),
        (
            [
                {"state": "on", "secret": "x", "error": None, "event": "a", "severity": "warn"},
                7,
                {"event_type": "b", "severity": "warning", "pid": 5, "algorithm": False},
                {"event": "", "severity": True},
            ],
            ["Events:", "- WARN a error= state=on", "- b algorithm=false pid=5", "- "],
        ),
        ([{}], ["Events:", "- event"]),
    ],
)
def test_events(events, lines):
    check("status events", {"events": events}, lines)


@pytest.mark.parametrize("command", ["", "LOCAL", "callbacks", "status events all", "earnings x"])
def test_other_commands_are_refused(command):
    with pytest.raises(ValueError) as error:
        render_fenwarrow(command.split(), {})
    assert str(error.value) == "unsupported human output command: " + command


@dataclasses.dataclass
class Address:
    address: object


class Colour(str, Enum):
    RED = "red"


class Detail(str, Enum):
    STATE = "state"


def test_a_member_of_an_enumeration_is_shown_as_the_text_that_it_is():
    worker = {"state": Colour.RED, "algorithm": Colour.RED}
    lines = render_fenwarrow(["status"], {"algorithm_state": worker, "recent_errors": [Colour.RED]})
    assert lines[1:3] == ["Algorithm: Colour.RED", "Process: red"]  # the name is printed as it is
    assert lines[-1] == "Recent errors: red"
    check(
        "status events", {"events": [{Detail.STATE: Colour.RED}]}, ["Events:", "- event state=red"]
    )


BROKEN = OSError("disk full")


@pytest.mark.parametrize(
    ("payload", "plain"),
    [
        ({7: (1, {"a": None})}, {"7": [1, {"a": None}]}),
        (namedtuple("Pair", "a b")(1, {2: 3}), [1, {"2": 3}]),
        ([Address({7: (1,)})], [{"address": {7: (1,)}}]),
        (SimpleNamespace(address=SimpleNamespace(a=(1,))), {"address": {"a": [1]}}),
        (SimpleNamespace(model_dump=lambda: (1,)), (1,)),
        (Address, Address),
        ({Colour.RED: Colour.RED}, {"red": "red"}),
        ([BROKEN, HTTPStatus.OK], [BROKEN, 200]),
        (MappingProxyType({}), MappingProxyType({})),
    ],
)
def test_results_of_any_kind_become_plain_data(payload, plain):
    assert fenwarrow._normalize(payload) == plain


def test_replaced_functions_are_called_with_a_copy_of_the_result(monkeypatch):
    payload = {"address": "0xab"}
    lines = ("any", "kind")
    monkeypatch.setattr(fenwarrow, "_render_register", lambda payload: payload.clear() or lines)
    assert render_fenwarrow(["register"], payload) is lines
    assert payload == {"address": "0xab"}
    monkeypatch.setattr(fenwarrow, "_earnings_summary_line", lambda payload: "")
    check("status", {"recent_errors": [BROKEN]}, [*IDLE[:-1], "Recent errors: disk full"])
    monkeypatch.setattr(fenwarrow, "_text", lambda value, default="": 5)
    assert fenwarrow._render_earnings_record({"signalId": "a"}) == "  5 USDC (5)"


def test_a_result_that_holds_itself_ends_in_an_error():
    payload = {}
    payload["records"] = [payload]
    for loop in (payload, (payload,)):
        with pytest.raises(RecursionError):
            render_fenwarrow(("earnings",), loop)
