// Attempts that wait for their status: listed while they are due, in the order in which their
// ranges can be compacted, and finished or put off.

#include "capture/capture.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// The upper bound that pending_status_attempts puts on limit. The default in its signature and the
// wording of its ValueError repeat the number, so the three change together.
constexpr int most_batches = 8;

// Sets the expiry on all of the wallet's polling attempts under this owner and epoch, including
// those that are not yet due and those beyond the limit.
const Statement extend_attempts{
    "UPDATE contributor_upload_attempts SET lease_expires_at_utc = ? WHERE wallet_address = ? "
    "AND state = 'status_polling' AND lease_owner_id = ? AND lease_epoch = ?"};
// An attempt without a retry time is due at once, and one whose time equals now is due too. Within
// an instance the lower ranges come first; creation time and id only settle ties, which keeps the
// order the same from call to call.
const Statement find_due_attempts{
    "SELECT attempt_id, instance_id, sequence_start, sequence_end, attempt_count "
    "FROM contributor_upload_attempts WHERE wallet_address = ? AND state = 'status_polling' "
    "AND lease_owner_id = ? AND lease_epoch = ? "
    "AND (next_retry_at_utc IS NULL OR next_retry_at_utc <= ?) "
    "ORDER BY instance_id ASC, sequence_start ASC, created_at_utc ASC, attempt_id ASC LIMIT ?"};
const Statement read_range{
    "SELECT event_id, wallet_address, instance_id, instance_sequence, final_envelope_bytes, "
    "final_envelope_sha256 FROM contributor_events WHERE wallet_address = ? AND instance_id = ? "
    "AND instance_sequence BETWEEN ? AND ? ORDER BY instance_sequence ASC"};
// The conditions on state, owner and epoch make the update miss an attempt that was finished or
// taken over since it was listed. The count goes up on both outcomes.
const Statement finish_poll{
    "UPDATE contributor_upload_attempts SET state = ?, updated_at_utc = ?, next_retry_at_utc = ?, "
    "last_error_code = ?, attempt_count = attempt_count + 1 WHERE attempt_id = ? "
    "AND state = 'status_polling' AND lease_owner_id = ? AND lease_epoch = ?"};

struct Listing {
  Object directory;
  Object owner;
  Object epoch;
  Object wallet;
  Object now;
  Object limit;

  void visit(Visit show, void* context) const {
    // A member added to Listing belongs in this list as well, or the visitor is not shown it.
    for (const Ref held : {directory, owner, epoch, wallet, now, limit}) show(held, context);
  }
};

// The attempt with those of its events that are still there.
Object read_batch(const Sql& sql, const Listing& listing, Ref expiry, Ref row) {
  const auto [id, instance_id, first, last, count] = columns(
      row,
      {"attempt_id"_n, "instance_id"_n, "sequence_start"_n, "sequence_end"_n, "attempt_count"_n});
  const Object instance = to_text(instance_id);
  const Object start = to_int(first);
  const Object end = to_int(last);
  const Object events = make_list();
  // Events that are gone leave a gap, while the batch keeps the attempt's own bounds: a range of 5
  // to 9 without 6 and 7 gives the events 5, 8 and 9, with sequence_start 5 and sequence_end 9.
  for (const Object& event : iterate(sql.all(read_range, listing.wallet, instance, start, end)))
    append(events, read_upload_event(event));
  return upload_batch({"attempt_id"_k = to_text(id), "data_directory_id"_k = listing.directory,
                       "lease_owner_id"_k = listing.owner, "lease_epoch"_k = listing.epoch,
                       "lease_expires_at_utc"_k = expiry, "wallet_address"_k = listing.wallet,
                       "instance_id"_k = instance, "sequence_start"_k = start,
                       "sequence_end"_k = end, "events"_k = to_tuple(events),
                       "attempt_count"_k = to_int(count)});
}

