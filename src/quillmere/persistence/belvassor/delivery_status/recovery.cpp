// Whatever was set aside goes on when keys are installed: one wrong answer, however it came about,
// must not stop a lane for good.

#include "delivery_status/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// --- kept rejections --------------------------------------------------------------------

// Of events that were compacted before: a range that overlaps a settled one asks about them again.
const Statement forget_settled{
    "DELETE FROM contributor_quarantined_rejections AS kept WHERE EXISTS (SELECT 1 "
    "FROM contributor_compaction_watermarks AS lane "
    "WHERE lane.wallet_address = kept.wallet_address AND lane.instance_id = kept.instance_id "
    "AND lane.confirmed_sequence >= kept.instance_sequence)"};
// Only the ids are listed, so that the stored answers are not all in memory at once. Larger items
// than the limit are not tried, but they still count among those kept.
const Statement list_kept{
    "SELECT event_id FROM contributor_quarantined_rejections "
    "WHERE LENGTH(canonical_status_item_bytes) <= ? "
    "ORDER BY wallet_address, instance_id, instance_sequence"};
// Reads one listed rejection in full and locks it, so that what is verified is also what is
// deleted at the end.
const Statement read_kept{
    "SELECT event_id, wallet_address, instance_id, instance_sequence, root_sequence_start, "
    "root_sequence_end, range_sequence_start, range_sequence_end, canonical_status_item_bytes, "
    "status_item_sha256, quarantine_code FROM contributor_quarantined_rejections "
    "WHERE event_id = ?",
    RowLock::for_update};
const Statement find_part{
    "SELECT last_error_code FROM contributor_status_range_work WHERE wallet_address = ? "
    "AND instance_id = ? AND root_sequence_start = ? AND root_sequence_end = ? "
    "AND sequence_start = ? AND sequence_end = ? AND state = 'quarantined'",
    RowLock::for_update};
const Statement find_outbox_row{
    "SELECT quarantine_code FROM contributor_event_outbox WHERE event_id = ? "
    "AND state = 'quarantined'",
    RowLock::for_update};
// The error code must still be the one that the rejection was kept with. A part that was set aside
// again for another reason is thus not reopened by this proof.
const Statement reopen_part{
    "UPDATE contributor_status_range_work SET state = 'pending', last_error_code = NULL "
    "WHERE wallet_address = ? AND instance_id = ? AND root_sequence_start = ? "
    "AND root_sequence_end = ? AND sequence_start = ? AND sequence_end = ? "
    "AND state = 'quarantined' AND last_error_code = ?"};
// The event goes back to waiting for its status and not to pending, which would have it uploaded
// again.
const Statement reopen_event{
    "UPDATE contributor_event_outbox SET state = 'queued_waiting_resolution', "
    "quarantine_code = NULL, last_error_code = NULL WHERE event_id = ? AND state = 'quarantined' "
    "AND quarantine_code = ?"};
// Names the digest and the code beside the identity and the bounds, so that only the very row that
// was checked can be deleted.
const Statement forget_kept{
    "DELETE FROM contributor_quarantined_rejections WHERE event_id = ? AND wallet_address = ? "
    "AND instance_id = ? AND instance_sequence = ? AND root_sequence_start = ? "
    "AND root_sequence_end = ? AND range_sequence_start = ? AND range_sequence_end = ? "
    "AND status_item_sha256 = ? AND quarantine_code = ?"};

// A part of a root in one lane.
struct Part {
  Object wallet;
  Object instance;
  Object root_lo;
  Object root_hi;
  Object lo;
  Object hi;
};

// One kept rejection with its columns converted once. The public constructor fetches them by name,
// the private one takes them by position, so the two lists must change together.
struct KeptRejection {
  explicit KeptRejection(Ref row)
      : KeptRejection(
            columns(row, {"event_id"_n, "wallet_address"_n, "instance_id"_n, "instance_sequence"_n,
                          "root_sequence_start"_n, "root_sequence_end"_n, "range_sequence_start"_n,
                          "range_sequence_end"_n, "canonical_status_item_bytes"_n,
                          "status_item_sha256"_n, "quarantine_code"_n})) {}

  Object event_id;
  Object sequence;
  Part part;
  Object bytes;
  Object digest;
  Object code;

