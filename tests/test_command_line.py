"""A contributor's day: one process searches, another hears from the service, others show it."""

import json
import os
import re
import signal
import subprocess
import sys
from importlib import metadata
from pathlib import Path

import pytest

from quillmere.search_tracking import TRACKER_FILE, SearchTracker

SEARCH = """
import sys
from attempts import SOUND, create
from quillmere.search_tracking import SearchTracker

tracker = SearchTracker(sys.argv[1])
for kind in ("accepted", "exact gate", "failed"):
    tracker.finalize_simulation_attempt(create(tracker), **SOUND[kind])
print("recorded", flush=True)
sys.stdin.read()
"""
NEWS = """
import sys
from quillmere.submissions.prestoval import notify_submission_status as notify

paid = {"usdc": 12.5}
for submission, status, evidence in [
    ("signal-1", "signal_useful", {"payment": paid}),
    ("signal-2", "signal_os_failed", {"failure_reason": "stale \\x1b[2Jdata"}),
    ("signal-3", "paid", {"payment_usdc": 3.0}),
    ("signal-1", "signal_useful", {}),
]:
    answer = notify(submission, status, data_dir=sys.argv[1], **evidence)
    assert answer == {"store_updated": False, "tracker_updated": True}
"""
INSTALLED = list(metadata.distributions(name="quillmere"))[:1]
WALLET = "0x" + "ab" * 20


def run(*words, output=subprocess.PIPE):
    command = [sys.executable, "-m", "quillmere", *words]
    return subprocess.run(command, stdout=output, stderr=subprocess.PIPE)


def shown(folder, command):
    """What a command prints, times and ages apart."""
    answer = run("--data-dir", folder, *command.split())
    assert (answer.returncode, answer.stderr) == (0, b"")
    text = re.sub(r"\d{4}-\d\d-\d\dT\d\d:\d\d:\d\dZ", "TIME", answer.stdout.decode())
    return re.sub(r"\b[\d.]+s\b", "AGE", text).splitlines()


def test_what_a_search_found_submitted_and_earned(tmp_path):
    (tmp_path / "identity.json").write_text(json.dumps({"wallet_address": WALLET}))
    search = subprocess.Popen(
        [sys.executable, "-c", SEARCH, tmp_path],
        cwd=Path(__file__).parent,
        stdin=subprocess.PIPE,
        stdout=subprocess.PIPE,
    )
    with search:
        assert search.stdout.readline() == b"recorded\n"
        subprocess.run([sys.executable, "-c", NEWS, tmp_path], check=True)
        status = [
            f"Worker: running pid={search.pid}",
            *(f"Library: quillmere {found.version}" for found in INSTALLED),
            "Algorithm: genetic",
            "Process: running heartbeat_age=AGE",
            "Download: unknown",
            "Signals: 1 found, 3 submitted",
            "Earnings: 12.50 USDC owed [cached, AGE old]",
            "Recent errors: worker_failed",
        ]
        assert shown(tmp_path, "status") == status
        assert shown(tmp_path, "status events") == [
            "Events:",
            "- signal-1 payment_usdc=12.50 state=signal_useful",
            "- signal-3 payment_usdc=3.00 state=paid",
            "- ERROR signal-2 error=stale \\x1b[2Jdata state=signal_os_failed",
        ]
        assert shown(tmp_path, "earnings") == [
            "Owed: 12.50 USDC",
            f"Wallet: {WALLET}",
            "Source: cached central ledger, AGE old",
            "Entries: 1",
            "  12.50 USDC on TIME (signal-1)",
            "Settlement: pending -- a recorded amount is owed, not yet paid.",
        ]
        search.kill()
    ended = {status[0]: "Worker: not running", status[-5]: "Process: not running"}
    assert shown(tmp_path, "status") == [ended.get(line, line) for line in status]


@pytest.mark.parametrize(
    ("words", "message"),
    [
        (["--data-dir", "{}", "register"], "unknown command: register"),
        (["--data-dir", "{}/none", "status"], "no such data directory: "),
    ],
)
def test_refused_commands(tmp_path, words, message):
    answer = run(*(word.format(tmp_path) for word in words))
    assert (answer.returncode, answer.stdout) == (2, b"")
    assert answer.stderr.decode().startswith(message) and answer.stderr.count(b"\n") == 1
    assert list(tmp_path.iterdir()) == []


def test_a_directory_without_a_search_stays_as_it_is(tmp_path):
    assert "Signals: 0 found, 0 submitted" in shown(tmp_path, "status")
    assert shown(tmp_path, "status events") == []
    assert list(tmp_path.iterdir()) == []
    (tmp_path / TRACKER_FILE).touch()  # as a search leaves it that is killed at its start
    assert "Signals: 0 found, 0 submitted" in shown(tmp_path, "status")


def test_older_events_are_counted(tmp_path):
    tracker = SearchTracker(tmp_path)
    for number in range(23):
        tracker.update_submission_status(f"signal-{number}", "signal_found")
    _, *events, last = shown(tmp_path, "status events")
    assert (len(events), last) == (20, "- and 3 older ones")


def test_output_that_nobody_reads_or_has_room_for(tmp_path):
    read_end, pager = os.pipe()
    os.close(read_end)
    disk = os.open("/dev/full", os.O_WRONLY)
    no_room = b"cannot write the result: No space left on device\n"
    for output, code, message in ((pager, -signal.SIGPIPE, b""), (disk, 1, no_room)):
        answer = run("--data-dir", tmp_path, "status", output=output)
        os.close(output)
        assert (answer.returncode, answer.stderr) == (code, message)
