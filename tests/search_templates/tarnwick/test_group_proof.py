"""Process groups are proven ended from a directory laid out like /proc."""

from types import SimpleNamespace

import pytest

from quillmere.search_templates import tarnwick

GROUP, OTHER_GROUP = 100, 200
ANCHOR, OTHER_ANCHOR = 101, 201
SESSION = 7
START = 5000


class Processes:
    """A process table of files and a clock that only sleeping moves."""

    def __init__(self, root):
        self.root = root
        self.now = 0.0
        self.before_next_look = None
        (root / "self").mkdir()
        (root / "uptime").write_text("1.0 1.0\n")

    def set(self, pid, state, group=GROUP, *, session=SESSION, start=START):
        (self.root / str(pid)).mkdir(exist_ok=True)
        fields = " ".join(["0"] * 15)
        (self.root / str(pid) / "stat").write_text(
            f"{pid} (p) {state} 1 {group} {session} {fields} {start}\n"
        )

    def remove(self, pid):
        (self.root / str(pid) / "stat").unlink()

    def sleep(self, seconds):
        self.now += seconds
        if self.before_next_look:
            self.before_next_look()

    def ended(self, *groups, deadline=1.0, owned=()):
        return tarnwick._linux_proc_terminal_process_groups(
            groups, deadline=deadline, proc_root=self.root, owned_process_groups=owned
        )


@pytest.fixture
def processes(tmp_path, monkeypatch):
    table = Processes(tmp_path)
    monkeypatch.setattr(
        tarnwick, "time", SimpleNamespace(monotonic=lambda: table.now, sleep=table.sleep)
    )
    return table


def owned(group=GROUP, anchor=ANCHOR, *, start=START):
    return tarnwick._OwnedProcessGroup(group, group, START, SESSION, anchor, start)


@pytest.mark.parametrize(
    ("table", "expected"),
    [
        # The anchor alone is left, unreaped.
        ({ANCHOR: "Z"}, {GROUP}),
        # A grandchild of the worker still runs in the group.
        ({ANCHOR: "Z", 102: "S"}, set()),
        ({ANCHOR: "Z", 102: "X", 103: "Z"}, {GROUP}),
        ({ANCHOR: "S", 102: "Z"}, set()),
        # Everything was reaped: nothing was seen to end.
        ({}, set()),
    ],
)
def test_a_group_has_ended_when_its_members_are_seen_dead(processes, table, expected):
    for pid, state in table.items():
        processes.set(pid, state)
    processes.set(300, "S", 300)

    assert processes.ended(GROUP, owned=[owned()]) == expected


def test_each_group_is_judged_by_its_own_members(processes):
    processes.set(ANCHOR, "Z")
    processes.set(OTHER_ANCHOR, "S", OTHER_GROUP)

    assert processes.ended(
        GROUP, OTHER_GROUP, owned=[owned(), owned(OTHER_GROUP, OTHER_ANCHOR)]
    ) == {GROUP}


def test_a_last_member_is_waited_for(processes):
    processes.set(ANCHOR, "Z")
    processes.set(102, "S")
    processes.before_next_look = lambda: processes.now > 0.1 and processes.set(102, "Z")

    assert processes.ended(GROUP, owned=[owned()]) == {GROUP}
    assert 0.1 < processes.now < 0.2


@pytest.mark.parametrize(
    "stranger",
    [{"start": START + 1}, {"session": SESSION + 1}, {"group": 300}],
    ids=lambda change: next(iter(change)),
)
def test_a_reused_anchor_pid_proves_nothing_for_any_group(processes, stranger):
    processes.set(ANCHOR, "Z")
    processes.set(OTHER_ANCHOR, "Z", **{"group": OTHER_GROUP, **stranger})

    assert (
        processes.ended(GROUP, OTHER_GROUP, owned=[owned(), owned(OTHER_GROUP, OTHER_ANCHOR)])
        == set()
    )


def test_an_unreadable_member_or_record_proves_nothing(processes):
    processes.set(ANCHOR, "Z")
    assert processes.ended(GROUP, owned=[owned(anchor=None)]) == set()
    assert processes.ended(GROUP, owned=[owned(), owned(OTHER_GROUP, ANCHOR)]) == {GROUP}
    assert processes.ended(GROUP, OTHER_GROUP, owned=[owned(), owned(OTHER_GROUP, ANCHOR)]) == set()

    (processes.root / "102").mkdir()
    (processes.root / "102" / "stat").write_text("102 (half")
    assert processes.ended(GROUP, owned=[owned()]) == set()
