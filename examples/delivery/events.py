"""Makes what was evaluated into events for the service, as far as the contributor has agreed to that.

The searches only keep their record. Whoever delivers takes over what is new there, and gives the
events numbers of its own: so no copy of a data directory has another event under the same number.
"""

import json
import sqlite3
from contextlib import closing
from dataclasses import asdict
from importlib import metadata
from pathlib import Path
from types import SimpleNamespace

from local_search.rotations import ROTATIONS
from local_search.signals import names

from quillmere import private_files
from quillmere.auth_onboarding.identity import resolve_identity_for_data_dir
from quillmere.persistence import ambrecott, doskavel
from quillmere.persistence.contributor_event_consent import (
    ContributorEventConsent,
    ContributorEventConsentGate,
)
from quillmere.persistence.search_tracking_schema import CONTRIBUTOR_STATS_SQLITE_DDLS
from quillmere.persistence.store import Store
from quillmere.search_tracking import SearchTracker

CONSENT_FILE = "consent.json"
CONSENT = {
    "agreed_to": "The service gets a record of every signal that I evaluate,"
    " also of those from before today.",
    "consent_version": "1",
    "effective_at_utc": "2000-01-01T00:00:00Z",
}
WALLET_FILE = "identity.json"
NOBODY = f"0x{0:040}"  # the wallet of whoever has entered none
BATCH_SIZE = 50  # the events of as many fit into one bundle, however large

# What the search has on record, under the names that the store has for it. Of an error only the kind
# leaves the record: its text may name a file, a customer or a key.
_UNCAPTURED = """
SELECT evaluations.rowid AS record_row,
    evaluations.eval_id AS contributor_source_id,
    (julianday(COALESCE(finalized_at, 'now')) - 2440587.5) * 86400 AS timestamp,
    COALESCE(algorithm, 'genetic') AS source,
    COALESCE(era_number, 1) AS era_number,
    named_universe,
    evaluations.graph_json,
    '{}' AS metaparameters,
    json_extract(per_column_inventory_json, '$.columns') AS per_column_stats_json,
    evaluations.sharpe,
    json_extract(generated_stats_json, '$.returns') AS returns,
    json_extract(generated_stats_json, '$.turnover') AS turnover,
    json_extract(generated_stats_json, '$.drawdown') AS drawdown,
    json_extract(generated_stats_json, '$.delta_exposure') AS delta_exposure,
    json_extract(generated_stats_json, '$.max_weight') AS max_weight,
    json_extract(generated_stats_json, '$.quality_score') AS quality_score,
    json_extract(generated_stats_json, '$.correlation') AS agent_is_correlation,
    json_extract(threshold_gate_json, '$.stats_verdict') AS stats_verdict_json,
    json_extract(threshold_gate_json, '$.correlation_verdict') AS correlation_verdict_json,
    json_extract(threshold_gate_json, '$.mi_verdict') AS mi_verdict_json,
    passed AS passed_thresholds,
    elapsed_seconds AS expression_elapsed_seconds,
    rejection_reason,
    failure_reason,
    CASE failure_category WHEN 'expected_rejection' THEN failure_detail_json END AS failure_detail
FROM evaluations LEFT JOIN simulation_attempts USING (attempt_id)
WHERE evaluations.rowid > (SELECT COALESCE(MAX(last_row), 0) FROM captured_evaluations)
ORDER BY evaluations.rowid LIMIT ?
"""
_STORED = """
SELECT contributor_source_id FROM signal_evaluations
WHERE contributor_source_id IN (SELECT value FROM json_each(?))
"""


def agree(data_dir: Path) -> None:
    """Shows what the contributor agrees to, then writes it down, unless that was ever done."""
    file = data_dir / CONSENT_FILE
    if file.exists() or _former_consents(data_dir):
        return
    print(f"With this you agree, as {file} says from now on:")
    print(f"  {CONSENT['agreed_to']}", flush=True)
    private_files.write(file, json.dumps(CONSENT, indent=2) + "\n")


def consent_gate(data_dir: Path) -> ContributorEventConsentGate:
    """Lets through what the contributor has agreed to."""
    file = data_dir / CONSENT_FILE
    consent = _consent(file) if file.exists() else None
    for missing in _former_consents(data_dir) - {consent}:
        raise RuntimeError(f"{file} has to say what it said before: {json.dumps(asdict(missing))}")
    if not consent:
        raise RuntimeError(f"{file} has to say what was agreed to: {json.dumps(CONSENT)}")
    return ContributorEventConsentGate(consent)


def _consent(file: Path) -> ContributorEventConsent:
    try:
        agreed = json.loads(file.read_text())
        consent = ContributorEventConsent(agreed["consent_version"], agreed["effective_at_utc"])
        if not isinstance(consent.consent_version, str):
            raise TypeError("its version is no text")
        ContributorEventConsentGate(consent).backfill_eligibility(
            occurred_at_utc=CONSENT["effective_at_utc"]  # compares the times
        )
    except (ValueError, LookupError, TypeError) as error:
        raise RuntimeError(f"{file} does not say what was agreed to: {error!r}") from None
    return consent


