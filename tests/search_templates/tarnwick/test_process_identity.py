"""Which process a pid stands for, and whether a group is still the one that was captured."""

import subprocess
import sys
from dataclasses import replace

import pytest

from quillmere.search_templates import tarnwick

AFTER_SESSION = "0 -1 4194304 1 0 0 0 0 0 0 0 20 0 1 0"


def stat_line(command="worker", state="S", group="4242", session="4000", start="777", pid="4242"):
    return f"{pid} ({command}) {state} 1 {group} {session} {AFTER_SESSION} {start} 0 0\n"


@pytest.mark.parametrize(
    ("text", "expected"),
    [
        (stat_line(), ("S", 4242, 4000, 777)),
        (stat_line(command="a) b (c"), ("S", 4242, 4000, 777)),
        (stat_line(command="line\nbreak ) R 1 2 3"), ("S", 4242, 4000, 777)),
        (stat_line(state="x", group="0", session="0", start="0"), ("x", 0, 0, 0)),
        (stat_line(pid="4243"), None),
        (stat_line(pid="worker"), None),
        (stat_line(pid=""), None),
        (stat_line()[5:], None),
        (stat_line(state="SS"), None),
        (stat_line(state="Q"), None),
        (stat_line(group="-1"), None),
        (stat_line(session="none"), None),
        (stat_line().rsplit(" ", 3)[0], None),
        (stat_line().rsplit(" ", 2)[0], ("S", 4242, 4000, 777)),
        ("4242 )worker( S 1", None),
        ("", None),
    ],
)
def test_stat_line(text, expected):
    identity = tarnwick._parse_linux_proc_stat_process_group(text, expected_pid=4242)
    if expected is None:
        assert identity is None
    else:
        assert identity == tarnwick._LinuxProcProcessIdentity(*expected)


@pytest.fixture
def leader():
    """A running process that leads its own group; it has a pid, as a worker has."""
    process = subprocess.Popen(
        [sys.executable, "-c", "input()"], stdin=subprocess.PIPE, process_group=0
    )
    yield process
    process.kill()
    process.communicate()


def test_captured_group_is_recognised_until_its_leader_is_another(leader):
    group = tarnwick._owned_process_group_id(leader)
    is_current = tarnwick._owned_process_group_identity_is_current

    assert group.process_group_id == group.leader_pid == leader.pid
    assert is_current(leader, group) is True
    assert (
        is_current(
            leader, replace(group, leader_start_time_ticks=group.leader_start_time_ticks + 1)
        )
        is False
    )
    assert (
        is_current(leader, replace(group, leader_session_id=group.leader_session_id + 1)) is False
    )
    assert is_current(leader, replace(group, leader_pid=1)) is False

    leader.kill()
    leader.wait()
    assert is_current(leader, group) is None
    with pytest.raises(
        tarnwick.ProcessCleanupError, match="leader disappeared before ownership capture"
    ):
        tarnwick._owned_process_group_id(leader)


def test_process_in_a_foreign_group_owns_none():
    with subprocess.Popen([sys.executable, "-c", "input()"], stdin=subprocess.PIPE) as follower:
        assert tarnwick._owned_process_group_id(follower) is None
        follower.kill()