Object list_due(const Sql& sql, const Listing& listing) {
  const Object batches = make_list();
  const Object lease = find_lease_of_epoch(
      sql, "expires_at_utc", {listing.directory, listing.owner, listing.epoch}, listing.now);
  // Without a lease for this owner and epoch nothing is extended, and the answer is an empty
  // tuple, just as when nothing is due.
  if (!lease.is_none()) {
    const Object expiry = to_text(row_value(lease, "expires_at_utc"_n, to_object(0)));
    sql.execute(extend_attempts, expiry, listing.wallet, listing.owner, listing.epoch);
    const Object due = sql.all(find_due_attempts, listing.wallet, listing.owner, listing.epoch,
                               listing.now, listing.limit);
    for (const Object& row : iterate(due)) append(batches, read_batch(sql, listing, expiry, row));
  }
  return to_tuple(batches);
}

Function pending_status_attempts{
    "pending_status_attempts(*, repository: object, data_directory_id: str, owner_id: str, "
    "lease_epoch: int, wallet_address: str, now_utc: str, limit: int = 8) "
    "-> tuple[ContributorUploadBatch, ...]\n"
    "The attempts that are due for a status poll, in the order in which they can be confirmed.",
    [](Ref repository, Ref data_directory_id, Ref owner_id, Ref lease_epoch, Ref wallet_address,
       Ref now_utc, Ref limit) {
  require_repository(repository);
  Listing listing;
  listing.directory = bounded_utf8(data_directory_id, "data_directory_id"_n);
  listing.owner = bounded_utf8(owner_id, "owner_id"_n);
  listing.epoch = positive_uint64(lease_epoch, "lease_epoch"_n);
  listing.wallet = normalized_wallet(wallet_address);
  listing.now = canonical_utc(now_utc, "now_utc"_n);
  // Only an exact int will do, so True is refused although it equals 1; 0 and 9 are refused as
  // well.
  if (!is_exact_integer(limit, 1, most_batches))
    raise(PyExc_ValueError, "status attempt limit must be between 1 and 8");
  listing.limit = limit;
  return in_read(repository, listing, [](const Listing& listing, Ref cursor, Ref dialect) {
    return list_due({cursor, dialect}, listing);
  });
}};

Function pending_status_attempt{
    "pending_status_attempt(*, repository: object, data_directory_id: str, owner_id: str, "
    "lease_epoch: int, wallet_address: str, now_utc: str) -> ContributorUploadBatch | None",
    [](Ref repository, Ref data_directory_id, Ref owner_id, Ref lease_epoch, Ref wallet_address,
       Ref now_utc) -> Object {
  // Goes through the listing with a limit of 1, so the checks, the extension and the order are the
  // same. An empty tuple is false and becomes None.
  const Object batches = pending_status_attempts(
      repository, data_directory_id, owner_id, lease_epoch, wallet_address, now_utc, to_object(1));
  return batches.truth() ? batches.item(0) : Object{None};
}};

Function finish_status_attempt{
    "finish_status_attempt(*, repository: object, batch: ContributorUploadBatch, complete: bool, "
    "now_utc: str, retry_at_utc: str | None = None, error_code: str | None = None) -> None",
    [](Ref repository, Ref batch, bool complete, Ref now_utc, Ref retry_at_utc, Ref error_code) {
  require_repository(repository);
  const Object now = canonical_utc(now_utc, "now_utc"_n);
  const Object retry_at = optional_utc(retry_at_utc, "retry_at_utc"_n);
  // An attempt that is not complete stays in status_polling and is listed again from retry_at on,
  // or at once if that is None. With attempt_count 2 and a retry at 12:05, the count becomes 3, a
  // listing at 12:04 passes it over and one at 12:05 returns it.
  in_transaction(
      repository, batch, complete, now, retry_at, error_code,
      [](Ref batch, bool complete, Ref now, Ref retry_at, Ref error_code, Ref cursor, Ref dialect) {
    // The lease is checked inside the transaction that makes the change, and before it, so a
    // refusal here comes before the attempt is touched.
    require_upload_batch_lease(cursor, dialect, batch, now);
    Sql{cursor, dialect}.change_one(
        "status attempt changed or its lease epoch was fenced", finish_poll,
        {complete ? "complete" : "status_polling", now, retry_at, error_code,
         batch.attr("attempt_id"_n), batch.attr("lease_owner_id"_n), batch.attr("lease_epoch"_n)});
  });
}};

}  // namespace

void bind_status_polls(Module& module) {
  module.bind(pending_status_attempts, pending_status_attempt, finish_status_attempt);
}

}  // namespace belvassor
