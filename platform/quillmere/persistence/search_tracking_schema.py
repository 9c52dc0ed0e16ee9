"""The tables of the contributor store, one statement an entry.

There are no foreign keys: compacted events leave their proofs and checkpoints behind. SQLite takes
NULL for a primary key unless it is told not to.

A table that stands already stays as it is. Whoever adds a column here has to add it there, too, or
every store from before fails.
"""

_EVALUATION_COLUMNS = """
    eval_id INTEGER PRIMARY KEY,
    contributor_source_id TEXT NOT NULL UNIQUE,
    instance_id TEXT NOT NULL,
    author_id TEXT NOT NULL,
    timestamp REAL NOT NULL,
    source TEXT,
    era_number INTEGER NOT NULL,
    named_universe TEXT,
    signal_pool_name TEXT,
    graph_json TEXT NOT NULL,
    metaparameters TEXT NOT NULL,
    tree_depth INTEGER NOT NULL,
    rotation_families_json TEXT,
    per_column_stats_json TEXT,
    sharpe REAL,
    returns REAL,
    turnover REAL,
    drawdown REAL,
    delta_exposure REAL,
    max_weight REAL,
    quality_score REAL,
    lunestrom_json TEXT,
    is_correlation REAL,
    agent_is_correlation REAL,
    is_pnl_mi REAL,
    agent_is_pnl_mi REAL,
    stats_verdict_json TEXT,
    correlation_verdict_json TEXT,
    mi_verdict_json TEXT,
    passed_thresholds INTEGER,
    submitted INTEGER,
    expression_elapsed_seconds REAL,
    rejection_reason TEXT,
    failure_reason TEXT,
    failure_detail TEXT"""


def _usage_statements(product: str, kind: str) -> list[str]:
    table = f"{product}_{kind}_usage"
    return [
        f"""CREATE TABLE IF NOT EXISTS {table} (
    eval_id INTEGER NOT NULL,
    {kind}_name TEXT NOT NULL,
    {kind}_family TEXT,
    {kind}_subfamily TEXT
)""",
        f"CREATE INDEX IF NOT EXISTS {table}_by_name ON {table} (eval_id, {kind}_name)",
    ]


