// Claiming: an uploader that holds the lease gets the next run of one instance's events that is
// due, as a new attempt. What others left behind returns to where it can be claimed first.

#include "capture/capture.hpp"
#include "limits.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

const Constant<long long> most_events{"_MAX_UPLOAD_EVENTS", 128};
const Constant<long long> most_bytes{"_MAX_UPLOAD_BYTES", 256 * 1024};
constexpr int most_attempts_of_wallet = 8;
constexpr int most_attempts_of_instance = 4;
constexpr int tries_in_vain = 4;  // an attempt's are its request and each question about it

struct Claim {
  Object directory;
  Object owner;
  Object wallet;
  Object now;
  Object lease_expiry;
  Object epoch;  // None for whatever the lease has
  long long max_events;
  long long max_bytes;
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

// Of an attempt that may still get its events accepted.
constexpr char is_active[] = "state IN ('prepared', 'sending', 'status_polling')";

// How many attempts an instance may have, or 0 if nothing more is to be claimed for the wallet;
// and whether the service was asked in vain about one of the wallet's.
struct Limits {
  int of_instance;
  bool in_vain;
};

Limits find_limits(const Sql& sql, const Claim& claim) {
  Query count{
      "SELECT COUNT(*) AS active_count, COALESCE(MAX(attempt_count), 0) AS most_tries "
      "FROM contributor_upload_attempts WHERE "};
  count.add(is_active);
  count.add(" AND wallet_address = ?", claim.wallet);
  const auto [active, tries] = columns(sql.one(count), {"active_count"_n, "most_tries"_n});
  const bool in_vain = to_integer(to_int(tries)) >= tries_in_vain;
  if (to_integer(to_int(active)) < most_attempts_of_wallet)
    return {most_attempts_of_instance, in_vain};
  return {in_vain ? 1 : 0, in_vain};
}

// The wallet's instances, found without a look at all of their events, each with the last event
// that may be claimed. An attempt ends only when everything before it is delivered. So when the
// service was asked in vain, an instance that has enough of them gets a further one for events
// before the end of its own.
Query with_lanes(const Claim& claim, Limits limits) {
  Query query{
      "WITH RECURSIVE instances(instance_id) AS (SELECT MIN(instance_id) FROM contributor_events "
      "WHERE wallet_address = ? UNION ALL SELECT (SELECT MIN(events.instance_id) "
      "FROM contributor_events AS events WHERE events.wallet_address = ? "
      "AND events.instance_id > instances.instance_id) FROM instances "
      "WHERE instances.instance_id IS NOT NULL), ",
      claim.wallet, claim.wallet};
  query.add(
      "lanes AS (SELECT instances.instance_id, CASE WHEN COUNT(attempts.attempt_id) < ? THEN ? "
      "WHEN ? = 1 THEN MAX(attempts.sequence_end) ELSE 0 END AS last_sequence FROM instances LEFT "
      "JOIN contributor_upload_attempts AS attempts "
      "ON attempts.wallet_address = ? AND attempts.instance_id = instances.instance_id AND ",
      limits.of_instance, INT64_MAX, limits.in_vain ? 1 : 0, claim.wallet);
  query.add(is_active);
  query.add(
      " WHERE instances.instance_id IS NOT NULL GROUP BY instances.instance_id) "
      "SELECT lanes.instance_id, lanes.last_sequence, ");
  return query;
}

// The order is that of an index, which PostgreSQL would not always take for the condition alone.
constexpr char find_due[] =
    "SELECT event_id FROM contributor_event_outbox WHERE state = 'pending' "
    "AND COALESCE(next_attempt_at_utc, '') <= ? "
    "ORDER BY COALESCE(next_attempt_at_utc, '') LIMIT ?";
constexpr char find_put_off[] =
    "SELECT event_id FROM contributor_event_outbox WHERE state = 'pending' "
    "AND COALESCE(next_attempt_at_utc, '') > ? "
    "ORDER BY COALESCE(next_attempt_at_utc, '') LIMIT ?";

bool are_more(const Sql& sql, const Claim& claim, const char* find, int number) {
  Query query{find, claim.now, 1};
  query.add(" OFFSET ?", number);
  return !sql.one(query).is_none();
}

// The first due events of lanes, in the order of the instances.
//
// On the way through the lanes they are met soon, unless many events in front of them are put off.
// Then they are looked for among all that are due. SQLite takes the tables of a CROSS JOIN in the
// order in which they are written; PostgreSQL plans by itself what has a limit.
Object find_first_of_lanes(const Sql& sql, const Claim& claim, Limits limits) {
  constexpr int many_put_off = 1000;
  constexpr int few_due = 10'000;
  Query query = with_lanes(claim, limits);
  if (are_more(sql, claim, find_put_off, many_put_off) &&
      !are_more(sql, claim, find_due, few_due)) {
    query.add(
        "due.instance_sequence FROM (SELECT events.instance_id, events.instance_sequence FROM (");
    query.add(find_due, claim.now, few_due);
    query.add(
        ") AS outbox CROSS JOIN contributor_events AS events WHERE events.event_id = "
        "outbox.event_id "
        "AND events.wallet_address = ? LIMIT ?) AS due CROSS JOIN lanes "
        "WHERE lanes.instance_id = due.instance_id "
        "AND due.instance_sequence <= lanes.last_sequence "
        "ORDER BY lanes.instance_id ASC, due.instance_sequence ASC LIMIT 1",
        claim.wallet, few_due);
  } else {
    query.add(
        "(SELECT events.instance_sequence FROM contributor_events AS events "
        "CROSS JOIN contributor_event_outbox AS outbox WHERE events.wallet_address = ? "
        "AND events.instance_id = lanes.instance_id "
        "AND events.instance_sequence <= lanes.last_sequence "
        "AND outbox.event_id = events.event_id AND outbox.state = 'pending' "
        "AND COALESCE(outbox.next_attempt_at_utc, '') <= ? "
        "ORDER BY events.instance_sequence ASC LIMIT 1) AS instance_sequence "
        "FROM lanes ORDER BY lanes.instance_id ASC",
        claim.wallet, claim.now);
  }
  return sql.all(query);
}

const Statement read_due{
    "SELECT events.event_id, events.wallet_address, events.instance_id, "
    "events.instance_sequence, events.final_envelope_bytes, events.final_envelope_sha256, "
    "outbox.attempt_count FROM contributor_events AS events "
    "CROSS JOIN contributor_event_outbox AS outbox WHERE events.wallet_address = ? "
    "AND events.instance_id = ? AND events.instance_sequence BETWEEN ? AND ? "
    "AND outbox.event_id = events.event_id AND outbox.state = 'pending' "
    "AND COALESCE(outbox.next_attempt_at_utc, '') <= ? ORDER BY events.instance_sequence ASC"};

// The first due event of the first instance that has any, and those that may follow it in the same
// request: a run has no gaps.
Object find_candidates(const Sql& sql, const Claim& claim) {
  const Limits limits = find_limits(sql, claim);
  if (limits.of_instance == 0 || !are_more(sql, claim, find_due, 0)) return make_tuple();
  for (const Object& lane : iterate(find_first_of_lanes(sql, claim, limits))) {
    const auto [instance, last_of_lane, sequence] =
        columns(lane, {"instance_id"_n, "last_sequence"_n, "instance_sequence"_n});
    if (sequence.is_none()) continue;
    const long long first = to_integer(to_int(sequence));
    const long long more = std::min(claim.max_events - 1, to_integer(to_int(last_of_lane)) - first);
    return sql.all(read_due, claim.wallet, instance, first, first + more, claim.now);
  }
  return make_tuple();
}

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
  const auto encode = [&] { return claim.encoder(run.as_tuple()); };
  if (run.events.size() > 1) {
    const auto request = if_it_works(encode);
    return request && request->size() <= claim.max_bytes;
  }
  if (encode().size() > claim.max_bytes)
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
  const Object lease =
      find_live_lease(sql, "lease_epoch", {claim.directory, claim.owner, claim.epoch}, claim.now,
                      RowLock::for_update);
  if (lease.is_none()) return None;
  const Object epoch = to_int(row_value(lease, "lease_epoch"_n, to_object(0)));
  take_over(sql, claim, epoch);
  const Run run = select_run(claim, find_candidates(sql, claim));
  if (run.events.empty()) return None;