def _former_consents(data_dir: Path) -> set[ContributorEventConsent]:
    """By which events were made, or begun to be made."""
    with closing(Store(data_dir)) as store:
        return store._run_contributor_read(
            lambda cursor, dialect: {
                ContributorEventConsent(*former)
                for former in cursor.execute(
                    "SELECT consent_version, consent_effective_at_utc"
                    " FROM contributor_backfill_checkpoints"
                )
            }
        )


def wallet_of(data_dir: Path) -> str:
    """The one that the contributor has entered."""
    file = data_dir / WALLET_FILE
    try:
        identity = resolve_identity_for_data_dir(data_dir)
        return ambrecott._normalized_wallet(identity["wallet_address"])
    except FileNotFoundError:
        return NOBODY
    except ValueError as error:
        wanted = '{"wallet_address": "0x…"}, with 40 hexadecimal digits'
        raise RuntimeError(f"{file} has to say {wanted}: {error}") from None


def capture_evaluations(
    data_dir: Path, store: Store, gate: ContributorEventConsentGate, owner: dict
) -> int:
    """Makes the next ones on record into events, durably; returns how many are left."""
    tracker = SearchTracker(data_dir)
    with tracker.transaction() as record:
        record.execute("CREATE TABLE IF NOT EXISTS captured_evaluations (last_row INTEGER)")
        rows = [dict(row) for row in record.execute(_UNCAPTURED, [BATCH_SIZE])]
    if not rows:
        return 0
    # Whoever was killed may have stored some of them already.
    ids = json.dumps([row["contributor_source_id"] for row in rows])
    stored = store._run_contributor_read(
        lambda cursor, dialect: {source_id for (source_id,) in cursor.execute(_STORED, [ids])}
    )
    if new := [row for row in rows if row["contributor_source_id"] not in stored]:
        if events := _events(gate, owner, new):
            store.capture_contributor_events(
                source_mutation=lambda cursor: _insert(cursor, owner, new), prepared_events=events
            )
        else:
            store._run_contributor_transaction(lambda cursor, dialect: _insert(cursor, owner, new))
    last = rows[-1]["record_row"]
    with tracker.transaction() as record:
        record.execute("DELETE FROM captured_evaluations")
        record.execute("INSERT INTO captured_evaluations VALUES (?)", [last])
        return record.execute("SELECT MAX(rowid) - ? FROM evaluations", [last]).fetchone()[0]


def _insert(cursor: sqlite3.Cursor, owner: dict, rows: list[dict]) -> None:
    author, instance = owner["wallet_address"], owner["instance"]
    cursor.execute("INSERT OR IGNORE INTO authors VALUES (?, ?)", [author, author])
    cursor.execute(
        "INSERT OR IGNORE INTO instances VALUES (?, ?, ?)",
        [instance, instance, metadata.version("quillmere")],
    )
    for row in rows:
        graph = json.loads(row["graph_json"])
        values = row | {"author_id": author, "instance_id": instance, "tree_depth": _depth(graph)}
        del values["record_row"]
        cursor.execute(
            f"INSERT INTO signal_evaluations ({', '.join(values)})"
            f" VALUES ({', '.join(f':{name}' for name in values)})",
            values,
        )
        number = cursor.lastrowid
        cursor.executemany(
            "INSERT INTO signal_function_usage VALUES (?, ?, ?, ?)",
            [(number, name, *_families(name)) for name in {*names(graph, "rotation")}],
        )
        cursor.executemany(
            "INSERT INTO signal_feature_usage VALUES (?, ?, NULL, NULL)",
            [(number, name) for name in {*names(graph, "feature")}],
        )


def _families(name: str) -> tuple[str | None, str | None]:
    """Of a function; the program that declared it may be another one, or gone."""
    rotation = ROTATIONS.get(name)
    return (rotation.family, rotation.subfamily) if rotation else (None, None)


def _depth(node: dict) -> int:
    return 1 + max(map(_depth, node.get("children", ())), default=0)


def _events(gate: ContributorEventConsentGate, owner: dict, rows: list[dict]) -> tuple:
    """The same that a replay of the store's rows would make, and so made by that."""
    with closing(sqlite3.connect(":memory:")) as connection:
        connection.row_factory = sqlite3.Row
        connection.executescript(";".join(CONTRIBUTOR_STATS_SQLITE_DDLS))
        _insert(connection.cursor(), owner, rows)
        repository = SimpleNamespace(
            _run_contributor_read=lambda read: read(connection.cursor(), "sqlite")
        )
        records = doskavel._evaluation_loader(repository, "signal")(None, len(rows))
    return tuple(
        event
        for record in records
        if gate.backfill_eligibility(occurred_at_utc=record.occurred_at_utc) is None
        for event in record.prepared_events
    )