CONTRIBUTOR_STATS_SQLITE_DDLS = (
    """CREATE TABLE IF NOT EXISTS contributor_events (
    event_id TEXT NOT NULL PRIMARY KEY,
    event_type TEXT NOT NULL,
    event_schema_version TEXT NOT NULL,
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    occurred_at_utc TEXT NOT NULL,
    observed_at_utc TEXT NOT NULL,
    source_record_type TEXT NOT NULL,
    source_record_id TEXT NOT NULL,
    instance_sequence INTEGER NOT NULL,
    payload_sha256 TEXT NOT NULL,
    semantic_fingerprint TEXT NOT NULL,
    final_envelope_sha256 TEXT NOT NULL,
    final_envelope_bytes BLOB NOT NULL,
    UNIQUE (wallet_address, instance_id, instance_sequence),
    UNIQUE (wallet_address, instance_id, source_record_type, source_record_id,
            event_type, event_schema_version)
)""",
    """CREATE TABLE IF NOT EXISTS contributor_event_outbox (
    event_id TEXT NOT NULL PRIMARY KEY,
    state TEXT NOT NULL,
    lease_owner_id TEXT,
    lease_expires_at_utc TEXT,
    attempt_count INTEGER NOT NULL DEFAULT 0,
    next_attempt_at_utc TEXT,
    next_status_poll_at_utc TEXT,
    last_error_code TEXT,
    quarantine_code TEXT
)""",
    # Partial ones cost a captured event next to nothing.
    """CREATE INDEX IF NOT EXISTS contributor_event_outbox_by_due_time
    ON contributor_event_outbox (COALESCE(next_attempt_at_utc, '')) WHERE state = 'pending'""",
    "DROP INDEX IF EXISTS contributor_event_outbox_by_attempt_time",  # of an older version
    """CREATE INDEX IF NOT EXISTS contributor_event_outbox_leased
    ON contributor_event_outbox (event_id) WHERE state = 'leased'""",
    """CREATE INDEX IF NOT EXISTS contributor_event_outbox_quarantined
    ON contributor_event_outbox (event_id) WHERE state = 'quarantined'""",
    """CREATE TABLE IF NOT EXISTS contributor_event_sequences (
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    next_sequence INTEGER NOT NULL,
    PRIMARY KEY (wallet_address, instance_id)
)""",
    """CREATE TABLE IF NOT EXISTS contributor_uploader_leases (
    data_directory_id TEXT NOT NULL PRIMARY KEY,
    owner_id TEXT NOT NULL,
    expires_at_utc TEXT NOT NULL,
    lease_epoch INTEGER NOT NULL
)""",
    """CREATE TABLE IF NOT EXISTS contributor_upload_attempts (
    attempt_id TEXT NOT NULL PRIMARY KEY,
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    sequence_start INTEGER NOT NULL,
    sequence_end INTEGER NOT NULL,
    event_count INTEGER NOT NULL,
    uncompressed_bytes INTEGER NOT NULL,
    compressed_bytes INTEGER,
    state TEXT NOT NULL,
    created_at_utc TEXT NOT NULL,
    updated_at_utc TEXT NOT NULL,
    lease_owner_id TEXT,
    lease_epoch INTEGER,
    lease_expires_at_utc TEXT,
    attempt_count INTEGER NOT NULL DEFAULT 0,
    next_retry_at_utc TEXT,
    last_error_code TEXT
)""",
    """CREATE INDEX IF NOT EXISTS contributor_upload_attempts_by_state
    ON contributor_upload_attempts (wallet_address, state)""",
    """CREATE INDEX IF NOT EXISTS contributor_upload_attempts_by_state_alone
    ON contributor_upload_attempts (state)""",
    """CREATE INDEX IF NOT EXISTS contributor_upload_attempts_active
    ON contributor_upload_attempts (wallet_address, instance_id, sequence_end)
    WHERE state IN ('prepared', 'sending', 'status_polling')""",
    """CREATE INDEX IF NOT EXISTS contributor_upload_attempts_by_end
    ON contributor_upload_attempts (sequence_end)""",
    """CREATE TABLE IF NOT EXISTS contributor_accepted_checkpoints (
    checkpoint_id TEXT NOT NULL PRIMARY KEY,
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    sequence_start INTEGER NOT NULL,
    sequence_end INTEGER NOT NULL,
    ordered_range_sha256 TEXT NOT NULL,
    resolution_evidence_bytes BLOB NOT NULL,
    previous_checkpoint_sha256 TEXT,
    checkpoint_sha256 TEXT NOT NULL,
    created_at_utc TEXT NOT NULL
)""",
    """CREATE TABLE IF NOT EXISTS contributor_compaction_watermarks (
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    confirmed_sequence INTEGER NOT NULL,
    last_checkpoint_sha256 TEXT,
    updated_at_utc TEXT NOT NULL,
    PRIMARY KEY (wallet_address, instance_id)
)""",
    """CREATE TABLE IF NOT EXISTS contributor_uploader_state (
    data_directory_id TEXT NOT NULL PRIMARY KEY,
    last_success_at_utc TEXT,
    last_error_code TEXT,
    last_attempted_sequence INTEGER,
    last_acknowledged_sequence INTEGER,
    paused INTEGER NOT NULL,
    pause_reason_code TEXT,
    admission_depth INTEGER NOT NULL,
    admission_bytes INTEGER NOT NULL,
    pending_rows INTEGER NOT NULL,
    pending_bytes INTEGER NOT NULL,
    quarantine_count INTEGER NOT NULL,
    updated_at_utc TEXT NOT NULL
)""",
    """CREATE TABLE IF NOT EXISTS contributor_status_range_work (
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    root_sequence_start INTEGER NOT NULL,
    root_sequence_end INTEGER NOT NULL,
    sequence_start INTEGER NOT NULL,
    sequence_end INTEGER NOT NULL,
    state TEXT NOT NULL,
    last_error_code TEXT,
    PRIMARY KEY (wallet_address, instance_id, root_sequence_start, root_sequence_end,
                 sequence_start, sequence_end)
)""",
    """CREATE TABLE IF NOT EXISTS contributor_quarantined_rejections (
    event_id TEXT NOT NULL PRIMARY KEY,
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    instance_sequence INTEGER NOT NULL,
    root_sequence_start INTEGER NOT NULL,
    root_sequence_end INTEGER NOT NULL,
    range_sequence_start INTEGER NOT NULL,
    range_sequence_end INTEGER NOT NULL,
    canonical_status_item_bytes BLOB NOT NULL,
    status_item_sha256 TEXT NOT NULL,
    quarantine_code TEXT NOT NULL,
    observed_at_utc TEXT NOT NULL
)""",
    """CREATE INDEX IF NOT EXISTS contributor_quarantined_rejections_by_sequence
    ON contributor_quarantined_rejections (wallet_address, instance_id, instance_sequence)""",
    """CREATE TABLE IF NOT EXISTS ambrecott_manifests (
    manifest_version INTEGER PRIMARY KEY,
    previous_manifest_sha256 TEXT,
    manifest_sha256 TEXT NOT NULL,
    canonical_manifest_bytes BLOB NOT NULL,
    root_signature BLOB NOT NULL
)""",
    """CREATE TABLE IF NOT EXISTS ambrecott_keys (
    manifest_version INTEGER NOT NULL,
    key_id TEXT NOT NULL,
    algorithm TEXT NOT NULL,
    state TEXT NOT NULL,
    public_key BLOB NOT NULL,
    not_before_utc TEXT NOT NULL,
    not_after_utc TEXT NOT NULL,
    revoked_at_utc TEXT,
    revocation_reason TEXT,
    revocation_entry_sha256 TEXT,
    PRIMARY KEY (manifest_version, key_id)
)""",
    # An event that is captured again after its compaction may be rejected again.
    """CREATE TABLE IF NOT EXISTS contributor_rejection_proofs (
    event_id TEXT NOT NULL,
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    instance_sequence INTEGER NOT NULL,
    payload_sha256 TEXT NOT NULL,
    final_envelope_sha256 TEXT NOT NULL,
    event_schema_version TEXT NOT NULL,
    rejection_code TEXT NOT NULL,
    rejection_receipt_id TEXT NOT NULL,
    signing_key_id TEXT NOT NULL,
    canonical_proof_bytes BLOB NOT NULL,
    proof_sha256 TEXT NOT NULL,
    verified_manifest_version INTEGER NOT NULL,
    verified_at_utc TEXT NOT NULL,
    trust_state TEXT NOT NULL,
    quarantine_code TEXT,
    PRIMARY KEY (wallet_address, instance_id, instance_sequence)
)""",
    """CREATE INDEX IF NOT EXISTS contributor_rejection_proofs_by_event
    ON contributor_rejection_proofs (event_id)""",
    """CREATE INDEX IF NOT EXISTS contributor_rejection_proofs_quarantined
    ON contributor_rejection_proofs (wallet_address, instance_id, instance_sequence)
    WHERE trust_state = 'quarantined'""",
    "DROP INDEX IF EXISTS contributor_rejection_proofs_by_trust",  # of an older version
    """CREATE TABLE IF NOT EXISTS contributor_rejection_trust_blocks (
    wallet_address TEXT NOT NULL,
    instance_id TEXT NOT NULL,
    earliest_quarantined_sequence INTEGER NOT NULL,
    event_id TEXT NOT NULL,
    quarantine_code TEXT NOT NULL,
    manifest_version INTEGER NOT NULL,
    updated_at_utc TEXT NOT NULL,
    PRIMARY KEY (wallet_address, instance_id)
)""",
    """CREATE TABLE IF NOT EXISTS contributor_backfill_checkpoints (
    source_family TEXT NOT NULL PRIMARY KEY,
    last_source_sort_key TEXT,
    consent_version TEXT NOT NULL,
    consent_effective_at_utc TEXT NOT NULL,
    completed INTEGER NOT NULL,
    updated_at_utc TEXT NOT NULL
)""",
    """CREATE TABLE IF NOT EXISTS contributor_backfill_skips (
    source_family TEXT NOT NULL,
    source_record_id TEXT NOT NULL,
    reason_code TEXT NOT NULL,
    observed_at_utc TEXT NOT NULL,
    PRIMARY KEY (source_family, source_record_id)
)""",
    """CREATE TABLE IF NOT EXISTS authors (
    id TEXT NOT NULL PRIMARY KEY,
    wallet_address TEXT NOT NULL
)""",
    """CREATE TABLE IF NOT EXISTS instances (
    id TEXT NOT NULL PRIMARY KEY,
    instance_key TEXT NOT NULL,
    library_version TEXT
)""",
    """CREATE TABLE IF NOT EXISTS sims (
    id TEXT NOT NULL PRIMARY KEY,
    instance_id TEXT NOT NULL,
    author_id TEXT NOT NULL,
    graph_json TEXT NOT NULL,
    era_number INTEGER NOT NULL,
    market_id TEXT,
    signal_pool_name TEXT,
    named_universe TEXT,
    frequency TEXT,
    resolved_context_json TEXT NOT NULL,
    status TEXT,
    created_at REAL NOT NULL,
    completed_at REAL,
    eval_id INTEGER,
    stats_json TEXT
)""",
    f"CREATE TABLE IF NOT EXISTS signal_evaluations ({_EVALUATION_COLUMNS}\n)",
    f"""CREATE TABLE IF NOT EXISTS strategy_evaluations ({_EVALUATION_COLUMNS},
    strategy_pool_name TEXT,
    referenced_signal_ids_json TEXT
)""",
    *(
        statement
        for product in ("signal", "strategy")
        for kind in ("function", "feature")
        for statement in _usage_statements(product, kind)
    ),
)
