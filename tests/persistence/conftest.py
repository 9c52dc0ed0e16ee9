"""Contributor stores on SQLite and, where a server is installed, on PostgreSQL."""

import os

import pytest
from contributor_store import StorePlace
from postgres_server import PostgresServer, find_programs

from quillmere.persistence.store import Store


@pytest.fixture(autouse=True)
def rows_with_names_only(monkeypatch):
    """As PostgreSQL gives them; a Store may have the same made of SQLite's."""
    connect = Store._connect

    def connect_for_mappings(store):
        connection = connect(store)
        connection.row_factory = lambda cursor, row: {
            column[0]: value for column, value in zip(cursor.description, row, strict=True)
        }
        return connection

    monkeypatch.setattr(Store, "_connect", connect_for_mappings)


@pytest.fixture(scope="session")
def postgres():
    programs = find_programs()
    if programs is None:
        missing = "PostgreSQL is not installed: its tests are left out"
        (pytest.fail if os.environ.get("CI") else pytest.skip)(missing)
    server = PostgresServer(programs)
    yield server
    server.stop()


@pytest.fixture
def database(postgres):
    """The address of an empty one."""
    with postgres.empty_database() as url:
        yield url


@pytest.fixture(params=["sqlite", "postgres"])
def place(request, tmp_path):
    """Where a test opens its stores: an empty database of each kind in turn."""
    url = request.getfixturevalue("database") if request.param == "postgres" else None
    place = StorePlace(tmp_path / "store", url)
    yield place
    for store in place.opened:
        store.close()


@pytest.fixture
def store(place):
    return place.open()
