"""What all statements and stored values pass through."""

import sqlite3
from dataclasses import replace
from types import SimpleNamespace

import pytest

from quillmere.persistence import belvassor
from quillmere.persistence.ambrecott import ReceiptTrustValidationError


def test_markers_of_the_dialects():
    assert [belvassor._placeholder(dialect) for dialect in ("sqlite", "postgres")] == ["?", "%s"]
    with pytest.raises(ValueError, match="unsupported contributor persistence dialect 'SQLite'"):
        belvassor._placeholder("SQLite")


def test_rows_answer_by_name_or_place():
    connection = sqlite3.connect(":memory:")
    plain = belvassor._fetchone(connection.cursor(), "SELECT ? AS wallet, 7 AS epoch", ["w"])
    connection.row_factory = sqlite3.Row
    named = belvassor._fetchall(connection.cursor(), "SELECT 7 AS epoch", ())[0]
    assert belvassor._row_value(plain, "epoch", 1) == 7
    assert belvassor._row_value(named, "epoch", 5) == 7
    assert belvassor._row_value(named, "lease_epoch", 0) == 7
    with pytest.raises(KeyError):
        belvassor._row_value({"epoch": 7}, "lease_epoch")


@pytest.mark.parametrize(
    ("count", "known"), [({"rowcount": 1}, 1), ({"rowcount": None}, -1), ({}, -1)]
)
def test_counts_of_changed_rows(count, known):
    assert belvassor._rowcount(SimpleNamespace(**count)) == known


@pytest.mark.parametrize(
    ("check", "error", "message"),
    [
        (lambda: belvassor._normalized_wallet("ab" * 20), ValueError, "wallet_address is invalid"),
        (
            lambda: belvassor._bounded_utf8("", "owner"),
            ValueError,
            "owner must be 1-256 UTF-8 bytes",
        ),
        (lambda: belvassor._bounded_utf8("\ud800", "owner"), UnicodeEncodeError, "surrogates"),
        (lambda: belvassor._bounded_ascii("é", "code"), ValueError, "code must be printable ASCII"),
        (lambda: belvassor._lower_hash("A" * 64, "hash"), ValueError, "hash must be 64 lowercase"),
        (
            lambda: belvassor._positive_uint64(True, "n"),
            ValueError,
            "n must be a positive unsigned",
        ),
        (lambda: belvassor._canonical_utc(5, "at"), ReceiptTrustValidationError, "at must be a"),
        (lambda: belvassor._decode_b64url("a=", "key"), ReceiptTrustValidationError, "unpadded"),
        (
            lambda: belvassor._strict_json_object(b""),
            ReceiptTrustValidationError,
            "size is invalid",
        ),
    ],
)
def test_refused_values(check, error, message):
    """Some wrappers turn the refusal of the receipt checks into a plain ValueError."""
    with pytest.raises(ValueError, match=message) as caught:
        check()
    assert caught.type is error


def test_the_clock_writes_a_fraction_only_when_there_is_one():
    assert len(belvassor._utc_now()) in (20, 27)
    assert belvassor._parse_utc(belvassor._utc_now()).year >= 2024


def test_only_connections_that_keep_what_they_commit_may_write(tmp_path):
    connection = sqlite3.connect(tmp_path / "file")
    settings = belvassor.configure_sqlite_contributor_writer(connection)
    assert settings == belvassor.SQLiteWriterDurabilitySettings("wal", True, "FULL", 5000)
    connection.execute("PRAGMA synchronous = NORMAL")
    connection.row_factory = lambda cursor, row: {cursor.description[0][0]: row[0]}
    assert belvassor.read_sqlite_writer_durability_settings(connection) == replace(
        settings, synchronous="NORMAL"
    )
    with pytest.raises(
        belvassor.ContributorPersistenceConfigurationError, match="requires WAL, got 'memory'"
    ):
        belvassor.configure_sqlite_contributor_writer(sqlite3.connect(":memory:"))


def test_the_text_of_a_table():
    ddl = belvassor.contributor_sqlite_ddl("contributor_events")
    assert ddl.startswith("CREATE TABLE IF NOT EXISTS contributor_events (")
    with pytest.raises(RuntimeError, match="canonical SQLite DDL missing for contributor"):
        belvassor.contributor_sqlite_ddl("contributor")
