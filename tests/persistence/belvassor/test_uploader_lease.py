"""One uploader at a time: who gets the lease, who keeps it, who is fenced off."""

import threading
from contextlib import suppress
from functools import partial

import psycopg
import pytest
from contributor_store import open_store

from quillmere.persistence import belvassor
from quillmere.persistence.belvassor import ContributorEventIntegrityConflict


def at(second):
    return f"2026-02-01T00:00:{second:02d}Z"


def acquire(store, owner, now, expiry, directory="directory"):
    return belvassor.acquire_uploader_lease(
        repository=store,
        data_directory_id=directory,
        owner_id=owner,
        now_utc=at(now),
        expires_at_utc=at(expiry),
    )


def test_transitions(store):
    release = partial(
        belvassor.release_uploader_lease, repository=store, data_directory_id="directory"
    )
    for owner, now, expiry, epoch in (
        ("a", 0, 10, 1),
        ("a", 5, 8, 1),  # a renewal may shorten it
        ("b", 7, 20, None),
        ("b", 8, 20, 2),  # at its expiry it has lapsed
        ("a", 9, 20, None),
        ("b", 30, 40, 3),  # its own, but a new tenure
    ):
        assert acquire(store, owner, now, expiry) == epoch, (owner, now)
    assert not release(owner_id="a")
    assert release(owner_id="b")
    assert acquire(store, "a", 31, 40) == 1


def test_only_the_current_tenure_passes(store):
    acquire(store, "a", 0, 10)
    acquire(store, "b", 10, 20)

    def held(owner, now, epoch):
        return belvassor.uploader_lease_is_held(
            repository=store,
            data_directory_id="directory",
            owner_id=owner,
            now_utc=at(now),
            lease_epoch=epoch,
        )

    def fence(owner, now, epoch):
        store._run_contributor_transaction(
            lambda cursor, dialect: belvassor.require_uploader_lease_epoch(
                cursor,
                dialect=dialect,
                data_directory_id="directory",
                owner_id=owner,
                lease_epoch=epoch,
                now_utc=at(now),
            )
        )

    assert held("b", 19, 2) and held("b", 19, None)
    fence("b", 19, 2)
    for stale in (("b", 20, 2), ("b", 19, 1), ("a", 9, 1)):
        assert not held(*stale)
        with pytest.raises(ContributorEventIntegrityConflict, match="no longer current"):
            fence(*stale)
    for epoch in (0, True):
        with pytest.raises(ValueError, match="lease_epoch must be a positive unsigned"):
            held("b", 19, epoch)


def test_a_lease_has_to_last(store):
    with pytest.raises(ValueError, match="expires_at_utc must be later than now_utc"):
        acquire(store, "a", 5, 5)
    assert acquire(store, "b", 5, 6) == 1


def test_of_uploaders_that_start_at_once_one_gets_it(place):
    stores = [place.open() for _ in range(4)]
    rounds = 20
    start = threading.Barrier(len(stores))
    epochs = []

    def work(number):
        for directory in range(rounds):
            start.wait(60)
            epochs.append(acquire(stores[number], str(number), 0, 10, str(directory)))

    threads = [threading.Thread(target=work, args=(number,)) for number in range(len(stores))]
    for thread in threads:
        thread.start()
    for thread in threads:
        thread.join()
    assert epochs.count(1) == rounds
    assert epochs.count(None) == rounds * (len(stores) - 1)


def test_a_lease_may_be_released_while_another_uploader_asks_for_it(
    tmp_path, database, before_statement
):
    store = open_store(tmp_path, database)
    acquire(store, "a", 0, 10)

    def release():
        with psycopg.connect(database) as other, suppress(psycopg.errors.LockNotAvailable):
            other.execute("SET lock_timeout = 10")
            other.execute("DELETE FROM contributor_uploader_leases")

    before_statement(2, release)
    assert acquire(store, "b", 5, 20) in (None, 1)
    store.close()
