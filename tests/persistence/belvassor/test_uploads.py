"""Every captured event arrives at the service, whoever dies on the way."""

import random
from collections import defaultdict
from hashlib import sha256
from pathlib import Path

import pytest
import run_uploader
from contributor_service import HeldAnswer
from contributor_store import capture, event, rows
from delivery import checkpoint_chain
from processes import programs, wait_until


@pytest.fixture
def start_uploader(place, service):
    """Starts one as a process of its own, whose clock may be ahead."""
    data_dir, url = place.arguments
    with programs() as start:
        yield lambda clock_offset=0: start(
            *(run_uploader.__file__, data_dir, url or "", service.address, clock_offset),
            service.signing.root_text,
        )


def said(process):
    return process.stdout.readline().strip()


def is_delivered(store):
    (left,) = rows(
        store,
        "SELECT (SELECT COUNT(*) FROM contributor_event_outbox)"
        " + (SELECT COUNT(*) FROM contributor_events)"
        " + (SELECT COUNT(*) FROM contributor_upload_attempts WHERE state = 'status_polling')",
    )
    return left == (0,)


def contents(store):
    tables = "upload_attempts accepted_checkpoints compaction_watermarks events event_outbox"
    return [
        sorted(rows(store, f"SELECT * FROM contributor_{name}"), key=str) for name in tables.split()
    ]


def every_third_again(words):
    return [word if number % 3 else "retryable" for number, word in enumerate(words)]


def fail(words):
    raise ConnectionError


def test_every_event_arrives(place, service, start_uploader):
    store = place.open()
    for instance in ("one", "two"):
        capture(store, *(event(number, instance=instance) for number in range(150)))
    captured = rows(
        store, "SELECT final_envelope_bytes, final_envelope_sha256 FROM contributor_events"
    )

    lost = HeldAnswer()
    service.next_answers.append(lost)
    first = start_uploader()
    assert said(first) == "lease 1"
    assert lost.requested.wait(60)
    first.kill()
    assert said(start_uploader()) == "no lease"

    late = HeldAnswer()
    service.next_answers.append(late)
    second = start_uploader(100)
    assert said(second) == "lease 2"
    assert late.requested.wait(60)

    service.next_answers += [every_third_again, fail]
    third = start_uploader(200)
    assert said(third) == "lease 3"
    wait_until(lambda: is_delivered(store), 60)

    before = contents(store)
    late.released.set()
    errors = second.communicate(timeout=60)[1]
    assert "uploader lease epoch is no longer current" in errors
    assert contents(store) == before
    lost.released.set()

    assert {(envelope, sha256(envelope).hexdigest()) for envelope in service.received} == set(
        captured
    )
    assert len(service.received) > len(captured) == 300
    assert rows(
        store,
        "SELECT instance_id, confirmed_sequence FROM contributor_compaction_watermarks"
        " ORDER BY instance_id",
    ) == [("one", 150), ("two", 150)]


def test_scattered_refusals_are_delivered(uploader, store, service, clock):
    """Each needs an attempt of its own, while the first one waits for all of them."""

    def refuse(words):
        return [*every_third_again(words)[:-1], "retryable"]

    capture(store, *map(event, range(20)))
    service.next_answers.append(refuse)
    for _ in range(10):
        uploader.acquire_lease()
        uploader.run_cycle()
        clock.seconds += 1
    assert is_delivered(store)
    assert len(service.received) == 28


@pytest.mark.whole_search
@pytest.mark.parametrize("place", ["sqlite"], indirect=True)  # the chain is checked in its file
def test_killed_uploaders_settle_each_event_once(place, service, start_uploader):
    store = place.open()
    capture(store, *map(event, range(2000)))
    service.signing.set_key("key")
    service.signing.publish()
    service.rejecting_key = lambda sequence: "key" if sequence % 9 == 0 else None
    rng = random.Random(1)
    requests = []
    service.is_settled = lambda sequence: sequence <= 8 * len(requests)
    answer = service.status

    def status(body):
        requests.append(body)
        said = answer(body)
        if rng.random() < 0.2:
            del said["items"][len(said["items"]) // 2 :]
        return said

    service.status = status
    kills = 0
    while not is_delivered(store):
        process = start_uploader(100 * kills)
        enough = len(requests) + rng.randrange(5, 50)
        wait_until(lambda enough=enough: len(requests) >= enough or is_delivered(store), 60)
        process.kill()
        kills += 1
    assert kills > 5

    (path,) = Path(place.arguments[0]).glob("*.sqlite3")
    assert checkpoint_chain.find_faults(path) == []
    assert rows(store, "SELECT confirmed_sequence FROM contributor_compaction_watermarks") == [
        (2000,)
    ]
    roots = defaultdict(list)
    for *root, start, end in rows(
        store,
        "SELECT root_sequence_start, root_sequence_end, sequence_start, sequence_end"
        " FROM contributor_status_range_work ORDER BY sequence_start",
    ):
        roots[tuple(root)].append((start, end))
    for (first, last), parts in roots.items():
        assert [first, *(end + 1 for _, end in parts)] == [*(start for start, _ in parts), last + 1]