 private:
  // Position 3 is the sequence and stands between the lane (1 and 2) and the bounds (4 to 7) that
  // make up the part.
  explicit KeptRejection(const std::array<Object, 11>& row)
      : event_id(to_text(row[0])),
        sequence(to_int(row[3])),
        part{to_text(row[1]), to_text(row[2]), to_int(row[4]),
             to_int(row[5]),  to_int(row[6]),  to_int(row[7])},
        bytes(to_bytes(row[8])),
        digest(to_text(row[9])),
        code(to_text(row[10])) {}
};

// Throws a ValueError, which recover catches: a failed requirement leaves the rejection kept and
// does not end the loop over the others.
void require(bool holds, const char* message) {
  if (!holds) raise(PyExc_ValueError, message);
}

// Takes over only the claim fields, so that whatever else the receipt holds plays no part in the
// comparison. A missing field throws, and recover counts that as not believed.
Object normalized_receipt(Ref item) {
  const Object receipt = item.item("rejection_proof"_n).item("receipt"_n);
  const Object claims = make_dict();
  for (const Object& name : iterate(bound("_RECEIPT_CLAIM_FIELDS"_n)))
    claims.set_item(name, receipt.item(name));
  return validate_receipt_claims(claims);
}

// The status item, its receipt and the result of the verification must all name the event and
// sequence of the stored row. The bounds must also nest: for a root from 1 to 100 and a part from
// 26 to 50, sequence 30 passes and 51 does not.
bool speaks_of(Ref item, Ref receipt, Ref verified, const KeptRejection& kept) {
  const Part& part = kept.part;
  return to_text(item.item("event_id"_n)).equals(kept.event_id) &&
         to_text(item.item("instance_id"_n)).equals(part.instance) &&
         to_int(item.item("instance_sequence"_n)).equals(kept.sequence) &&
         receipt.item("wallet_address"_n).equals(part.wallet) &&
         receipt.item("instance_id"_n).equals(part.instance) &&
         receipt.item("event_id"_n).equals(kept.event_id) &&
         receipt.item("instance_sequence"_n).equals(kept.sequence) &&
         verified.attr("instance_sequence"_n).equals(kept.sequence) &&
         verified.attr("rejection_receipt_id"_n)
             .equals(to_text(item.item("rejection_receipt_id"_n))) &&
         !part.root_lo.greater(part.lo) && !part.lo.greater(kept.sequence) &&
         !kept.sequence.greater(part.hi) && !part.hi.greater(part.root_hi);
}

// Fails unless the rejection is believed now, and nothing has changed since it was kept. Returns
// whether it is still set aside, and not asked about again since an earlier installation.
bool check(const Sql& sql, const KeptRejection& kept, Ref cursor, Ref dialect) {
  // The digest is compared before the bytes are parsed, so that altered bytes are refused without
  // being read.
  require(sha256_hex(kept.bytes).equals(kept.digest), "quarantined status digest changed");
  const Object item = strict_json_object(kept.bytes);
  const Object receipt = normalized_receipt(item);
  // Verifies against the keys as this transaction sees them, which is what lets a rejection pass
  // now that failed when it was kept.
  const Object verified = verify_in_transaction(cursor, dialect, item);
  require(speaks_of(item, receipt, verified, kept),
          "quarantined proof identity or range binding changed");
  const Part& part = kept.part;
  const Object work =
      sql.one(find_part, part.wallet, part.instance, part.root_lo, part.root_hi, part.lo, part.hi);
  const Object outbox_row = sql.one(find_outbox_row, kept.event_id);
  // Neither the part nor the event is set aside any more, so there is nothing to reopen. False
  // lets recover delete the kept row alone.
  if (work.is_none() && outbox_row.is_none()) return false;
  const auto has_code = [&](Ref row, Ref column) {
    return !row.is_none() && to_text(row_value(row, column, to_object(0))).equals(kept.code);
  };
  // If only one of the two is still set aside, or a code differs, the records no longer belong
  // together. The check fails, and recover leaves all of them unchanged.
  require(has_code(work, "last_error_code"_n) && has_code(outbox_row, "quarantine_code"_n),
          "quarantined lifecycle binding changed");
  return true;
}

