"""The claim of an upload batch in plain Python, which reads all that is pending."""

import uuid

from quillmere.persistence.belvassor import ContributorUploadBatch, ContributorUploadEvent

CANDIDATES = """
    SELECT events.event_id, events.wallet_address, events.instance_id, events.instance_sequence,
        events.final_envelope_bytes, events.final_envelope_sha256, outbox.attempt_count
    FROM contributor_events AS events
    JOIN contributor_event_outbox AS outbox ON outbox.event_id = events.event_id
    WHERE events.wallet_address = ? AND outbox.state = 'pending'
        AND (outbox.next_attempt_at_utc IS NULL OR outbox.next_attempt_at_utc <= ?)
    ORDER BY events.instance_id, events.instance_sequence"""


def take_over(cursor, owner, epoch, wallet, now, expiry):
    cursor.execute(
        "UPDATE contributor_event_outbox SET state = 'pending', lease_owner_id = NULL,"
        " lease_expires_at_utc = NULL"
        " WHERE state = 'leased' AND (lease_expires_at_utc <= ? OR lease_owner_id <> ?)",
        (now, owner),
    )
    cursor.execute(
        "UPDATE contributor_upload_attempts SET state = 'retryable', updated_at_utc = ?,"
        " next_retry_at_utc = ?, last_error_code = 'uploader_lease_expired'"
        " WHERE state IN ('prepared', 'sending') AND (lease_owner_id IS NULL"
        " OR lease_owner_id <> ? OR lease_epoch <> ? OR lease_expires_at_utc <= ?)",
        (now, now, owner, epoch, now),
    )
    cursor.execute(
        "UPDATE contributor_upload_attempts SET lease_owner_id = ?, lease_epoch = ?,"
        " lease_expires_at_utc = ?, updated_at_utc = ?"
        " WHERE wallet_address = ? AND state = 'status_polling'",
        (owner, epoch, expiry, now, wallet),
    )


def select_run(rows, active, encode, max_events, max_bytes):
    selected, attempts = [], 0
    for row in rows:
        event = ContributorUploadEvent(*row[:6])
        count, tries, end = active.get(event.instance_id, (0, 0, 0))
        if count >= 4 and (tries < 4 or event.instance_sequence > end):
            continue
        if selected and (
            event.instance_id != selected[-1].instance_id
            or event.instance_sequence != selected[-1].instance_sequence + 1
        ):
            break
        if len(selected) == max_events or len(encode((*selected, event))) > max_bytes:
            break
        selected.append(event)
        attempts = max(attempts, row["attempt_count"])
    return tuple(selected), attempts


def claim(cursor, directory, owner, wallet, now, expiry, encode, max_events=128, max_bytes=262144):
    lease = cursor.execute(
        "SELECT lease_epoch FROM contributor_uploader_leases"
        " WHERE data_directory_id = ? AND owner_id = ? AND expires_at_utc > ?",
        (directory, owner, now),
    ).fetchone()
    if lease is None:
        return None
    epoch = lease["lease_epoch"]
    take_over(cursor, owner, epoch, wallet, now, expiry)
    active = {
        row["instance_id"]: (row["active"], row["tries"], row["last"])
        for row in cursor.execute(
            "SELECT instance_id, COUNT(*) AS active, MAX(attempt_count) AS tries,"
            " MAX(sequence_end) AS last"
            " FROM contributor_upload_attempts WHERE wallet_address = ?"
            " AND state IN ('prepared', 'sending', 'status_polling') GROUP BY instance_id",
            (wallet,),
        )
    }
    rows = cursor.execute(CANDIDATES, (wallet, now)).fetchall()
    events, attempts = select_run(rows, active, encode, max_events, max_bytes)
    if not events:
        return None
    attempt_id = str(uuid.uuid4())
    start, end = events[0].instance_sequence, events[-1].instance_sequence
    cursor.execute(
        "UPDATE contributor_event_outbox SET state = 'leased', lease_owner_id = ?,"
        " lease_expires_at_utc = ?, attempt_count = attempt_count + 1"
        f" WHERE event_id IN ({', '.join('?' * len(events))}) AND state = 'pending'",
        (owner, expiry, *(event.event_id for event in events)),
    )
    cursor.execute(
        "INSERT INTO contributor_upload_attempts(attempt_id, wallet_address, instance_id,"
        " sequence_start, sequence_end, event_count, uncompressed_bytes, state, created_at_utc,"
        " updated_at_utc, lease_owner_id, lease_epoch, lease_expires_at_utc)"
        " VALUES (?, ?, ?, ?, ?, ?, ?, 'prepared', ?, ?, ?, ?, ?)",
        (attempt_id, wallet, events[0].instance_id, start, end, len(events))
        + (len(encode(events)), now, now, owner, epoch, expiry),
    )
    return ContributorUploadBatch(
        attempt_id,
        directory,
        owner,
        epoch,
        expiry,
        wallet,
        events[0].instance_id,
        start,
        end,
        events,
        attempts + 1,
    )
