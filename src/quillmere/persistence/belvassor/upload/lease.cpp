// The right to upload: a row for each data directory names its holder, the end, and an epoch that
// grows with each new tenure. Every write of an uploader checks it in its own transaction.

#include "capture/capture.hpp"
#include "limits.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// Decides who may upload for a data directory, and lets other writes ask whether that still holds.
// Taking the lease is an insert, a locked read and a guarded update in one transaction. The checks
// share select_lease and differ in whether the epoch may be left open and whether the row is
// locked. The two require functions run on the caller's cursor, so that check and write stand or
// fall together. Expiry times are compared as text, so now has to be in canonical form before it
// gets here.
const Statement insert_lease{
    "INSERT INTO contributor_uploader_leases(data_directory_id, owner_id, expires_at_utc, "
    "lease_epoch) VALUES (?, ?, ?, 1) ON CONFLICT(data_directory_id) DO NOTHING"};
// The lock keeps the row as it was read until the transaction ends, so that two owners cannot both
// find it expired and both take it over.
const Statement read_lease{
    "SELECT owner_id, expires_at_utc, lease_epoch FROM contributor_uploader_leases "
    "WHERE data_directory_id = ?",
    RowLock::for_update};
// The condition names the owner and epoch that were read. If the row is no longer that one,
// nothing matches and change_one reports the conflict.
const Statement update_lease{
    "UPDATE contributor_uploader_leases SET owner_id = ?, expires_at_utc = ?, lease_epoch = ? "
    "WHERE data_directory_id = ? AND owner_id = ? AND lease_epoch = ?"};
// Neither epoch nor expiry is asked for: an owner can also remove its own expired row, as long as
// no one else has taken it over.
const Statement delete_lease{
    "DELETE FROM contributor_uploader_leases WHERE data_directory_id = ? AND owner_id = ?"};

// The epoch that the owner holds now, or None while another one has a live lease.
Object acquire(const Sql& sql, Ref directory, Ref owner, Ref now, Ref expiry) {
  // Tells an insert of our own from a row that was there before; the loop ends on either.
  bool is_new = false;
  Object row = None;
  // On PostgreSQL, another one may release the lease between the two statements: it is free then.
  for (int tries = 0; row.is_none() && !is_new && tries < 100; ++tries) {
    // With a row already there, DO NOTHING changes no rows, so is_new stays false and the read
    // below decides.
    is_new = has_changed(1, sql.execute(insert_lease, directory, owner, expiry));
    row = sql.one(read_lease, directory);
  }
  // Two ways lead here: our own insert could not be read back, or in a hundred tries the row was
  // there for the insert and gone for the read.
  if (row.is_none()) conflict("uploader lease insert/readback lost its durable row");
  // The same 1 that insert_lease writes as the first epoch.
  if (is_new) return to_object(1);

  const auto [stored_owner, stored_expiry, stored_epoch] =
      columns(row, {"owner_id"_n, "expires_at_utc"_n, "lease_epoch"_n});
  const Object holder = to_text(stored_owner);
  const Object epoch = to_int(stored_epoch);
  // Canonical times sort as text in the order of time. An expiry equal to now is already over,
  // just as in the SQL checks, which ask for expires_at_utc > now.
  const bool live = to_text(stored_expiry).greater(now);
  const bool own = holder.equals(owner);
  if (live && !own) return None;
  // A live lease is renewed under its epoch, say 4. An expired one goes on with 5, even for the
  // same owner, so that batches claimed under 4 are refused from then on.
  const Object next = live ? epoch : successor(epoch);
  // The new values come first, then those that were read: holder may be another owner than the one
  // who now takes over.
  sql.change_one("uploader lease changed while it was renewed", update_lease, owner, expiry, next,
                 directory, holder, epoch);
  return next;
}

// The column goes into the SQL text as it stands, so it has to be a fixed name or expression;
// directory and owner are bound as values. The text ends inside the WHERE clause, and callers go
// on with AND.
Query select_lease(std::string_view column, const Holder& holder) {
  Query query{"SELECT "};
  query.add(column);
  query.add(" FROM contributor_uploader_leases WHERE data_directory_id = ? AND owner_id = ?",
            holder.directory, holder.owner);
  return query;
}

// Asks just whether a row exists, hence the column "1". A wrong owner, another epoch and an
// expired lease all end in the same conflict. The row found stays locked until the caller's
// transaction ends, so no one can take the lease over before the write is committed.
void require_current_lease(const Sql& sql, Ref directory, Ref owner, Ref epoch, Ref now) {
  if (find_lease_of_epoch(sql, "1", {directory, owner, epoch}, now).is_none())
    conflict("uploader lease epoch is no longer current");
}