// Nothing that a kept rejection says may end the installation of new keys.
void recover(const Sql& sql, const KeptRejection& kept, Ref cursor, Ref dialect) {
  const Object untrusted = bound("RejectionProofVerificationError"_n);
  // There are three outcomes: no value when the check failed, so the row stays for a later
  // installation; false when only the kept row is to go; true when the part and the event are
  // reopened first.
  const auto is_set_aside = attempt(
      {untrusted.get(), PyExc_ValueError, PyExc_KeyError, PyExc_TypeError, PyExc_RecursionError},
      [&] { return check(sql, kept, cursor, dialect); });
  if (!is_set_aside) return;
  const Part& part = kept.part;
  if (*is_set_aside) {
    // These changes stand outside the attempt on purpose: an error here is not taken for a proof
    // that failed, and it leaves the function instead of letting half a recovery go on.
    sql.change_one("quarantined status work changed during proof recovery", reopen_part,
                   part.wallet, part.instance, part.root_lo, part.root_hi, part.lo, part.hi,
                   kept.code);
    sql.change_one("quarantined outbox row changed during proof recovery", reopen_event,
                   kept.event_id, kept.code);
  }
  sql.change_one("quarantined proof changed during exact recovery delete", forget_kept,
                 kept.event_id, part.wallet, part.instance, kept.sequence, part.root_lo,
                 part.root_hi, part.lo, part.hi, kept.digest, kept.code);
}

Function recover_quarantined_full_rejections{
    "_recover_quarantined_full_rejections(cursor: Any, *, dialect: str) -> int",
    [](Ref cursor, Ref dialect) {
  const Sql sql{cursor, dialect};
  for (const Object& candidate : iterate(sql.all(list_kept, most_believed_bytes))) {
    const Object row =
        sql.one(read_kept, to_text(row_value(candidate, "event_id"_n, to_object(0))));
    // The list was read without locks, so a listed row may be gone by now.
    if (row.is_none()) continue;
    recover(sql, KeptRejection{row}, cursor, dialect);
  }
  // Returns how many are still kept, including those over the size limit, and not how many were
  // recovered.
  return count_rows(sql, count_kept_rejections);
}};

// --- parts to ask about again -----------------------------------------------------------

// In a lane with a trust block they would only be set aside again.
const Statement reopen_parts{
    "UPDATE contributor_status_range_work SET state = 'pending', last_error_code = NULL "
    "WHERE state = 'quarantined' AND NOT EXISTS (SELECT 1 "
    "FROM contributor_rejection_trust_blocks AS block "
    "WHERE block.wallet_address = contributor_status_range_work.wallet_address "
    "AND block.instance_id = contributor_status_range_work.instance_id)"};
// Their events, but not those that the uploader itself has set aside. What the service never took
// is uploaded again.
Query reopen_events() {
  // The time of the next poll tells the cases apart: an event without one goes back to pending, an
  // event with one waits for its status again.
  Query query{
      "UPDATE contributor_event_outbox SET state = CASE WHEN next_status_poll_at_utc IS NULL "
      "THEN 'pending' ELSE 'queued_waiting_resolution' END, "
      "quarantine_code = NULL, last_error_code = NULL WHERE state = 'quarantined' "
      "AND quarantine_code IN "};
  query.add_list(to_object(set_aside_codes));
  // The outbox rows are matched to a lane through contributor_events, which holds the wallet and
  // the instance of each event.
  query.add(
      " AND NOT EXISTS (SELECT 1 FROM contributor_events AS event "
      "JOIN contributor_rejection_trust_blocks AS block "
      "ON block.wallet_address = event.wallet_address AND block.instance_id = event.instance_id "
      "WHERE event.event_id = contributor_event_outbox.event_id)");
  return query;
}

}  // namespace

const Statement count_kept_rejections{
    "SELECT COUNT(*) AS count FROM contributor_quarantined_rejections"};

// The next answers are checked like any others, so that this trusts nothing.
void reopen_quarantined_parts(const Sql& sql) {
  // Neither statement is limited to one lane. Both leave out lanes with a trust block, so that a
  // part and its events are held back or let go together. The blocks must therefore be current
  // when this is called.
  sql.execute(reopen_parts);
  sql.execute(reopen_events());
}

// Settled rejections go first, so that no verification is spent on them. Recovery must come before
// the general reopening, because check looks for parts and events that are still quarantined. It
// also reopens exactly what a believed proof covers, even in a lane with a trust block, which the
// general step would pass over.
Object resume_quarantined_parts(Ref cursor, Ref dialect) {
  const Sql sql{cursor, dialect};
  sql.execute(forget_settled);
  const Object kept = recover_quarantined_full_rejections(cursor, dialect);
  reopen_quarantined_parts(sql);
  return kept;
}

void bind_recovery(Module& module) { module.bind(recover_quarantined_full_rejections); }

}  // namespace belvassor
