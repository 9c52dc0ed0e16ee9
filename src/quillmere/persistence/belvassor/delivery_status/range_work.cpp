// The durable work list of the resolver. A range that it is asked about, the root, begins as one
// part; parts are split, committed or set aside, each in a transaction of its own.

#include "delivery_status/parts.hpp"
#include "limits.hpp"
#include "receipt_trust.hpp"
#include "sql.hpp"
#include "upload/upload.hpp"

namespace belvassor {
namespace {

// The state is not part of the condition: a row of the root in whatever state shows that the root
// was begun. That is why ensure_root leaves a root alone that is already split or wholly
// committed, and why the last row of a root must not be deleted.
const Statement find_root{
    "SELECT 1 FROM contributor_status_range_work WHERE wallet_address = ? AND instance_id = ? "
    "AND root_sequence_start = ? AND root_sequence_end = ? LIMIT 1"};
const Statement insert_part{
    "INSERT INTO contributor_status_range_work(wallet_address, instance_id, root_sequence_start, "
    "root_sequence_end, sequence_start, sequence_end, state) VALUES (?, ?, ?, ?, ?, ?, 'pending')"};
// The lowest start comes first, so that work goes from left to right and the confirmed stretch
// grows from the start of the root. A part in another state is passed over.
const Statement find_first_pending{
    "SELECT sequence_start, sequence_end FROM contributor_status_range_work "
    "WHERE wallet_address = ? AND instance_id = ? AND root_sequence_start = ? "
    "AND root_sequence_end = ? AND state = 'pending' "
    "ORDER BY sequence_start ASC, sequence_end ASC LIMIT 1"};
// confirmed_through walks these rows once and stops at the first gap, so it depends on this order.
const Statement find_committed{
    "SELECT sequence_start, sequence_end FROM contributor_status_range_work "
    "WHERE wallet_address = ? AND instance_id = ? AND root_sequence_start = ? "
    "AND root_sequence_end = ? AND state = 'committed' "
    "ORDER BY sequence_start ASC, sequence_end ASC"};
// The state in the condition makes the delete a test as well. If the part was split or settled in
// the meantime, no row matches and require_one stops the split.
const Statement delete_pending{
    "DELETE FROM contributor_status_range_work WHERE wallet_address = ? AND instance_id = ? "
    "AND root_sequence_start = ? AND root_sequence_end = ? AND sequence_start = ? "
    "AND sequence_end = ? AND state = 'pending'"};
// The same test as in delete_pending: a part becomes committed from pending only, so a second
// commit of it changes no row and fails.
const Statement commit_pending{
    "UPDATE contributor_status_range_work SET state = 'committed' "
    "WHERE wallet_address = ? AND instance_id = ? AND root_sequence_start = ? "
    "AND root_sequence_end = ? AND sequence_start = ? AND sequence_end = ? AND state = 'pending'"};
// Chosen by lane and sequence and not by root, so that a rejection kept under another, overlapping
// root goes too.
const Statement forget_kept_rejections{
    "DELETE FROM contributor_quarantined_rejections WHERE wallet_address = ? AND instance_id = ? "
    "AND instance_sequence BETWEEN ? AND ?"};

struct Lane {
  explicit Lane(Ref resolver)
      : wallet(resolver.attr("_wallet"_n)), instance(resolver.attr("_instance"_n)) {}
  Object wallet;
  Object instance;
};

Object range(Ref row) {
  const auto [start, end] = columns(row, {"sequence_start"_n, "sequence_end"_n});
  return make_tuple({to_int(start), to_int(end)});
}

// Called inside the transactions, with the row count of a guarded statement. Anything but one row
// means that the part is no longer as the caller read it, and the error keeps the statements after
// it from running.
void require_one(Ref changed, const char* message) {
  if (!has_changed(1, changed)) fail("DeliveryStatusResolutionError"_n, message);
}

// The last sequence that is reached from the first one without a gap.
Object confirmed_through(Ref root_lo, Ref committed) {
  // Starts one below the root, which is also the result when nothing at the left edge is
  // committed. For a root from 5 to 20 with (5, 8), (9, 12) and (15, 20) it goes 4, 8, 12 and
  // stops, since 15 is not 13.
  Object confirmed = minus(root_lo, 1);
  for (const Object& part : iterate(committed)) {
    if (!part.item(0).equals(plus(confirmed, 1))) break;
    confirmed = part.item(1);
  }
  return confirmed;
}

}  // namespace

std::uint64_t to_sequence(Ref value) {
  const std::uint64_t sequence = PyLong_AsUnsignedLongLong(value.get());
  // On failure the conversion returns the largest 64-bit value, which is also a valid sequence, so
  // only the pending Python error tells the two apart. Negative and too large integers end here
  // with an overflow error.
  if (PyErr_Occurred()) throw Error{};
  return sequence;
}

// The last two fields keep their defaults when the resolver has no pending part left. Being
// frozen, a resolution is not amended: a blocked one is built anew from the fields of another.
const Record status_resolution{
    "DeliveryStatusResolution(confirmed_through: int, committed_ranges: tuple[tuple[int, int], "
    "...], blocked_reason: str | None = None, quarantined_sequence: int | None = None)",
    {.frozen = true}};

// Looks for the root and inserts it in the same transaction. The first part has the bounds of the
// root itself, which is why they are passed twice. A repeated call, such as one after a crash,
// finds the row and changes nothing.
Method<void(Ref, Ref, Ref)> ensure_root{
    "DeliveryStatusRangeResolver._ensure_root(self, root_lo: int, root_hi: int) -> None",
    [](Ref self, Ref root_lo, Ref root_hi) {
  in_transaction(self.attr("_repository"_n), self, root_lo, root_hi,
                 [](Ref self, Ref root_lo, Ref root_hi, Ref cursor, Ref dialect) {
    // The fence comes before the first statement, so that a lease that is refused stops the step
    // before it reads or writes.
    self.call("_fence_transaction"_n, cursor, dialect);
    const Sql sql{cursor, dialect};
    const Lane lane{self};
    if (sql.one(find_root, lane.wallet, lane.instance, root_lo, root_hi).is_none())
      sql.execute(insert_part, lane.wallet, lane.instance, root_lo, root_hi, root_lo, root_hi);
  });
}};

// None means that no part is pending. It does not mean that the whole root is committed, since a
// part that was set aside is not pending either.
Method<Object(Ref, Ref, Ref)> first_pending{
    "DeliveryStatusRangeResolver._first_pending(self, root_lo: int, root_hi: int) "
    "-> tuple[int, int] | None",
    [](Ref self, Ref root_lo, Ref root_hi) {
  const Object row = in_read(self.attr("_repository"_n), self, root_lo, root_hi,
                             [](Ref self, Ref root_lo, Ref root_hi, Ref cursor, Ref dialect) {
    const Lane lane{self};
    return Sql{cursor, dialect}.one(find_first_pending, lane.wallet, lane.instance, root_lo,
                                    root_hi);
  });
  return row.is_none() ? row : range(row);
}};

// Replaces one pending part by its two halves in one transaction, so that the root stays covered
// without gap or overlap. From 10 to 17 with midpoint 13 come 10 to 13 and 14 to 17. The caller
// must pass part_lo <= midpoint < part_hi; then neither half is empty and midpoint + 1 cannot
// overflow.
Method<void(Ref, Ref, Ref, Ref, Ref, Ref)> split_range{
    "DeliveryStatusRangeResolver._split_range(self, root_lo: int, root_hi: int, part_lo: int, "
    "part_hi: int, midpoint: int) -> None",
    [](Ref self, Ref root_lo, Ref root_hi, Ref part_lo, Ref part_hi, Ref midpoint) {
  in_transaction(self.attr("_repository"_n), self, root_lo, root_hi, part_lo, part_hi, midpoint,
                 [](Ref self, Ref root_lo, Ref root_hi, Ref part_lo, Ref part_hi, Ref midpoint,
                    Ref cursor, Ref dialect) {
    self.call("_fence_transaction"_n, cursor, dialect);
    // Splitting and committing both take this lock after the fence and before they touch work
    // rows. The same order in both keeps them from waiting for each other in a circle.
    lock_receipt_trust_authority(cursor, dialect);
    const Sql sql{cursor, dialect};
    const Lane lane{self};
    require_one(
        sql.execute(delete_pending, lane.wallet, lane.instance, root_lo, root_hi, part_lo, part_hi),
        "status-range work changed during split");
    sql.execute(insert_part, lane.wallet, lane.instance, root_lo, root_hi, part_lo, midpoint);
    sql.execute(insert_part, lane.wallet, lane.instance, root_lo, root_hi,
                to_sequence(midpoint) + 1, part_hi);
  });
}};

// Checks the rejections, compacts the events and marks the part as committed, all in one
// transaction. A rejection that is not believed throws before anything is written;
// OpenPart::commit turns that error into false.
Method<void(Ref, Ref, Ref, Ref, Ref, Ref)> commit_range{
    "DeliveryStatusRangeResolver._commit_range(self, root_lo: int, root_hi: int, part_lo: int, "
    "part_hi: int, items: Sequence[Mapping[str, Any]]) -> None",
    [](Ref self, Ref root_lo, Ref root_hi, Ref part_lo, Ref part_hi, Ref items) {
  in_transaction(self.attr("_repository"_n), self, root_lo, root_hi, part_lo, part_hi, items,
                 [](Ref self, Ref root_lo, Ref root_hi, Ref part_lo, Ref part_hi, Ref items,
                    Ref cursor, Ref dialect) {
    self.call("_fence_transaction"_n, cursor, dialect);
    lock_receipt_trust_authority(cursor, dialect);
    const Object verifier = self.attr("_transaction_rejection_verifier"_n);
    // The answer was checked before this transaction began, and the keys may have changed since.
    // Under the lock the signed rejections are verified once more. Items with another status, or
    // with none, need no signature and are passed over.
    if (!verifier.is_none())
      for (const Object& item : iterate(items))
        if (is_text(item.item_or("delivery_status"_n, None), "signed_rejected"))
          verifier(cursor, dialect, item);
    const Sql sql{cursor, dialect};
    const Lane lane{self};
    // Compaction and the change of state belong together: committed first and in a transaction of
    // its own, a part would never be offered again, and its events would stay uncompacted after a
    // crash.
    compact(cursor, dialect, {lane.wallet, lane.instance, part_lo, part_hi}, items);
    require_one(
        sql.execute(commit_pending, lane.wallet, lane.instance, root_lo, root_hi, part_lo, part_hi),
        "status-range work changed during commit");
    // Without their events they could never be verified again.
    sql.execute(forget_kept_rejections, lane.wallet, lane.instance, part_lo, part_hi);
  });
}};

// Committed parts are returned as they were settled, neighbours not merged: (5, 8) and (9, 12)
// stay two pairs. A part behind a gap is listed too, so the last end may lie above
// confirmed_through.
Method<Object(Ref, Ref, Ref)> resolution{
    "DeliveryStatusRangeResolver._resolution(self, root_lo: int, root_hi: int) "
    "-> DeliveryStatusResolution",
    [](Ref self, Ref root_lo, Ref root_hi) {
  const Object rows = in_read(self.attr("_repository"_n), self, root_lo, root_hi,
                              [](Ref self, Ref root_lo, Ref root_hi, Ref cursor, Ref dialect) {
    const Lane lane{self};
    return Sql{cursor, dialect}.all(find_committed, lane.wallet, lane.instance, root_lo, root_hi);
  });
  const Object ranges = make_list();
  for (const Object& row : iterate(rows)) append(ranges, range(row));
  return status_resolution({confirmed_through(root_lo, ranges), to_tuple(ranges)});
}};

}  // namespace belvassor