Function acquire_uploader_lease{
    "acquire_uploader_lease(*, repository: object, data_directory_id: str, owner_id: str, "
    "now_utc: str, expires_at_utc: str) -> int | None\n"
    "Acquire, renew or take over the lease; None while another owner holds it.",
    [](Ref repository, Ref data_directory_id, Ref owner_id, Ref now_utc, Ref expires_at_utc) {
  require_repository(repository);
  const Object directory = bounded_utf8(data_directory_id, "data_directory_id"_n);
  const Object owner = bounded_utf8(owner_id, "owner_id"_n);
  const Object now = canonical_utc(now_utc, "now_utc"_n);
  const Object expiry = canonical_utc(expires_at_utc, "expires_at_utc"_n);
  // Equal times are refused too: such a lease would be over the moment it was written.
  if (!parse_utc(expiry).greater(parse_utc(now)))
    raise(PyExc_ValueError, "expires_at_utc must be later than now_utc");
  return in_transaction(repository, directory, owner, now, expiry,
                        [](Ref directory, Ref owner, Ref now, Ref expiry, Ref cursor, Ref dialect) {
    return acquire({cursor, dialect}, directory, owner, now, expiry);
  });
}};

// The answer holds for the moment of reading, as no lock is taken. A write that depends on the
// lease needs require_uploader_lease_epoch in its own transaction.
Function uploader_lease_is_held{
    "uploader_lease_is_held(*, repository: object, data_directory_id: str, owner_id: str, "
    "now_utc: str, lease_epoch: int | None = None) -> bool",
    [](Ref repository, Ref data_directory_id, Ref owner_id, Ref now_utc, Ref lease_epoch) {
  require_repository(repository);
  const Object directory = bounded_utf8(data_directory_id, "data_directory_id"_n);
  const Object owner = bounded_utf8(owner_id, "owner_id"_n);
  const Object now = canonical_utc(now_utc, "now_utc"_n);
  // None stays None and means that the owner may hold the lease under whatever epoch.
  const Object epoch =
      lease_epoch.is_none() ? Object{None} : positive_uint64(lease_epoch, "lease_epoch"_n);
  const Object row =
      in_read(repository, directory, owner, now, epoch,
              [](Ref directory, Ref owner, Ref now, Ref epoch, Ref cursor, Ref dialect) {
    return find_live_lease({cursor, dialect}, "1", {directory, owner, epoch}, now, RowLock::none);
  });
  return !row.is_none();
}};

// Opens no transaction of its own. It has to run on the cursor that does the write, and before
// that write, or the lock it takes protects nothing.
Function require_uploader_lease_epoch{
    "require_uploader_lease_epoch(cursor: Any, *, dialect: str, data_directory_id: str, "
    "owner_id: str, lease_epoch: int, now_utc: str) -> None\n"
    "Refuse what the caller's transaction is about to write, unless the lease still holds.",
    [](Ref cursor, Ref dialect, Ref data_directory_id, Ref owner_id, Ref lease_epoch, Ref now_utc) {
  const Object directory = bounded_utf8(data_directory_id, "data_directory_id"_n);
  const Object owner = bounded_utf8(owner_id, "owner_id"_n);
  const Object epoch = positive_uint64(lease_epoch, "lease_epoch"_n);
  const Object now = canonical_utc(now_utc, "now_utc"_n);
  require_current_lease({cursor, dialect}, directory, owner, epoch, now);
}};

Function release_uploader_lease{
    "release_uploader_lease(*, repository: object, data_directory_id: str, owner_id: str) -> bool",
    [](Ref repository, Ref data_directory_id, Ref owner_id) {
  require_repository(repository);
  const Object directory = bounded_utf8(data_directory_id, "data_directory_id"_n);
  const Object owner = bounded_utf8(owner_id, "owner_id"_n);
  return in_transaction(repository, directory, owner,
                        [](Ref directory, Ref owner, Ref cursor, Ref dialect) {
    // False when the owner has no row, be it released already or taken over by another.
    return has_changed(1, Sql{cursor, dialect}.execute(delete_lease, directory, owner));
  }).truth();
}};

}  // namespace

Object find_live_lease(const Sql& sql, std::string_view column, const Holder& holder, Ref now,
                       RowLock lock) {
  Query query = select_lease(column, holder);
  query.add(" AND expires_at_utc > ?", now);
  // Without an epoch the condition is left out altogether: a comparison with NULL would match no
  // row.
  if (!holder.epoch.is_none()) query.add(" AND lease_epoch = ?", holder.epoch);
  return sql.one(query, lock);
}

// Here the epoch is part of the question in every case, so a holder whose epoch is None finds
// nothing.
Object find_lease_of_epoch(const Sql& sql, std::string_view column, const Holder& holder, Ref now) {
  Query query = select_lease(column, holder);
  query.add(" AND lease_epoch = ? AND expires_at_utc > ?", holder.epoch, now);
  return sql.one(query, RowLock::for_update);
}

// The batch's own fields say which lease it was claimed under. They are used as they are, and so
// is now: the caller passes it through canonical_utc first.
Function<void(Ref, Ref, Ref, Ref)> require_upload_batch_lease{
    "_require_upload_batch_lease(cursor: Any, *, dialect: str, batch: ContributorUploadBatch, "
    "now_utc: str) -> None",
    [](Ref cursor, Ref dialect, Ref batch, Ref now) {
  const Object directory = batch.attr("data_directory_id"_n);
  const Object owner = batch.attr("lease_owner_id"_n);
  const Object epoch = batch.attr("lease_epoch"_n);
  require_current_lease({cursor, dialect}, directory, owner, epoch, now);
}};

void bind_lease(Module& module) {
  module.bind(acquire_uploader_lease, uploader_lease_is_held, require_uploader_lease_epoch,
              release_uploader_lease, require_upload_batch_lease);
}

}  // namespace belvassor
