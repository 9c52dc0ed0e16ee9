// Everything about delivery that this machine knows by itself, in one report.

#include "capture/capture.hpp"
#include "limits.hpp"
#include "upload/figures.hpp"
#include "upload/parts.hpp"

namespace belvassor {
namespace {

const Statement read_leases{
    "SELECT data_directory_id, owner_id, expires_at_utc FROM contributor_uploader_leases "
    "ORDER BY data_directory_id ASC"};
const Statement read_trust_blocks{
    "SELECT wallet_address, instance_id, earliest_quarantined_sequence, quarantine_code "
    "FROM contributor_rejection_trust_blocks ORDER BY wallet_address ASC, instance_id ASC"};
const Statement read_uploader_states{
    "SELECT data_directory_id, last_success_at_utc, last_error_code, last_attempted_sequence, "
    "last_acknowledged_sequence, paused, pause_reason_code, updated_at_utc "
    "FROM contributor_uploader_state ORDER BY data_directory_id ASC"};

// Each row as a dictionary, with its first columns as they are stored.
template <std::size_t N>
Object records(Ref rows, const Ref (&names)[N]) {
  const Object found = make_list();
  for (const Object& row : iterate(rows)) {
    const Object record = make_dict();
    const auto values = columns(row, names);
    for (std::size_t index = 0; index < N; ++index) record.set_item(names[index], values[index]);
    append(found, record);
  }
  return found;
}

Object admission(Ref depth, Ref bytes) {
  return make_dict(
      "depth"_k = to_int(depth), "bytes"_k = to_int(bytes),
      "max_depth"_k = max_admission_bundles.get(), "max_bytes"_k = max_admission_bytes.get(),
      "max_group_bundles"_k = max_group_bundles.get(), "max_group_bytes"_k = max_group_bytes.get(),
      "max_group_wait_seconds"_k = max_group_wait_seconds.get());
}

Object outbox(const Sql& sql) {
  const OutboxFigures figures = read_outbox_figures(sql, HealthEvents::counted);
  return make_dict("pending_rows"_k = figures.rows, "pending_bytes"_k = figures.bytes,
                   "oldest_pending_at_utc"_k = figures.oldest,
                   "quarantine_count"_k = figures.quarantined);
}

Object uploader_states(const Sql& sql) {
  const Object states =
      records(sql.all(read_uploader_states),
              {"data_directory_id"_n, "last_success_at_utc"_n, "last_error_code"_n,
               "last_attempted_sequence"_n, "last_acknowledged_sequence"_n, "paused"_n,
               "pause_reason_code"_n, "updated_at_utc"_n});
  for (const Object& state : iterate(states))
    state.set_item("paused"_n, state.item("paused"_n).truth());
  return states;
}

Object disk_pressure_record(Ref pressure) {
  if (pressure.is_none()) return None;
  const Object record = make_dict();
  for (const Ref name : {"paused"_n, "automatic_resume"_n, "reserve_bytes"_n, "free_usable_bytes"_n,
                         "pending_bytes"_n})
    record.set_item(name, pressure.attr(name));
  return record;
}

Function<Object(Ref, Ref, Ref, Ref)> contributor_local_status{
    "contributor_local_status(*, repository: object, admission_depth: int = 0, "
    "admission_bytes: int = 0, disk_pressure: ContributorDiskPressureState | None = None) "
    "-> dict[str, Any]\n"
    "Return local-only delivery health without central telemetry emission.",
    [](Ref repository, Ref admission_depth, Ref admission_bytes, Ref disk_pressure) {
  require_repository(repository);
  return in_read(
      repository,
      "contributor_local_status.<locals>.operation(cursor: Any, dialect: str) -> dict[str, Any]",
      admission_depth, admission_bytes, disk_pressure,
      [](Ref depth, Ref bytes, Ref pressure, Ref cursor, Ref dialect) {
    const Sql sql{cursor, dialect};
    const Object outbox_figures = outbox(sql);
    const Object leases =
        records(sql.all(read_leases), {"data_directory_id"_n, "owner_id"_n, "expires_at_utc"_n});
    const Object lanes =
        records(read_confirmed_lanes(sql),
                {"wallet_address"_n, "instance_id"_n, "confirmed_sequence"_n,
                 "historical_compacted_sequence"_n, "trust_blocked_at_sequence"_n});
    const Object blocks = records(sql.all(read_trust_blocks),
                                  {"wallet_address"_n, "instance_id"_n,
                                   "earliest_quarantined_sequence"_n, "quarantine_code"_n});
    const Object attempts = count_attempts(sql);
    const Object states = uploader_states(sql);
    return make_dict("admission"_k = admission(depth, bytes), "outbox"_k = outbox_figures,
                     "leases"_k = leases, "contiguous_resolved"_k = lanes,
                     "rejection_trust_blocks"_k = blocks, "attempt_states"_k = attempts,
                     "uploader_states"_k = states,
                     "disk_pressure"_k = disk_pressure_record(pressure));
  });
}};

}  // namespace

void bind_local_status(Module& module) { module.bind(contributor_local_status); }

}  // namespace belvassor
