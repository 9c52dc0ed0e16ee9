// Everything about delivery that this machine knows by itself, in one report.

#include "capture/capture.hpp"
#include "limits.hpp"
#include "upload/figures.hpp"
#include "upload/parts.hpp"

namespace belvassor {
namespace {

// Reads six sets of rows in one in_read call and shapes them into one nested dictionary
// afterwards. Lists that need no change of values come straight from records(); others get a few
// values converted, and the lanes are worked out row by row. The admission figures and the disk
// pressure are not in the database: the caller hands them in. The lists are sorted in SQL, so that
// two reports can be compared.
const Statement read_leases{
    "SELECT data_directory_id, owner_id, expires_at_utc FROM contributor_uploader_leases "
    "ORDER BY data_directory_id ASC"};
// The LEFT JOIN keeps the lanes without a trust block; their earliest_quarantined_sequence is
// NULL. A lane that has a block but no watermark is missing here and shows up just among the trust
// blocks.
const Statement read_lanes{
    "SELECT watermarks.wallet_address, watermarks.instance_id, watermarks.confirmed_sequence, "
    "blocks.earliest_quarantined_sequence FROM contributor_compaction_watermarks AS watermarks "
    "LEFT JOIN contributor_rejection_trust_blocks AS blocks "
    "ON blocks.wallet_address = watermarks.wallet_address "
    "AND blocks.instance_id = watermarks.instance_id "
    "ORDER BY watermarks.wallet_address ASC, watermarks.instance_id ASC"};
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
  // A list, and not a tuple, of dictionaries that stay open to change: trust_blocks and
  // uploader_states replace values in them afterwards.
  const Object found = make_list();
  for (const Object& row : iterate(rows)) {
    const Object record = make_dict();
    const auto values = columns(row, names);
    // The column names serve as keys of the report as well, so a column renamed in the query has
    // to be renamed in the list of names, and the report changes with it.
    for (std::size_t index = 0; index < N; ++index) record.set_item(names[index], values[index]);
    append(found, record);
  }
  return found;
}

// Puts what the caller holds in memory next to the limits, which are fetched anew for each report.
Object admission(Ref depth, Ref bytes) {
  return make_dict(
      {"depth"_k = to_int(depth), "bytes"_k = to_int(bytes),
       "max_depth"_k = max_admission_bundles.get(), "max_bytes"_k = max_admission_bytes.get(),
       "max_group_bundles"_k = max_group_bundles.get(), "max_group_bytes"_k = max_group_bytes.get(),
       "max_group_wait_seconds"_k = max_group_wait_seconds.get()});
}

// With nothing pending, the row still comes: the counts and bytes are 0 and the oldest time is
// None, which is passed on as it is.
Object outbox(Ref row) {
  const auto [rows, bytes, oldest, quarantined] = columns(
      row, {"pending_rows"_n, "pending_bytes"_n, "oldest_pending_at_utc"_n, "quarantine_count"_n});
  return make_dict({"pending_rows"_k = to_int(rows), "pending_bytes"_k = to_int(bytes),
                    "oldest_pending_at_utc"_k = oldest,
                    "quarantine_count"_k = to_int(quarantined)});
}

// How far each lane is confirmed: no further than to its first rejection without trust.
Object confirmed_lanes(Ref rows) {
  const Object lanes = make_list();
  for (const Object& row : iterate(rows)) {
    const auto [wallet, instance, compacted, blocked_at] =
        columns(row, {"wallet_address"_n, "instance_id"_n, "confirmed_sequence"_n,
                      "earliest_quarantined_sequence"_n});
    // The watermark as stored, reported under its own name even when a trust block holds the
    // confirmed number back.
    const Object historical = to_int(compacted);
    Object confirmed = historical;
    if (!blocked_at.is_none()) {
      // The last number before the block. With a watermark of 10 and a block at 8, the lane is
      // confirmed to 7; with a block at 15, the 14 is not less than 10 and the watermark stands.
      // The SQL for the health fact follows the same rule, so change both together.
      const Object before = minus(to_int(blocked_at), 1);
      if (before.less(historical)) confirmed = before;
    }
    append(lanes, make_dict("wallet_address"_k = wallet, "instance_id"_k = instance,
                            "confirmed_sequence"_k = confirmed,
                            "historical_compacted_sequence"_k = historical,
                            "trust_blocked_at_sequence"_k = blocked_at));
  }
  return lanes;
}

// Records keep values as the driver gave them, so the sequence is turned into an integer here, in
// place.
Object trust_blocks(Ref rows) {
  const Object blocks = records(rows, {"wallet_address"_n, "instance_id"_n,
                                       "earliest_quarantined_sequence"_n, "quarantine_code"_n});
  const Ref sequence = "earliest_quarantined_sequence"_n;
  for (const Object& block : iterate(blocks))
    block.set_item(sequence, to_int(block.item(sequence)));
  return blocks;
}

// The pause flag becomes a real bool, whatever the database stores it as. The other values stay as
// they were read, None among them.
Object uploader_states(Ref rows) {
  const Object states =
      records(rows, {"data_directory_id"_n, "last_success_at_utc"_n, "last_error_code"_n,
                     "last_attempted_sequence"_n, "last_acknowledged_sequence"_n, "paused"_n,
                     "pause_reason_code"_n, "updated_at_utc"_n});
  for (const Object& state : iterate(states))
    state.set_item("paused"_n, state.item("paused"_n).truth());
  return states;
}

// None when the caller knows of no disk pressure, so the key is in the report either way.
// Otherwise five attributes are copied under their own names; one that is missing raises.
Object disk_pressure_record(Ref pressure) {
  if (pressure.is_none()) return None;
  const Object record = make_dict();
  for (const Ref name : {"paused"_n, "automatic_resume"_n, "reserve_bytes"_n, "free_usable_bytes"_n,
                         "pending_bytes"_n})
    record.set_item(name, pressure.attr(name));
  return record;
}

Function contributor_local_status{
    "contributor_local_status(*, repository: object, admission_depth: int = 0, "
    "admission_bytes: int = 0, disk_pressure: ContributorDiskPressureState | None = None) "
    "-> dict[str, Any]\n"
    "Return local-only delivery health without central telemetry emission.",
    [](Ref repository, Ref admission_depth, Ref admission_bytes, Ref disk_pressure) {
  require_repository(repository);
  // Six names for the six members of the tuple below, in its order. Most are plain row lists, so
  // two that changed places would not be noticed here.
  const auto [summary, leases, lanes, blocks, attempts, states] =
      unpacked<6>(in_read(repository, [](Ref cursor, Ref dialect) {
    const Sql sql{cursor, dialect};
    // This summary counts the uploader_health events too. With 5 rows pending, 2 of them such
    // events, it says 5 where the health fact says 3.
    const Object summary = read_outbox_summary(sql, SummaryFor::local_status);
    const Object leases = sql.all(read_leases);
    const Object lanes = sql.all(read_lanes);
    const Object blocks = sql.all(read_trust_blocks);
    // The shared text has no order of its own. A dictionary keeps the order of insertion, so
    // sorting the rows sorts the states in the report.
    Query count{count_attempt_states};
    count.add(" ORDER BY state ASC");
    const Object attempts = sql.all(count);
    return make_tuple(summary, leases, lanes, blocks, attempts, sql.all(read_uploader_states));
  }));
  // Built after in_read has returned, from rows already fetched.
  const Object report = make_dict();
  report.set_item("admission"_n, admission(admission_depth, admission_bytes));
  report.set_item("outbox"_n, outbox(summary));
  report.set_item("leases"_n,
                  records(leases, {"data_directory_id"_n, "owner_id"_n, "expires_at_utc"_n}));
  report.set_item("contiguous_resolved"_n, confirmed_lanes(lanes));
  report.set_item("rejection_trust_blocks"_n, trust_blocks(blocks));
  report.set_item("attempt_states"_n, attempts_by_state(attempts));
  report.set_item("uploader_states"_n, uploader_states(states));
  report.set_item("disk_pressure"_n, disk_pressure_record(disk_pressure));
  return report;
}};

}  // namespace

void bind_local_status(Module& module) { module.bind(contributor_local_status); }

}  // namespace belvassor
