// A fact of fixed size about how delivery is doing, to be stored or captured as an event.

#include "capture/capture.hpp"
#include "upload/figures.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

#include <algorithm>

namespace belvassor {
namespace {

double age_in_seconds(Ref now, Ref oldest) {
  if (oldest.is_none()) return 0.0;
  const auto instant = [](Ref written) {
    return bound("datetime"_n).call("fromisoformat"_n, written);
  };
  const Object age =
      Object::take(PyNumber_Subtract(instant(now).get(), instant(to_text(oldest)).get()));
  return std::max(0.0, to_double(age.call("total_seconds"_n)));
}

Object last_acknowledged_sequence(const Sql& sql) {
  Object last = None;
  for (const Object& lane : iterate(read_confirmed_lanes(sql))) {
    const Object confirmed = row_value(lane, "confirmed_sequence"_n, to_object(2));
    if (last.is_none() || confirmed.greater(last)) last = confirmed;
  }
  return last;
}

const char* retry_state(Ref attempts, bool pending) {
  const auto any = [attempts](Ref state) { return attempts.item_or(state, None).truth(); };
  if (any("quarantined"_n)) return "quarantined";
  if (any("retryable"_n)) return "retryable";
  if (any("sending"_n) || any("status_polling"_n)) return "active";
  return pending ? "pending" : "idle";
}

Function<Object(Ref, Ref, bool, Ref, Ref)> uploader_health_snapshot{
    "uploader_health_snapshot(*, repository: object, now_utc: str, paused: bool, "
    "last_success_at_utc: str | None, last_error_class: str | None) -> dict[str, Any]\n"
    "Read one bounded uploader-health fact for atomic state and event capture.",
    [](Ref repository, Ref now_utc, bool paused, Ref last_success_at_utc, Ref last_error_class) {
  require_repository(repository);
  const Object now = canonical_utc(now_utc, "now_utc"_n);
  const Object success = optional_utc(last_success_at_utc, "last_success_at_utc"_n);
  return in_read(
      repository,
      "uploader_health_snapshot.<locals>.operation(cursor: Any, dialect: str) -> dict[str, Any]",
      now, paused, success, last_error_class,
      [](Ref now, bool paused, Ref success, Ref error_class, Ref cursor, Ref dialect) {
    const Sql sql{cursor, dialect};
    const OutboxFigures outbox = read_outbox_figures(sql, HealthEvents::left_out);
    const Object attempted = last_attempted_sequence(sql);
    const Object acknowledged = last_acknowledged_sequence(sql);
    const Object attempts = count_attempts(sql);
    return make_dict("outbox_row_count"_k = outbox.rows, "outbox_byte_count"_k = outbox.bytes,
                     "oldest_pending_age_seconds"_k = age_in_seconds(now, outbox.oldest),
                     "last_attempted_sequence"_k = attempted,
                     "last_acknowledged_sequence"_k = acknowledged,
                     "retry_state"_k = retry_state(attempts, outbox.rows.truth()),
                     "quarantine_count"_k = outbox.quarantined, "paused"_k = paused,
                     "last_success_at_utc"_k = success, "last_error_class"_k = error_class);
  });
}};

}  // namespace

void bind_health(Module& module) { module.bind(uploader_health_snapshot); }

}  // namespace belvassor
