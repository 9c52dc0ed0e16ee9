// Sums over the outbox and the attempts that more than one report gives.

#include "upload/figures.hpp"

namespace belvassor {
namespace {

const Statement find_last_attempted{
    "SELECT MAX(sequence_end) AS last_attempted_sequence FROM contributor_upload_attempts"};
const Statement count_attempt_states{
    "SELECT state, COUNT(*) AS state_count FROM contributor_upload_attempts "
    "GROUP BY state ORDER BY state ASC"};

}  // namespace

OutboxFigures read_outbox_figures(const Sql& sql, HealthEvents health_events) {
  Query query{
      "SELECT COUNT(*) AS pending_rows, "
      "COALESCE(SUM(LENGTH(events.final_envelope_bytes)), 0) AS pending_bytes, "
      "MIN(events.observed_at_utc) AS oldest_pending_at_utc, "
      "COALESCE(SUM(CASE WHEN outbox.state = 'quarantined' THEN 1 ELSE 0 END), 0) "
      "AS quarantine_count FROM contributor_events AS events "
      "JOIN contributor_event_outbox AS outbox ON outbox.event_id = events.event_id"};
  if (health_events == HealthEvents::left_out)
    query.add(" WHERE events.event_type <> 'uploader_health'");
  const auto [rows, bytes, oldest, quarantined] = columns(
      sql.one(query),
      {"pending_rows"_n, "pending_bytes"_n, "oldest_pending_at_utc"_n, "quarantine_count"_n});
  return {to_int(rows), to_int(bytes), oldest, to_int(quarantined)};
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

}  // namespace belvassor
