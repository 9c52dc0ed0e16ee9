// Claiming: an uploader that holds the lease gets the next run of one instance's events that is
// due, as a new attempt. What others left behind returns to where it can be claimed first.

#include "capture/capture.hpp"
#include "limits.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

constexpr int most_events = 128;
constexpr int most_bytes = 256 * 1024;
constexpr int most_attempts_of_wallet = 8;
constexpr int most_attempts_of_instance = 4;

struct Claim {
  Object directory;
  Object owner;
  Object wallet;
  Object now;
  Object lease_expiry;
  Object epoch;  // None for whatever the lease has
  int max_events;
  int max_bytes;
  Object encoder;

  void visit(Visit show, void* context) const {
    for (const Ref held : {directory, owner, wallet, now, lease_expiry, epoch, encoder})
      show(held, context);
  }
};

// --- what others left behind ------------------------------------------------------------

const Statement release_events{
    "UPDATE contributor_event_outbox SET state = 'pending', lease_owner_id = NULL, "
    "lease_expires_at_utc = NULL WHERE state = 'leased' "
    "AND (lease_expires_at_utc <= ? OR lease_owner_id <> ?)"};
const Statement give_up_attempts{
    "UPDATE contributor_upload_attempts SET state = 'retryable', updated_at_utc = ?, "
    "next_retry_at_utc = ?, last_error_code = 'uploader_lease_expired' "
    "WHERE state IN ('prepared', 'sending') AND (lease_owner_id IS NULL OR lease_owner_id <> ? "
    "OR lease_epoch <> ? OR lease_expires_at_utc <= ?)"};
const Statement adopt_status_polls{
    "UPDATE contributor_upload_attempts SET lease_owner_id = ?, lease_epoch = ?, "
    "lease_expires_at_utc = ?, updated_at_utc = ? "
    "WHERE wallet_address = ? AND state = 'status_polling'"};

void take_over(const Sql& sql, const Claim& claim, Ref epoch) {
  sql.execute(release_events, claim.now, claim.owner);
  sql.execute(give_up_attempts, claim.now, claim.now, claim.owner, epoch, claim.now);
  sql.execute(adopt_status_polls, claim.owner, epoch, claim.lease_expiry, claim.now, claim.wallet);
}

// --- which events may be claimed --------------------------------------------------------

const Statement count_active_attempts{
    "SELECT instance_id, COUNT(*) AS active_count, MAX(sequence_end) AS active_end "
    "FROM contributor_upload_attempts WHERE wallet_address = ? "
    "AND state IN ('prepared', 'sending', 'status_polling') "
    "GROUP BY instance_id ORDER BY instance_id ASC"};

struct ActiveAttempts {
  Object instance;
  long long count;
  Object last_sequence;
};

// The instances that get no further attempt, but for events up to the last one of their own: an
// attempt ends only when everything before it is delivered. An instance without an active attempt
// is never among them, however many the wallet has.
std::vector<ActiveAttempts> full_instances(const Sql& sql, Ref wallet) {
  std::vector<ActiveAttempts> found;
  long long total = 0;
  for (const Object& row : iterate(sql.all(count_active_attempts, wallet))) {
    const auto [instance, count, end] =
        columns(row, {"instance_id"_n, "active_count"_n, "active_end"_n});
    found.push_back({to_text(instance), to_integer(to_int(count)), to_int(end)});
    total += found.back().count;
  }
  if (total < most_attempts_of_wallet)
    std::erase_if(found, [](const ActiveAttempts& attempts) {
      return attempts.count < most_attempts_of_instance;
    });
  return found;
}

const Statement find_due{
    "SELECT event_id FROM contributor_event_outbox WHERE state = 'pending' "
    "AND next_attempt_at_utc IS NULL UNION ALL SELECT event_id FROM contributor_event_outbox "
    "WHERE state = 'pending' AND next_attempt_at_utc <= ? LIMIT ?"};

// After a long outage nearly all events wait for the time of their next attempt. So the few that
// are due are looked up by their ids; only where there are many are they met soon on the way
// through the lanes. SQLite takes the tables of a CROSS JOIN in the order in which they are
// written.
class Candidates {
 public:
  Candidates(const Sql& sql, const Claim& claim) : sql_(sql), claim_(claim), due_(make_list()) {
    for (const Object& row : iterate(sql.all(find_due, claim.now, few + 1)))
      append(due_, row_value(row, "event_id"_n, to_object(0)));
  }

