"""One writer for each data directory, and what each producer hears from it."""

import threading
from concurrent.futures import ThreadPoolExecutor
from types import SimpleNamespace
from unittest.mock import Mock

import pytest
from contributor_store import event
from processes import wait_until

from quillmere.persistence import belvassor
from quillmere.persistence.belvassor import (
    ContributorCaptureBundle,
    ContributorPersistenceClosed,
    ContributorPersistenceConfigurationError,
    ContributorPersistenceCoordinator,
    acquire_contributor_persistence_runtime,
)


def bundle(mutation=print):
    return ContributorCaptureBundle(mutation, (event("a"),), 1)


class Owner:
    """Commits nothing; says of each bundle what its mutation returns."""

    dialect = "sqlite"

    def __init__(self):
        self.may_commit = threading.Event()
        self.may_commit.set()
        self.groups = 0

    def _commit_contributor_capture_group(self, bundles):
        assert self.may_commit.wait(60)
        self.groups += 1
        return [bundle.source_mutation() for bundle in bundles]


@pytest.fixture
def owner():
    return Owner()


@pytest.fixture
def coordinator(owner):
    coordinator = ContributorPersistenceCoordinator(transaction_owner=owner)
    yield coordinator
    owner.may_commit.set()
    coordinator.stop(drain_timeout=60)


def submit_together(coordinator, owner, *mutations):
    """What the producers of one group get: values, or the errors that were raised."""
    owner.may_commit.clear()
    with ThreadPoolExecutor(len(mutations) + 1) as pool:
        first = pool.submit(coordinator.submit, bundle(lambda: "first"))
        wait_until(lambda: coordinator._queue._inflight)
        futures = []
        for mutation in mutations:
            futures.append(pool.submit(coordinator.submit, bundle(mutation)))
            wait_until(lambda: coordinator.depth == len(futures) + 1)
        owner.may_commit.set()
        assert first.result(60) == "first"
        return [future.exception(60) or future.result() for future in futures]


def test_each_producer_gets_its_own_outcome(coordinator, owner):
    refusal = ValueError("refused")
    results = submit_together(coordinator, owner, lambda: 1, lambda: refusal, lambda: None)
    assert results[:2] == [1, refusal]
    assert str(results[2]) == "contributor capture completed without a result"
    assert owner.groups == 2
    assert (coordinator.depth, coordinator.bytes_used) == (0, 0)


def test_whatever_ends_a_commit_fails_the_whole_group_and_not_the_writer(coordinator, owner):
    request = SystemExit(3)

    def leave():
        raise request

    assert submit_together(coordinator, owner, lambda: 1, leave) == [request, request]
    owner._commit_contributor_capture_group = lambda bundles: ()
    with pytest.raises(RuntimeError, match="wrong outcome count"):
        coordinator.submit(bundle())
    writers = [thread for thread in threading.enumerate() if thread is coordinator._thread]
    assert [(writer.name, writer.daemon) for writer in writers] == [
        ("quillmere-contributor-persistence", True)
    ]


def test_a_broken_ticket_leaves_no_producer_waiting(coordinator, owner, monkeypatch):
    monkeypatch.setattr(threading, "excepthook", lambda report: None)
    complete, failure = coordinator._queue.complete, MemoryError()

    def fail_once(ticket):
        coordinator._queue.complete = complete
        raise failure

    def break_first():
        coordinator._queue.complete = fail_once
        return 1

    assert submit_together(coordinator, owner, break_first, lambda: 2, lambda: 3) == [
        1,
        failure,
        failure,
    ]
    assert coordinator.submit(bundle(lambda: 4)) == 4  # by a new writer


def test_stopping_drains(owner):
    coordinator = ContributorPersistenceCoordinator(transaction_owner=owner)
    owner.may_commit.clear()
    with pytest.raises(TimeoutError, match="durable commit timed out"):
        coordinator.submit(bundle(lambda: 1), timeout=0.01)
    with pytest.raises(ValueError, match="drain_timeout must be non-negative"):
        coordinator.stop(drain_timeout=-0.5)
    with pytest.raises(TimeoutError, match="did not drain"):
        coordinator.stop(drain_timeout=0)
    with pytest.raises(ContributorPersistenceClosed, match="admission is closed"):
        coordinator.submit(bundle())
    owner.may_commit.set()
    coordinator.stop(drain_timeout=60)
    assert (owner.groups, coordinator.depth) == (1, 0)
    coordinator._thread = Mock(**{"is_alive.return_value": False})
    coordinator.stop(drain_timeout=60)
    coordinator._thread.join.assert_called_once_with(timeout=60)
    with pytest.raises(ContributorPersistenceClosed, match="cannot restart"):
        coordinator.submit(bundle())