  const Object id = to_text(bound("uuid"_n).call("uuid4"_n));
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

Function claim_next_upload_batch{
    "claim_next_upload_batch(*, repository: object, data_directory_id: str, owner_id: str, "
    "wallet_address: str, now_utc: str, lease_expires_at_utc: str, "
    "lease_epoch: int | None = None, max_events: int = _MAX_UPLOAD_EVENTS, "
    "max_uncompressed_bytes: int = _MAX_UPLOAD_BYTES, "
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
    raise(PyExc_ValueError, "max_events must be between 1 and ", most_events.get());
  claim.max_events = to_integer(max_events);
  if (!is_exact_integer(max_uncompressed_bytes, 1, most_bytes))
    raise(PyExc_ValueError, "max_uncompressed_bytes must be between 1 and ", most_bytes / 1024,
          " KiB");
  claim.max_bytes = to_integer(max_uncompressed_bytes);
  return in_transaction(repository, claim, [](const Claim& claim, Ref cursor, Ref dialect) {
    return claim_batch({cursor, dialect}, claim);
  });
}};

// --- who has something to upload --------------------------------------------------------

// From wallet to wallet, without a look at all of their events.
constexpr char find_wallets[] =
    "WITH RECURSIVE wallets(wallet_address) AS (SELECT MIN(wallet_address) "
    "FROM contributor_events UNION ALL SELECT (SELECT MIN(events.wallet_address) "
    "FROM contributor_events AS events WHERE events.wallet_address > wallets.wallet_address) "
    "FROM wallets WHERE wallets.wallet_address IS NOT NULL) "
    "SELECT wallets.wallet_address FROM wallets WHERE "
    "(SELECT 1 FROM contributor_events AS events CROSS JOIN contributor_event_outbox AS outbox "
    "WHERE events.wallet_address = wallets.wallet_address AND outbox.event_id = events.event_id "
    "AND outbox.state IN ('pending', 'leased', 'queued_waiting_resolution') LIMIT 1) = 1 "
    "UNION SELECT wallet_address FROM contributor_upload_attempts WHERE ";

Function original_wallet_lanes{
    "original_wallet_lanes(repository: object) -> tuple[str, ...]\n"
    "The wallets that have events to upload, or attempts to follow up.",
    [](Ref repository) {
  require_repository(repository);
  return in_read(repository, [](Ref cursor, Ref dialect) {
    Query query{find_wallets};
    query.add(is_active);
    query.add(" ORDER BY wallet_address ASC");
    const Object wallets = make_list();
    for (const Object& row : iterate(Sql{cursor, dialect}.all(query)))
      append(wallets, to_text(row_value(row, "wallet_address"_n, to_object(0))));
    return to_tuple(wallets);
  });
}};

}  // namespace

void bind_claim(Module& module) {
  module.bind(most_events, most_bytes, claim_next_upload_batch, original_wallet_lanes);
}

}  // namespace belvassor
