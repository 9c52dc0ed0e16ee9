#include "upload/figures.hpp"

namespace belvassor {

// An event counts when it has a row in the outbox. As long as there are as many of these as events,
// nothing is looked up: that takes ten times as long.
Object read_outbox_summary(const Sql& sql, SummaryFor reader) {
  const std::string_view kinds =
      reader == SummaryFor::health_fact ? " AND events.event_type <> 'uploader_health'" : "";
  Query query{
      "SELECT COUNT(*) AS pending_rows, "
      "COALESCE(SUM(LENGTH(events.final_envelope_bytes)), 0) AS pending_bytes, "};
  if (reader != SummaryFor::uploader_state)
    query.add("MIN(events.observed_at_utc) AS oldest_pending_at_utc, ");
  query.add(
      "(SELECT COUNT(*) FROM contributor_event_outbox AS outbox "
      "CROSS JOIN contributor_events AS events "
      "WHERE outbox.state = 'quarantined' AND events.event_id = outbox.event_id");
  query.add(kinds);
  query.add(
      ") AS quarantine_count FROM contributor_events AS events "
      "WHERE ((SELECT COUNT(*) FROM contributor_events) = "
      "(SELECT COUNT(*) FROM contributor_event_outbox) OR EXISTS (SELECT 1 "
      "FROM contributor_event_outbox AS outbox WHERE outbox.event_id = events.event_id))");
  query.add(kinds);
  return sql.one(query);
}

const Statement find_last_attempted{
    "SELECT MAX(sequence_end) AS last_attempted_sequence FROM contributor_upload_attempts"};

Object attempts_by_state(Ref rows) {
  const Object counts = make_dict();
  for (const Object& row : iterate(rows)) {
    const auto [state, count] = columns(row, {"state"_n, "state_count"_n});
    const Object name = to_text(state);
    counts.set_item(name, to_int(count));
  }
  return counts;
}

}  // namespace belvassor
