// A fact of fixed size about how delivery is doing, to be stored or captured as an event.

#include "capture/capture.hpp"
#include "upload/figures.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

#include <algorithm>

namespace belvassor {
namespace {

// Takes the figures of the outbox and the attempts inside one in_read call and, once that has
// returned, makes a single dictionary of them. The times are checked before anything is read. The
// age of the oldest event and the retry state are worked out here from the rows; the pause flag
// and the last error pass through from the caller as given. Nothing is written.
double age_in_seconds(Ref now, Ref oldest) {
  // MIN over no rows gives NULL, so an empty outbox has an age of zero and not an error.
  if (oldest.is_none()) return 0.0;
  const auto instant = [](Ref written) {
    return bound("datetime"_n).call("fromisoformat"_n, written);
  };
  const Object end = instant(now);
  const Object begin = instant(to_text(oldest));
  const Object age = minus(end, begin);
  // An event may bear a later time than now, when the clock was set back or the caller's now is
  // old: observed at 12:00:05 with now at 12:00:00 gives -5, which is reported as 0.0.
  return std::max(0.0, to_double(age.call("total_seconds"_n)));
}

// Of the lane that is furthest; each goes no further than to its first rejection without trust.
const Statement find_last_acknowledged{
    "SELECT MAX(CASE WHEN blocks.earliest_quarantined_sequence IS NULL "
    "THEN watermarks.confirmed_sequence "
    "WHEN watermarks.confirmed_sequence < blocks.earliest_quarantined_sequence - 1 "
    "THEN watermarks.confirmed_sequence ELSE blocks.earliest_quarantined_sequence - 1 END) "
    "AS last_acknowledged_sequence FROM contributor_compaction_watermarks AS watermarks "
    "LEFT JOIN contributor_rejection_trust_blocks AS blocks "
    "ON blocks.wallet_address = watermarks.wallet_address "
    "AND blocks.instance_id = watermarks.instance_id"};

// The first match wins, so the order ranks the states: with {"retryable": 2, "sending": 1} the
// answer is "retryable". A state that has no row counts as zero. Attempts in other states, such as
// "prepared", do not show; then the pending rows decide.
const char* retry_state(Ref attempts, bool pending) {
  const auto any = [attempts](Ref state) { return attempts.item_or(state, None).truth(); };
  if (any("quarantined"_n)) return "quarantined";
  if (any("retryable"_n)) return "retryable";
  if (any("sending"_n) || any("status_polling"_n)) return "active";
  return pending ? "pending" : "idle";
}

Function uploader_health_snapshot{
    "uploader_health_snapshot(*, repository: object, now_utc: str, paused: bool, "
    "last_success_at_utc: str | None, last_error_class: str | None) -> dict[str, Any]\n"
    "Read one bounded uploader-health fact for atomic state and event capture.",
    [](Ref repository, Ref now_utc, bool paused, Ref last_success_at_utc, Ref last_error_class) {
  require_repository(repository);
  const Object now = canonical_utc(now_utc, "now_utc"_n);
  const Object success = optional_utc(last_success_at_utc, "last_success_at_utc"_n);
  // The names stand in the order in which the lambda packs its tuple; change both together.
  const auto [outbox, attempted, acknowledged, states] =
      unpacked<4>(in_read(repository, [](Ref cursor, Ref dialect) {
    const Sql sql{cursor, dialect};
    const Object outbox = read_outbox_summary(sql, SummaryFor::health_fact);
    const Object attempted = sql.one(find_last_attempted);
    const Object acknowledged = sql.one(find_last_acknowledged);
    return make_tuple(outbox, attempted, acknowledged, sql.all(Query{count_attempt_states}));
  }));
  const auto [pending_rows, pending_bytes, oldest, quarantined] = columns(
      outbox,
      {"pending_rows"_n, "pending_bytes"_n, "oldest_pending_at_utc"_n, "quarantine_count"_n});
  const Object rows = to_int(pending_rows);
  const double age = age_in_seconds(now, oldest);
  // These rows leave out the uploader_health events, so an outbox that holds nothing else is
  // reported as "idle", not "pending".
  const char* const retries = retry_state(attempts_by_state(states), rows.truth());
  return make_dict({"outbox_row_count"_k = rows, "outbox_byte_count"_k = to_int(pending_bytes),
                    "oldest_pending_age_seconds"_k = age,
                    "last_attempted_sequence"_k =
                        row_value(attempted, "last_attempted_sequence"_n, to_object(0)),
                    "last_acknowledged_sequence"_k =
                        row_value(acknowledged, "last_acknowledged_sequence"_n, to_object(0)),
                    "retry_state"_k = retries, "quarantine_count"_k = to_int(quarantined),
                    "paused"_k = paused, "last_success_at_utc"_k = success,
                    "last_error_class"_k = last_error_class});
}};

}  // namespace

void bind_health(Module& module) { module.bind(uploader_health_snapshot); }

}  // namespace belvassor
