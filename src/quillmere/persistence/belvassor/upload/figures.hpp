// What more than one report reads of the outbox and the attempts.
#pragma once

#include "sql.hpp"

namespace belvassor {

// Whom a summary of the outbox is for. A health fact leaves out the events that tell of the
// uploader itself; the uploader's state has no place for the oldest event.
enum class SummaryFor { health_fact, local_status, uploader_state };

// pending_rows, pending_bytes, oldest_pending_at_utc and quarantine_count, in this order.
Object read_outbox_summary(const Sql& sql, SummaryFor reader);

extern const Statement find_last_attempted;  // last_attempted_sequence, of any lane

inline constexpr char count_attempt_states[] =
    "SELECT state, COUNT(*) AS state_count FROM contributor_upload_attempts GROUP BY state";
Object attempts_by_state(Ref rows);  // state → number

}  // namespace belvassor
