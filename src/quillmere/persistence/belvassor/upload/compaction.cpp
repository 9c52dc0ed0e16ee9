// Compaction: a range whose fate is known shrinks to a row for each rejection and one for each run
// of accepted events. Those rows are chained by their digests, lane by lane, so that anyone can
// check what was accepted after the events themselves are gone.

#include "limits.hpp"
#include "receipt_trust.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

[[noreturn]] void refuse(const char* message) { fail("DeliveryStatusResolutionError"_n, message); }

// --- how far the lane is ----------------------------------------------------------------

const Statement find_trust_block{
    "SELECT earliest_quarantined_sequence FROM contributor_rejection_trust_blocks "
    "WHERE wallet_address = ? AND instance_id = ?",
    RowLock::for_update};
// The lock keeps two compactions of one lane on PostgreSQL from both reading the same watermark
// and adding to the chain from the same digest. A lane without a row yet has nothing to lock here.
const Statement read_watermark{
    "SELECT confirmed_sequence, last_checkpoint_sha256 FROM contributor_compaction_watermarks "
    "WHERE wallet_address = ? AND instance_id = ?",
    RowLock::for_update};
const Statement insert_watermark{
    "INSERT INTO contributor_compaction_watermarks(wallet_address, instance_id, "
    "confirmed_sequence, last_checkpoint_sha256, updated_at_utc) VALUES (?, ?, ?, ?, ?)"};
const Statement update_watermark{
    "UPDATE contributor_compaction_watermarks SET confirmed_sequence = ?, "
    "last_checkpoint_sha256 = ?, updated_at_utc = ? WHERE wallet_address = ? AND instance_id = ?"};

// The defaults stand for a lane that was never compacted: nothing is confirmed and the first
// checkpoint names None as its predecessor. The flag tells compact_range whether to update the row
// or to insert it.
struct Watermark {
  bool stored = false;
  Object confirmed = to_object(0);
  Object last_checkpoint = None;
};

Watermark find_watermark(const Sql& sql, const EventRange& range) {
  const Object row = sql.one(read_watermark, range.wallet, range.instance);
  if (row.is_none()) return {};
  const auto [confirmed, last_checkpoint] =
      columns(row, {"confirmed_sequence"_n, "last_checkpoint_sha256"_n});
  // The digest may be None even in a stored row, when all that was compacted so far in the lane
  // was rejected.
  return {true, to_int(confirmed), last_checkpoint};
}

// --- what the service says of each event ------------------------------------------------

const Statement read_events{
    "SELECT event_id, event_schema_version, instance_sequence, payload_sha256, "
    "final_envelope_sha256 FROM contributor_events WHERE wallet_address = ? AND instance_id = ? "
    "AND instance_sequence BETWEEN ? AND ? ORDER BY instance_sequence ASC"};
// Where a table holds one proof for each event, that of its first rejection stays when the event is
// captured and rejected again.
const Statement insert_proof{
    "INSERT INTO contributor_rejection_proofs(event_id, wallet_address, instance_id, "
    "instance_sequence, payload_sha256, final_envelope_sha256, event_schema_version, "
    "rejection_code, rejection_receipt_id, signing_key_id, canonical_proof_bytes, proof_sha256, "
    "verified_manifest_version, verified_at_utc, trust_state) "
    "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT DO NOTHING"};

// The local row of the event that a status item speaks of.
Object bind_item(Ref row, Ref item) {
  const auto [event_id, version, sequence, payload, envelope] =
      columns(row, {"event_id"_n, "event_schema_version"_n, "instance_sequence"_n,
                    "payload_sha256"_n, "final_envelope_sha256"_n});
  // The identity is built from the local row, so what is stored later rests on what was captured
  // here. The sequence is made an int before it is compared with that of the item.
  const Object binding =
      make_dict("event_id"_k = event_id, "event_schema_version"_k = version,
                "instance_sequence"_k = to_int(sequence), "payload_sha256"_k = payload,
                "final_envelope_sha256"_k = envelope);
  // A field that the item lacks reads as None and so differs from any local value that is set.
  // Items out of order are caught here too, since rows and items are paired by position alone.
  for (const Ref field :
       {"event_id"_n, "instance_sequence"_n, "payload_sha256"_n, "final_envelope_sha256"_n})
    if (!item.item_or(field, None).equals(binding.item(field)))
      fail("DeliveryStatusResolutionError"_n, "terminal response mismatches immutable local ",
           field);
  return binding;
}

