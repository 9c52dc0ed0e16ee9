// Sums over the outbox and the attempts that more than one report gives.

#include "upload/figures.hpp"

namespace belvassor {
namespace {

// An event counts when it has a row in the outbox. As long as there are as many of these as events,
// nothing is looked up: that takes ten times as long.
constexpr char sum_events[] =
    "SELECT COUNT(*) AS pending_rows, "
    "COALESCE(SUM(LENGTH(events.final_envelope_bytes)), 0) AS pending_bytes, "
    "MIN(events.observed_at_utc) AS oldest_pending_at_utc FROM contributor_events AS events "
    "WHERE ((SELECT COUNT(*) FROM contributor_events) = "
    "(SELECT COUNT(*) FROM contributor_event_outbox) OR EXISTS (SELECT 1 "
    "FROM contributor_event_outbox AS outbox WHERE outbox.event_id = events.event_id))";
constexpr char count_quarantined[] =
    "SELECT COUNT(*) AS quarantine_count FROM contributor_event_outbox AS outbox "
    "CROSS JOIN contributor_events AS events "
    "WHERE outbox.state = 'quarantined' AND events.event_id = outbox.event_id";

const Statement find_last_attempted{
    "SELECT MAX(sequence_end) AS last_attempted_sequence FROM contributor_upload_attempts"};
const Statement count_attempt_states{
    "SELECT state, COUNT(*) AS state_count FROM contributor_upload_attempts "
    "GROUP BY state ORDER BY state ASC"};
const Statement find_confirmed_lanes{
    "SELECT watermarks.wallet_address, watermarks.instance_id, "
    "CASE WHEN watermarks.confirmed_sequence >= blocks.earliest_quarantined_sequence "
    "THEN blocks.earliest_quarantined_sequence - 1 ELSE watermarks.confirmed_sequence END "
    "AS confirmed_sequence, watermarks.confirmed_sequence AS historical_compacted_sequence, "
    "blocks.earliest_quarantined_sequence AS trust_blocked_at_sequence "
    "FROM contributor_compaction_watermarks AS watermarks "
    "LEFT JOIN contributor_rejection_trust_blocks AS blocks "
    "ON blocks.wallet_address = watermarks.wallet_address "
    "AND blocks.instance_id = watermarks.instance_id "
    "ORDER BY watermarks.wallet_address ASC, watermarks.instance_id ASC"};

}  // namespace

OutboxFigures read_outbox_figures(const Sql& sql, HealthEvents health_events) {
  Query sums{sum_events};
  Query quarantined{count_quarantined};
  if (health_events == HealthEvents::left_out) {
    for (Query* const query : {&sums, &quarantined})
      query->add(" AND events.event_type <> 'uploader_health'");
  }
  const auto [rows, bytes, oldest] =
      columns(sql.one(sums), {"pending_rows"_n, "pending_bytes"_n, "oldest_pending_at_utc"_n});
  const Object count = row_value(sql.one(quarantined), "quarantine_count"_n, to_object(0));
  return {to_int(rows), to_int(bytes), oldest, to_int(count)};
}

Object last_attempted_sequence(const Sql& sql) {
  return row_value(sql.one(find_last_attempted), "last_attempted_sequence"_n, to_object(0));
}

Object count_attempts(const Sql& sql) {
  const Object counts = make_dict();
  for (const Object& row : iterate(sql.all(count_attempt_states))) {
    const auto [state, count] = columns(row, {"state"_n, "state_count"_n});
    counts.set_item(to_text(state), to_int(count));
  }
  return counts;
}

Object read_confirmed_lanes(const Sql& sql) { return sql.all(find_confirmed_lanes); }

}  // namespace belvassor