def test_groups_go_to_the_owner_registered_longest():
    router = belvassor._ContributorTransactionRouter()
    with pytest.raises(ContributorPersistenceClosed, match="no transaction owner"):
        router._commit_contributor_capture_group(())
    a, b = (
        SimpleNamespace(_commit_contributor_capture_group=lambda bundles, name=name: [name])
        for name in "ab"
    )
    for owner in (a, b, a):
        router.register(owner)
    seen = [(router.owner_count, *router._commit_contributor_capture_group(()))]
    for leave, join in ((a, None), (a, a), (b, None)):
        router.unregister(leave)
        if join:
            router.register(join)
        seen.append((router.owner_count, *router._commit_contributor_capture_group(())))
    assert seen == [(3, "a"), (2, "a"), (2, "b"), (1, "a")]
    with pytest.raises(RuntimeError, match="owner is not registered"):
        router.unregister(b)
    with pytest.raises(TypeError, match="must own _commit_contributor_capture_group"):
        router.register(print)


# --- the runtime of a data directory ------------------------------------------------------


def acquire(folder, owner):
    return acquire_contributor_persistence_runtime(
        data_directory=str(folder), transaction_owner=owner
    )


def test_owners_of_one_directory_share_its_runtime(tmp_path, owner):
    (tmp_path / "link").symlink_to(tmp_path / "data")
    first, second = acquire(tmp_path / "data", owner), acquire(tmp_path / "link", owner)
    assert first.coordinator is second.coordinator
    with pytest.raises(ContributorPersistenceConfigurationError, match="conflicting persistence"):
        acquire(tmp_path / "data", Owner())
    with pytest.raises(ContributorPersistenceConfigurationError, match="no stable backend"):
        acquire(tmp_path / "data", object())
    with pytest.raises(ValueError, match="data_directory must be a non-empty string"):
        acquire("", owner)

    first.release()
    first.release()
    assert second.coordinator.submit(bundle(lambda: 1)) == 1
    second.release()
    new = acquire(tmp_path / "data", Owner())
    assert new.coordinator is not first.coordinator
    new.release()


def test_a_runtime_that_does_not_drain_takes_no_new_owner(tmp_path, owner):
    handle = acquire(tmp_path, owner)
    owner.may_commit.clear()
    with pytest.raises(TimeoutError):
        handle.coordinator.submit(bundle(lambda: 1), timeout=0)
    with pytest.raises(TimeoutError, match="did not drain"):
        handle.release(drain_timeout=0)
    with pytest.raises(ContributorPersistenceClosed, match="still draining"):
        acquire(tmp_path, owner)
    owner.may_commit.set()
    handle.release(drain_timeout=60)
    acquire(tmp_path, owner).release()


def test_a_writer_that_could_not_start_needs_no_draining(tmp_path, owner, monkeypatch):
    handle = acquire(tmp_path, owner)

    def refuse(*arguments):
        raise RuntimeError("can't start new thread")

    with monkeypatch.context() as system:
        system.setattr(threading, "_start_new_thread", refuse)
        with pytest.raises(RuntimeError, match="can't start new thread"):
            handle.coordinator.submit(bundle())
    handle.release()


def test_one_directory_has_one_reserve(tmp_path, owner):
    handle = acquire(tmp_path, owner)
    policy = belvassor.default_contributor_disk_reserve_policy()
    assert handle.check_disk_admission() is None
    with pytest.raises(belvassor.ContributorAdmissionBackpressure):
        handle.configure_disk_pressure(policy=policy, free_usable_bytes=lambda: 0)
    other = belvassor.ContributorDiskReservePolicy(1, 1, 0, 0, 0, 0)
    with pytest.raises(ContributorPersistenceConfigurationError, match="conflicting disk reserve"):
        handle.configure_disk_pressure(policy=other, free_usable_bytes=lambda: 1)
    with pytest.raises(belvassor.ContributorAdmissionBackpressure):  # by the first probe
        handle.ensure_disk_pressure(policy=other, free_usable_bytes=lambda: 1)
    handle.release()