void store_proof(const Sql& sql, const EventRange& range, Ref binding, Ref item) {
  const Object proof = item.item("rejection_proof"_n);
  // The same bytes are stored and hashed, so the digest can be computed again from the row.
  const Object bytes = canonical_json_bytes(proof);
  const Object receipt = proof.item("receipt"_n);
  const Object code = receipt.item("rejection_code"_n);
  const Object receipt_id = item.item("rejection_receipt_id"_n);
  const Object key_id = receipt.item("signing_key_id"_n);
  const Object manifest_version = proof_manifest_version(proof);
  sql.execute(insert_proof, {binding.item("event_id"_n), range.wallet, range.instance,
                             binding.item("instance_sequence"_n), binding.item("payload_sha256"_n),
                             binding.item("final_envelope_sha256"_n),
                             binding.item("event_schema_version"_n), code, receipt_id, key_id,
                             bytes, sha256_hex(bytes), manifest_version, utc_now(), "verified"});
}

// The evidence of the accepted events, in runs of neighbours; rejections are stored on the way.
std::vector<Object> accepted_runs(const Sql& sql, const EventRange& range, Ref rows, Ref items) {
  // With events 5 to 9 of which 7 is rejected, this gives the runs 5 to 6 and 8 to 9, and one
  // stored proof for 7. If all are rejected, the result is empty.
  std::vector<Object> runs;
  bool in_run = false;
  for (Py_ssize_t index = 0; index < rows.size(); ++index) {
    const Object item = items.item(index);
    const Object binding = bind_item(rows.item(index), item);
    // Whatever is not accepted counts as rejected and has to bring its rejection proof.
    const bool accepted = is_text(item.item("delivery_status"_n), "canonically_accepted");
    if (accepted) {
      if (!in_run) runs.push_back(make_list());
      // The item's fields are laid over a copy of the local ones. Those that bind_item compared
      // are equal already, and where both have another key, the item's value stands.
      const Object evidence = to_dict(binding);
      evidence.call("update"_n, item);
      append(runs.back(), evidence);
    } else {
      store_proof(sql, range, binding, item);
    }
    in_run = accepted;
  }
  return runs;
}

// --- the chain --------------------------------------------------------------------------

const Statement insert_checkpoint{
    "INSERT INTO contributor_accepted_checkpoints(checkpoint_id, wallet_address, instance_id, "
    "sequence_start, sequence_end, ordered_range_sha256, resolution_evidence_bytes, "
    "previous_checkpoint_sha256, checkpoint_sha256, created_at_utc) "
    "VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)"};

// Returns the digest that the next checkpoint names.
Object store_checkpoint(const Sql& sql, const EventRange& range, Ref run, Ref previous) {
  // A run has at least one event, because accepted_runs opens a list only to append to it at once;
  // the first and last entries therefore give its bounds.
  const Object start = to_int(run.item(0).item("instance_sequence"_n));
  const Object end = to_int(run.item(run.size() - 1).item("instance_sequence"_n));
  const Object evidence = canonical_json_bytes(run);
  const Object evidence_digest = sha256_hex(evidence);
  // The digest covers the evidence through its own digest, together with the bounds, the lane and
  // the previous digest, so a change to an earlier checkpoint breaks each later link. The id and
  // the time of creation are left out of it. Another set of keys here would make stored digests
  // impossible to reproduce.
  const Object digest = sha256_hex(canonical_json_bytes(make_dict(
      "wallet_address"_k = range.wallet, "instance_id"_k = range.instance,
      "sequence_start"_k = start, "sequence_end"_k = end,
      "ordered_range_sha256"_k = evidence_digest, "previous_checkpoint_sha256"_k = previous)));
  const Object id = to_text(bound("uuid"_n).call("uuid4"_n));
  sql.execute(insert_checkpoint, id, range.wallet, range.instance, start, end, evidence_digest,
              evidence, previous, digest, utc_now());
  return digest;
}

