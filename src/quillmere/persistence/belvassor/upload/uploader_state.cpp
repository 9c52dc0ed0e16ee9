// The uploader's own row: what it last reported, by itself or together with events that tell it.

#include "capture/capture.hpp"
#include "upload/figures.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// One report on its way to the row. directory, now and last_success are checked before they get
// here; paused and the admission figures become integers only in store.
struct State {
  Object directory;
  Object now;
  Object paused;
  Object pause_reason;
  Object last_success;
  Object error_code;
  Object admission_depth;
  Object admission_bytes;
  Object health;  // a fact that was read before, or None

  void visit(Visit show, void* context) const {
    for (const Ref held : {directory, now, paused, pause_reason, last_success, error_code,
                           admission_depth, admission_bytes, health})
      show(held, context);
  }
};

// The figures of the row that are either counted or taken from a snapshot. Both makers fill it by
// position, so the order of the members matters; attempted and acknowledged may be None.
struct Progress {
  Object rows;
  Object bytes;
  Object quarantined;
  Object attempted;
  Object acknowledged;
};

// MAX without grouping gives one row even from an empty table, with NULL in it, and that NULL is
// what gets stored.
const Statement find_last_confirmed{
    "SELECT MAX(confirmed_sequence) AS last_acknowledged_sequence "
    "FROM contributor_compaction_watermarks"};
// One row for each data directory. A report without a last success keeps the stored one, while the
// other columns are overwritten, with NULL too: after a success at 10:00, a report with an error
// and no success keeps 10:00 and sets the error, and a later one without an error clears it.
const Statement store_state{
    "INSERT INTO contributor_uploader_state(data_directory_id, last_success_at_utc, "
    "last_error_code, last_attempted_sequence, last_acknowledged_sequence, paused, "
    "pause_reason_code, admission_depth, admission_bytes, pending_rows, pending_bytes, "
    "quarantine_count, updated_at_utc) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) "
    "ON CONFLICT(data_directory_id) DO UPDATE SET last_success_at_utc = "
    "COALESCE(excluded.last_success_at_utc, contributor_uploader_state.last_success_at_utc), "
    "last_error_code = excluded.last_error_code, "
    "last_attempted_sequence = excluded.last_attempted_sequence, "
    "last_acknowledged_sequence = excluded.last_acknowledged_sequence, "
    "paused = excluded.paused, pause_reason_code = excluded.pause_reason_code, "
    "admission_depth = excluded.admission_depth, admission_bytes = excluded.admission_bytes, "
    "pending_rows = excluded.pending_rows, pending_bytes = excluded.pending_bytes, "
    "quarantine_count = excluded.quarantine_count, updated_at_utc = excluded.updated_at_utc"};

Progress read_progress(const Sql& sql) {
  const Object outbox = read_outbox_summary(sql, SummaryFor::uploader_state);
  const Object attempted = sql.one(find_last_attempted);
  const Object confirmed = sql.one(find_last_confirmed);
  const auto [rows, bytes, quarantined] =
      columns(outbox, {"pending_rows"_n, "pending_bytes"_n, "quarantine_count"_n});
  // The counts become integers, but the two sequences are handed on unconverted, so a None in
  // either stays None.
  return {to_int(rows), to_int(bytes), to_int(quarantined),
          row_value(attempted, "last_attempted_sequence"_n, to_object(0)),
          row_value(confirmed, "last_acknowledged_sequence"_n, to_object(0))};
}

// Translates the snapshot's names into those of the row: outbox_row_count becomes the pending
// rows. A missing sequence becomes None; the three counts have no such fallback.
Progress progress_of(Ref health) {
  return {to_int(health.item("outbox_row_count"_n)), to_int(health.item("outbox_byte_count"_n)),
          to_int(health.item("quarantine_count"_n)),
          health.item_or("last_attempted_sequence"_n, None),
          health.item_or("last_acknowledged_sequence"_n, None)};
}

void store(const Sql& sql, const State& state) {
  // The five figures come from one source, never from a mix of both. Only None leads to the
  // queries; an empty snapshot still goes to progress_of.
  const Progress progress = state.health.is_none() ? read_progress(sql) : progress_of(state.health);
  // The values stand in the order of the column list in store_state, so a new column needs the
  // same place in both.
  sql.execute(store_state,
              {state.directory, state.last_success, state.error_code, progress.attempted,
               progress.acknowledged, to_int(state.paused), state.pause_reason,
               to_int(state.admission_depth), to_int(state.admission_bytes), progress.rows,
               progress.bytes, progress.quarantined, state.now});
}

Function record_uploader_state{
    "record_uploader_state(*, repository: object, data_directory_id: str, now_utc: str, "
    "paused: bool, pause_reason_code: str | None, last_success_at_utc: str | None = None, "
    "last_error_code: str | None = None, admission_depth: int = 0, admission_bytes: int = 0, "
    "health_snapshot: Mapping[str, Any] | None = None, prepared_events: Sequence[object] = ()) "
    "-> None\n"
    "Store the uploader's state, in one transaction with the events that tell it, if there are "
    "any.",
    [](Ref repository, Ref data_directory_id, Ref now_utc, Ref paused, Ref pause_reason_code,
       Ref last_success_at_utc, Ref last_error_code, Ref admission_depth, Ref admission_bytes,
       Ref health_snapshot, Ref prepared_events) {
  require_repository(repository);
  State state;
  state.directory = bounded_utf8(data_directory_id, "data_directory_id"_n);
  state.now = canonical_utc(now_utc, "now_utc"_n);
  state.last_success = optional_utc(last_success_at_utc, "last_success_at_utc"_n);
  state.paused = paused;
  state.pause_reason = pause_reason_code;
  state.error_code = last_error_code;
  state.admission_depth = admission_depth;
  state.admission_bytes = admission_bytes;
  state.health = health_snapshot;

  // Made into a tuple first, so that the size tested here and the events passed on below belong to
  // the same contents, even if the argument can be gone through only once.
  const Object events = to_tuple(prepared_events);
  if (events.size() == 0) {
    in_transaction(repository, state, [](const State& state, Ref cursor, Ref dialect) {
      store({cursor, dialect}, state);
    });
    return;
  }
  // With events, the row is written by a callback handed over together with them, not by a
  // transaction opened here. The callback is given just a cursor, so it takes the dialect from the
  // repository.
  const Object mutation =
      make_closure("record_uploader_state.<locals>.source_mutation(cursor: Any) -> None", state,
                   repository, [](const State& state, Ref repository, Ref cursor) {
    store({cursor, to_text(repository.attr("dialect"_n))}, state);
  });
  repository.call("capture_contributor_events"_n, "source_mutation"_k = mutation,
                  "prepared_events"_k = events);
}};

}  // namespace

void bind_uploader_state(Module& module) { module.bind(record_uploader_state); }

}  // namespace belvassor