  // The first ones of the first instance that has any.
  Object find() const {
    if (!due_.truth()) return due_;
    Object former;
    for (const ActiveAttempts& full : full_instances(sql_, claim_.wallet)) {
      Object found = former ? find_in(" AND events.instance_id > ? AND events.instance_id < ?",
                                      former, full.instance)
                            : find_in(" AND events.instance_id < ?", full.instance);
      if (!found.truth())
        found = find_in(" AND events.instance_id = ? AND events.instance_sequence <= ?",
                        full.instance, full.last_sequence);
      if (found.truth()) return found;
      former = full.instance;
    }
    return former ? find_in(" AND events.instance_id > ?", former) : find_in("");
  }

 private:
  static constexpr int few = 500;

  // The limit keeps a long backlog in the database, where captures don't have to wait for it.
  template <class... V>
  Object find_in(const char* range, const V&... limits) const {
    const bool are_few = due_.size() <= few;
    Query query{
        "SELECT events.event_id, events.wallet_address, events.instance_id, "
        "events.instance_sequence, events.final_envelope_bytes, events.final_envelope_sha256, "
        "outbox.attempt_count FROM "};
    query.add(are_few
                  ? "contributor_event_outbox AS outbox CROSS JOIN contributor_events AS events"
                  : "contributor_events AS events CROSS JOIN contributor_event_outbox AS outbox");
    query.add(
        " WHERE outbox.event_id = events.event_id AND events.wallet_address = ? "
        "AND outbox.state = 'pending' "
        "AND (outbox.next_attempt_at_utc IS NULL OR outbox.next_attempt_at_utc <= ?)",
        claim_.wallet, claim_.now);
    if (are_few) {
      query.add(" AND outbox.event_id IN ");
      query.add_list(due_);
    }
    query.add(range, limits...);
    query.add(" ORDER BY events.instance_id ASC, events.instance_sequence ASC LIMIT ?",
              claim_.max_events);
    return sql_.all(query);
  }

  const Sql& sql_;
  const Claim& claim_;
  Object due_;
};

// --- the run that is claimed ------------------------------------------------------------

struct Run {
  std::vector<Object> events;
  long long attempts = 0;  // the most that any of its events has had

  Object first(Ref attribute) const { return events.front().attr(attribute); }
  Object last(Ref attribute) const { return events.back().attr(attribute); }

  bool goes_on_with(Ref event) const {
    return events.empty() || (event.attr("instance_id"_n).equals(last("instance_id"_n)) &&
                              to_integer(event.attr("instance_sequence"_n)) ==
                                  to_integer(last("instance_sequence"_n)) + 1);
  }
  Object as_tuple() const { return to_tuple(to_object(events)); }
};

// Whether the request for these events can be sent. One event alone has to fit.
bool fits(const Claim& claim, const Run& run) {
  const auto size = [&] { return claim.encoder(run.as_tuple()).size(); };
  if (run.events.size() > 1) {
    const auto encoded = attempt({PyExc_Exception}, size);
    return encoded && *encoded <= claim.max_bytes;
  }
  if (size() > claim.max_bytes)
    fail("ContributorCaptureSizeError"_n, "one contributor event cannot fit upload request");
  return true;
}

Run select_run(const Claim& claim, Ref candidates) {
  Run run;
  for (const Object& row : iterate(candidates)) {
    const Object event = read_upload_event(row);
    if (!run.goes_on_with(event)) break;
    run.events.push_back(event);
    if (!fits(claim, run)) {
      run.events.pop_back();
      break;
    }
    run.attempts =
        std::max(run.attempts, to_integer(to_int(row_value(row, "attempt_count"_n, to_object(6)))));
  }
  return run;
}

const Statement insert_attempt{
    "INSERT INTO contributor_upload_attempts(attempt_id, wallet_address, instance_id, "
    "sequence_start, sequence_end, event_count, uncompressed_bytes, state, created_at_utc, "
    "updated_at_utc, lease_owner_id, lease_epoch, lease_expires_at_utc) "
    "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)"};

void lease_events(const Sql& sql, const Claim& claim, const Run& run) {
  const Object ids = make_list();
  for (const Object& event : run.events) append(ids, event.attr("event_id"_n));
  Query lease{
      "UPDATE contributor_event_outbox SET state = 'leased', lease_owner_id = ?, "
      "lease_expires_at_utc = ?, attempt_count = attempt_count + 1 WHERE event_id IN ",
      claim.owner, claim.lease_expiry};
  lease.add_list(ids);
  lease.add(" AND state = 'pending'");
  require_changed(ids.size(), sql.execute(lease),
                  "upload candidate changed while its range was claimed");
}