void delete_events(const Sql& sql, Ref rows) {
  const Object ids = make_list();
  for (const Object& row : iterate(rows))
    append(ids, to_text(row_value(row, "event_id"_n, to_object(0))));
  // Outbox rows name their event by its id, so they go first and never point at an event that is
  // gone. A table name cannot be a bound value, hence it is put into the text, from this fixed
  // list.
  for (const char* table : {"contributor_event_outbox", "contributor_events"}) {
    Query removal{"DELETE FROM "};
    removal.add(table);
    removal.add(" WHERE event_id IN ");
    removal.add_list(ids);
    sql.execute(removal);
  }
}

// Needs the caller's transaction: a mismatch may be found after proofs of earlier items were
// inserted, and only a rollback takes those back. Checks come first, then proofs, checkpoints,
// deletion and the watermark.
void compact_range(const Sql& sql, const EventRange& range, Ref items) {
  // The mere presence of a row stops the lane, whatever sequence it holds.
  if (!sql.one(find_trust_block, range.wallet, range.instance).is_none())
    fail("RejectionProofVerificationError"_n, "rejection trust block prevents further compaction");
  const Watermark watermark = find_watermark(sql, range);
  // If 40 is confirmed, the range has to begin at 41. A range that was compacted before, or one
  // that leaves a gap, is refused.
  if (!successor(watermark.confirmed).equals(range.first))
    refuse("terminal range is not the next contiguous local range");
  const Object rows = sql.all(read_events, range.wallet, range.instance, range.first, range.last);
  if (rows.size() != items.size())
    refuse("terminal response does not bind every immutable local row");

  // Starting from the stored digest links the new runs to the old chain. When the range has no
  // accepted event, that digest is written back unchanged.
  Object last_checkpoint = watermark.last_checkpoint;
  // All items are bound and all proofs stored before the first checkpoint is, as accepted_runs
  // returns only then.
  for (const Object& run : accepted_runs(sql, range, rows, items))
    last_checkpoint = store_checkpoint(sql, range, run, last_checkpoint);
  delete_events(sql, rows);
  const Object now = utc_now();
  // The watermark moves to the end of the range even if its last events were rejected. For 5 to 9
  // with 7 rejected it becomes 9, with the digest of the run 8 to 9.
  if (watermark.stored)
    sql.execute(update_watermark, range.last, last_checkpoint, now, range.wallet, range.instance);
  else
    sql.execute(insert_watermark, range.wallet, range.instance, range.last, last_checkpoint, now);
}

Function compact_terminal_items{
    "_compact_terminal_items(cursor: Any, *, dialect: str, wallet_address: str, "
    "instance_id: str, sequence_start: int, sequence_end: int, items: Sequence[Mapping[str, Any]]) "
    "-> None",
    [](Ref cursor, Ref dialect, Ref wallet, Ref instance, Ref first, Ref last, Ref items) {
  // Comes before the row locks of compact_range, so that each compaction takes them in the same
  // order.
  lock_receipt_trust_authority(cursor, dialect);
  compact_range({cursor, dialect}, {wallet, instance, first, last}, items);
}};

}  // namespace

// Goes through the bound function, not straight to compact_range, so that callers in C++ pass the
// same lock. The arguments follow the order of its signature.
void compact(Ref cursor, Ref dialect, const EventRange& range, Ref items) {
  compact_terminal_items(cursor, dialect, range.wallet, range.instance, range.first, range.last,
                         items);
}

void bind_compaction(Module& module) { module.bind(compact_terminal_items); }

}  // namespace belvassor
