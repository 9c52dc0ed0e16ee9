"""Simulations and evaluations as a contributor's store retains them."""

from contributor_store import WALLET

from quillmere.persistence.belvassor import _placeholder
from quillmere.persistence.contributor_event_consent import (
    ContributorEventConsent,
    ContributorEventConsentGate,
)

_OWNER = {"instance_id": "i", "author_id": "a"}


def new_gate(version="1", effective="2026-01-01T00:00:00Z", **options):
    return ContributorEventConsentGate(ContributorEventConsent(version, effective), **options)


def add(store, table, *rows):
    """Adds rows, given as dictionaries, in one transaction."""

    def insert(cursor, dialect):
        for row in rows:
            values = ", ".join([_placeholder(dialect)] * len(row))
            statement = f"INSERT INTO {table} ({', '.join(row)}) VALUES ({values})"
            cursor.execute(statement, tuple(row.values()))

    store._run_contributor_transaction(insert)


def add_owner(store):
    add(store, "authors", {"id": "a", "wallet_address": WALLET})
    add(store, "instances", {"id": "i", "instance_key": "one", "library_version": "7"})


def simulation(key, **columns):
    row = {"id": key, "graph_json": "{}", "resolved_context_json": "{}", "era_number": 1}
    return _OWNER | row | {"status": "running", "created_at": 1.8e9} | columns


def evaluation(key, number, **columns):
    row = {"contributor_source_id": key, "eval_id": number, "timestamp": 1.8e9, "era_number": 1}
    return _OWNER | row | {"graph_json": "{}", "metaparameters": "{}", "tree_depth": 1} | columns
