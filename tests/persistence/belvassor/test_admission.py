"""What is admitted, in which groups it is handed out, and when the disk says no."""

import threading
from types import SimpleNamespace

import pytest
from contributor_store import capture, event

from quillmere.persistence import belvassor
from quillmere.persistence.belvassor import (
    BoundedCaptureAdmissionQueue,
    ContributorAdmissionBackpressure,
    ContributorCaptureBundle,
    ContributorDiskPressureGate,
    ContributorDiskReservePolicy,
    ContributorPersistenceClosed,
    capture_bundle_admission_bytes,
)

MIB = 1024 * 1024


def bundle(size=1):
    return ContributorCaptureBundle(print, (event("a"),), size)


def sizes(group):
    return [ticket.bundle.admission_size_bytes for ticket in group]


@pytest.mark.parametrize(
    ("arguments", "error", "message"),
    [
        ((None, (), 0), TypeError, "source_mutation must be callable"),
        ((print, (), 0), ValueError, "prepared_events must not be empty"),
        ((print, (1,), True), ValueError, "admission_size_bytes must be a positive integer"),
        ((print, (1,), 0), ValueError, "admission_size_bytes must be a positive integer"),
    ],
)
def test_faulty_bundles(arguments, error, message):
    with pytest.raises(error, match=message):
        ContributorCaptureBundle(*arguments)


def test_charge_of_a_bundle():
    events = [SimpleNamespace(metadata_bytes=b"x" * 100, payload_bytes=b"x" * 200)]
    assert capture_bundle_admission_bytes(iter(events * 2)) == 2 * 1324
    with pytest.raises(belvassor.ContributorEventIntegrityConflict, match="must expose canonical"):
        capture_bundle_admission_bytes([SimpleNamespace(metadata_bytes=b"")])


def test_a_full_queue_refuses_until_a_bundle_is_complete():
    queue = BoundedCaptureAdmissionQueue(max_bundles=3, max_bytes=10, clock=lambda: 0.0)
    first = queue.admit(bundle(6))
    queue.admit(bundle(4))
    for refused in (bundle(1), bundle(4 * MIB + 1)):
        with pytest.raises(ContributorAdmissionBackpressure):
            queue.admit(refused)
    with pytest.raises(RuntimeError, match="not in flight"):
        queue.complete(first)

    queue.close()
    group = queue.take_group(stop_event=threading.Event())
    assert (sizes(group), queue.depth, queue.bytes_used) == ([6, 4], 2, 10)
    assert queue.oldest() in group
    queue.complete(first)
    assert (queue.items(), queue.depth, queue.bytes_used) == (group[1:], 1, 4)
    with pytest.raises(ContributorPersistenceClosed, match="admission is closed"):
        queue.admit(bundle(4 * MIB + 1))


def test_a_finished_bundle_answers_at_once_whoever_else_waits():
    for _ in range(300):
        ticket = BoundedCaptureAdmissionQueue().admit(bundle())
        others = [threading.Thread(target=ticket.wait) for _ in range(2)]
        for other in others:
            other.start()
        ticket.finish(result="stored")
        assert ticket.wait(0) == "stored"
        for other in others:
            other.join()


@pytest.mark.parametrize(
    ("queued", "groups"),
    [
        ([1] * 300, [[1] * 256, [1] * 44]),
        ([3 * MIB, 2 * MIB], [[3 * MIB], [2 * MIB]]),
        ([2 * MIB, 2 * MIB, 1], [[2 * MIB, 2 * MIB], [1]]),
        ([4 * MIB, 1], [[4 * MIB], [1]]),
    ],
)
def test_groups_are_cut_by_number_and_size(queued, groups):
    queue = BoundedCaptureAdmissionQueue()
    for size in queued:
        queue.admit(bundle(size))
    queue.close()
    stop = threading.Event()
    taken = [sizes(queue.take_group(stop_event=stop)) for _ in groups]
    assert taken == groups
    assert queue.take_group(stop_event=stop) == ()


def test_a_group_waits_for_company_as_long_as_its_oldest_bundle_may():
    now = 0.0
    queue = BoundedCaptureAdmissionQueue(clock=lambda: now)
    queue.admit(bundle())
    taken = []
    stop = threading.Event()
    taker = threading.Thread(
        target=lambda: taken.append(queue.take_group(stop_event=stop, max_wait_seconds=0.01))
    )
    taker.start()
    taker.join(0.1)
    assert not taken  # however often it looked: the queue's clock stands still
    queue.admit(bundle(2))
    now = 0.01
    taker.join(10)
    assert sizes(taken[0]) == [1, 2]
    stop.set()
    assert queue.take_group(stop_event=stop) == ()
    full = BoundedCaptureAdmissionQueue(clock=iter([0.0]).__next__)  # read at the admission only
    full.admit(bundle(4 * MIB))
    assert sizes(full.take_group(stop_event=stop)) == [4 * MIB]


def test_the_reserve_is_kept_with_a_margin():
    policy = belvassor.default_contributor_disk_reserve_policy()
    assert policy.reserve_bytes == 520 * MIB
    gate = ContributorDiskPressureGate(policy)

    def observe(free, **options):
        state = gate.observe(free_usable_bytes=free, pending_bytes=7, **options)
        return state.paused, state.automatic_resume

    assert observe(520 * MIB, corruption_check_outstanding=True) == (False, False)
    assert observe(520 * MIB - 1) == (True, False)
    assert observe(584 * MIB - 1) == (True, False)
    assert observe(584 * MIB, corruption_check_outstanding=True) == (True, False)
    assert observe(584 * MIB) == (False, True)
    assert observe(584 * MIB) == (False, False)
    with pytest.raises(ValueError, match="free_usable_bytes must be a non-negative integer"):
        observe(1.0)


@pytest.mark.parametrize(
    ("values", "message"),
    [
        ((1, 1, True, 0, 0, -1), "transaction_and_wal_bytes must be a non-negative integer"),
        ((-1, 0, 0, 0, 0, 0), "max_in_flight_work must be a non-negative integer"),
        ((1, 0, 0, 0, 0, 0), "max_transaction_or_event_bytes must be positive"),
    ],
)
def test_faulty_reserves(values, message):
    with pytest.raises(ValueError, match=message):
        ContributorDiskReservePolicy(*values)


def test_captures_pause_while_the_disk_is_full(place):
    free = 1
    store = place.open(free_usable_bytes=lambda: free)
    capture(store, event("a"))
    free = 0
    with pytest.raises(ContributorAdmissionBackpressure, match="paused at the durable disk"):
        capture(store, event("b"))
    assert store._runtime.last_disk_state.paused
    free = 1
    assert capture(store, event("b")).instance_sequences == (2,)