Object claim_batch(const Sql& sql, const Claim& claim) {
  const Object lease = find_live_lease(sql, {claim.directory, claim.owner, claim.epoch}, claim.now,
                                       RowLock::for_update);
  if (lease.is_none()) return None;
  const Object epoch = to_int(row_value(lease, "lease_epoch"_n, to_object(0)));
  take_over(sql, claim, epoch);
  const Run run = select_run(claim, Candidates{sql, claim}.find());
  if (run.events.empty()) return None;

  const Object id = to_text(bound("uuid4"_n)());
  const Object instance = run.first("instance_id"_n);
  const Object start = run.first("instance_sequence"_n);
  const Object end = run.last("instance_sequence"_n);
  const Object events = run.as_tuple();
  lease_events(sql, claim, run);
  sql.execute(insert_attempt, id, claim.wallet, instance, start, end, events.size(),
              claim.encoder(events).size(), "prepared", claim.now, claim.now, claim.owner, epoch,
              claim.lease_expiry);
  return upload_batch("attempt_id"_k = id, "data_directory_id"_k = claim.directory,
                      "lease_owner_id"_k = claim.owner, "lease_epoch"_k = epoch,
                      "lease_expires_at_utc"_k = claim.lease_expiry,
                      "wallet_address"_k = claim.wallet, "instance_id"_k = instance,
                      "sequence_start"_k = start, "sequence_end"_k = end, "events"_k = events,
                      "attempt_count"_k = run.attempts + 1);
}

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> claim_next_upload_batch{
    "claim_next_upload_batch(*, repository: object, data_directory_id: str, owner_id: str, "
    "wallet_address: str, now_utc: str, lease_expires_at_utc: str, "
    "lease_epoch: int | None = None, max_events: int = 128, max_uncompressed_bytes: int = 262144, "
    "request_encoder: Callable[[Sequence[ContributorUploadEvent]], bytes]) "
    "-> ContributorUploadBatch | None\n"
    "Lease the next run of due events of one instance; None when there is nothing to claim.",
    [](Ref repository, Ref data_directory_id, Ref owner_id, Ref wallet_address, Ref now_utc,
       Ref lease_expires_at_utc, Ref lease_epoch, Ref max_events, Ref max_uncompressed_bytes,
       Ref request_encoder) {
  require_repository(repository);
  Claim claim;
  claim.directory = bounded_utf8(data_directory_id, "data_directory_id"_n);
  claim.owner = bounded_utf8(owner_id, "owner_id"_n);
  claim.wallet = normalized_wallet(wallet_address);
  claim.now = canonical_utc(now_utc, "now_utc"_n);
  claim.lease_expiry = canonical_utc(lease_expires_at_utc, "lease_expires_at_utc"_n);
  claim.epoch =
      lease_epoch.is_none() ? Object{None} : positive_uint64(lease_epoch, "lease_epoch"_n);
  if (!is_callable(request_encoder)) raise(PyExc_TypeError, "request_encoder must be callable");
  claim.encoder = request_encoder;
  if (!is_exact_integer(max_events, 1, most_events))
    raise(PyExc_ValueError, "max_events must be between 1 and 128");
  claim.max_events = from_object<int>(max_events);
  if (!is_exact_integer(max_uncompressed_bytes, 1, most_bytes))
    raise(PyExc_ValueError, "max_uncompressed_bytes must be between 1 and 256 KiB");
  claim.max_bytes = from_object<int>(max_uncompressed_bytes);
  return in_transaction(repository,
                        "claim_next_upload_batch.<locals>.operation(cursor: Any, dialect: str) "
                        "-> ContributorUploadBatch | None",
                        claim, [](const Claim& claim, Ref cursor, Ref dialect) {
    return claim_batch({cursor, dialect}, claim);
  });
}};

// --- who has something to upload --------------------------------------------------------

const Statement find_wallets{
    "SELECT DISTINCT lanes.wallet_address FROM contributor_event_sequences AS lanes WHERE "
    "(SELECT 1 FROM contributor_events AS events CROSS JOIN contributor_event_outbox AS outbox "
    "WHERE events.wallet_address = lanes.wallet_address AND events.instance_id = lanes.instance_id "
    "AND outbox.event_id = events.event_id "
    "AND outbox.state IN ('pending', 'leased', 'queued_waiting_resolution') LIMIT 1) = 1 "
    "ORDER BY lanes.wallet_address ASC"};

Function<Object(Ref)> original_wallet_lanes{
    "original_wallet_lanes(repository: object) -> tuple[str, ...]\n"
    "The wallets that have events to upload or to follow up.",
    [](Ref repository) {
  require_repository(repository);
  return in_read(
      repository,
      "original_wallet_lanes.<locals>.operation(cursor: Any, dialect: str) -> tuple[str, ...]",
      [](Ref cursor, Ref dialect) {
    const Object wallets = make_list();
    for (const Object& row : iterate(Sql{cursor, dialect}.all(find_wallets)))
      append(wallets, to_text(row_value(row, "wallet_address"_n, to_object(0))));
    return to_tuple(wallets);
  });
}};

}  // namespace

void bind_claim(Module& module) { module.bind(claim_next_upload_batch, original_wallet_lanes); }

}  // namespace belvassor
