"""Contributor stores for tests, and events to put into them."""

from quillmere.persistence import belvassor
from quillmere.persistence.contributor_events import prepare_contributor_event
from quillmere.persistence.store import PostgresStore, Store

WALLET = "0x" + "ab" * 20
# The standard reserve is more than a small temporary file system has.
SMALL_RESERVE = belvassor.ContributorDiskReservePolicy(1, 1, 0, 0, 0, 0)


def open_store(data_dir, url=None, *, disk_policy=SMALL_RESERVE, **options):
    """In the data directory, or on the server that the address names."""
    options["disk_policy"] = disk_policy
    return PostgresStore(data_dir, url, **options) if url else Store(data_dir, **options)


class StorePlace:
    """Where stores of one database are opened, also by other processes: `open_store(*arguments)`."""

    def __init__(self, data_dir, url=None):
        self.arguments = (str(data_dir), url)
        self.opened = []

    def open(self, **options):
        self.opened.append(open_store(*self.arguments, **options))
        return self.opened[-1]


def event(record, *, instance="one", event_type="made", payload=None):
    return prepare_contributor_event(
        event_type=event_type,
        event_schema_version="1",
        wallet_address=WALLET,
        instance_id=instance,
        occurred_at_utc="2026-01-01T00:00:00.000000Z",
        source_record_type="record",
        source_record_id=str(record),
        payload=payload or {"record": str(record)},
    )


def capture(store, *events, mutation=lambda cursor: None):
    return store.capture_contributor_events(source_mutation=mutation, prepared_events=events)


def rows(store, sql, *values):
    """What a statement, written with "?", finds; a tuple for each row."""

    def read(cursor, dialect):
        text = sql.replace("?", belvassor._placeholder(dialect))
        found = cursor.execute(text, values).fetchall()
        return [tuple(row.values()) if isinstance(row, dict) else tuple(row) for row in found]

    return store._run_contributor_read(read)


def write(store, sql, *values):
    """Runs a statement, written with "?"."""
    store._run_contributor_transaction(
        lambda cursor, dialect: cursor.execute(
            sql.replace("?", belvassor._placeholder(dialect)), values
        )
    )
