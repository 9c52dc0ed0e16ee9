// Every change of keys: the stored proofs are checked again. A proof that fails blocks its lane
// until an attestation replaces the signature of the revoked key.

#include "delivery_status/parts.hpp"
#include "limits.hpp"
#include "receipt_trust.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// Here and in the two updates below the sequence is needed beside the event id, because one event
// may have two proofs, each with a trust of its own.
const Statement distrust_proof{
    "UPDATE contributor_rejection_proofs SET trust_state = 'quarantined', quarantine_code = ? "
    "WHERE event_id = ? AND instance_sequence = ?"};
// Only the verdict changes here; the stored bytes and their digest stay as they are.
const Statement trust_proof{
    "UPDATE contributor_rejection_proofs SET trust_state = 'verified', quarantine_code = NULL, "
    "verified_manifest_version = ?, verified_at_utc = ? "
    "WHERE event_id = ? AND instance_sequence = ?"};
// Bytes and digest are written in one statement, so that they cannot come to disagree.
const Statement replace_proof{
    "UPDATE contributor_rejection_proofs SET canonical_proof_bytes = ?, proof_sha256 = ?, "
    "trust_state = 'verified', quarantine_code = NULL, verified_manifest_version = ?, "
    "verified_at_utc = ? WHERE event_id = ? AND instance_sequence = ?"};

// Empties the table for every lane. Blocks are derived from the proofs without trust, and
// rebuild_blocks writes them anew in the same transaction.
const Statement delete_blocks{"DELETE FROM contributor_rejection_trust_blocks"};
// Keeps the lowest sequence without trust of each lane, which is the only one that rebuild_blocks
// makes a block of. The text is put between a WHERE clause and an ORDER BY, hence the leading AND
// and the space at the end.
constexpr char is_first_of_its_lane[] =
    "AND (wallet_address, instance_id, instance_sequence) IN "
    "(SELECT wallet_address, instance_id, MIN(instance_sequence) "
    "FROM contributor_rejection_proofs WHERE trust_state = 'quarantined' "
    "GROUP BY wallet_address, instance_id) ";
const Statement insert_block{
    "INSERT INTO contributor_rejection_trust_blocks(wallet_address, instance_id, "
    "earliest_quarantined_sequence, event_id, quarantine_code, manifest_version, updated_at_utc) "
    "VALUES (?, ?, ?, ?, ?, ?, ?)"};

const Statement find_block{
    "SELECT 1 FROM contributor_rejection_trust_blocks WHERE wallet_address = ? "
    "AND instance_id = ?"};

// The order of the columns matters: the readers below name positions 0, 3 and 9 beside the column
// names. Values go in as parameters, so the condition itself must be fixed text.
template <class... V>
Query stored_proofs(std::string_view condition, V&&... values) {
  Query query{
      "SELECT event_id, wallet_address, instance_id, instance_sequence, payload_sha256, "
      "final_envelope_sha256, event_schema_version, rejection_code, rejection_receipt_id, "
      "canonical_proof_bytes FROM contributor_rejection_proofs "};
  query.add(condition, std::forward<V>(values)...);
  return query;
}

Object event_id_of(Ref row) { return to_text(row_value(row, "event_id"_n, to_object(0))); }
Object sequence_of(Ref row) { return to_int(row_value(row, "instance_sequence"_n, to_object(3))); }

Object stored_proof(Ref row) {
  return strict_json_object(to_bytes(row_value(row, "canonical_proof_bytes"_n, to_object(9))));
}

// Bytes that cannot be parsed and proofs that do not verify both count as not trusted. Other
// errors, such as those of the database, pass through; otherwise a passing fault would mark good
// proofs as revoked.
bool is_trusted_by(Ref row, Ref view) {
  const Object untrusted = bound("RejectionProofVerificationError"_n);
  return attempt({untrusted.get(), PyExc_TypeError, PyExc_ValueError, PyExc_RecursionError}, [&] {
    return verify_signed_rejection_proof({stored_proof(row), proof_local_binding(row), view});
  }).has_value();
}

// Each lane that has proofs without trust gets a block, for the first of them. Returns how many
// were read: all, or those that a further condition leaves.
Object rebuild_blocks(const Sql& sql, std::string_view condition, Ref manifest_version) {
  // The first four columns stand as in stored_proofs, so that event_id_of and sequence_of can read
  // these rows too.
  Query quarantined{
      "SELECT event_id, wallet_address, instance_id, instance_sequence, quarantine_code "
      "FROM contributor_rejection_proofs WHERE trust_state = 'quarantined' "};
  quarantined.add(condition);
  quarantined.add("ORDER BY wallet_address, instance_id, instance_sequence");
  sql.execute(delete_blocks);
  const Object proofs = sql.all(quarantined);
  const Object now = utc_now();
  const Object blocked = make_set();
  for (const Object& proof : iterate(proofs)) {
    const Object wallet = to_text(row_value(proof, "wallet_address"_n, to_object(1)));
    const Object instance = to_text(row_value(proof, "instance_id"_n, to_object(2)));
    const Object lane = make_tuple(wallet, instance);
    // The rows are sorted by lane and then by sequence, so the first one seen of a lane is its
    // lowest. With 7 and 9 without trust in one lane and 3 in another, the blocks are at 7 and 3.
    if (blocked.contains(lane)) continue;
    insert(blocked, lane);
    const Object sequence = sequence_of(proof);
    const Object event_id = event_id_of(proof);
    const Object code = to_text(row_value(proof, "quarantine_code"_n, to_object(4)));
    sql.execute(insert_block, {wallet, instance, sequence, event_id, code, manifest_version, now});
  }
  // This counts the proofs that were read and not the blocks: three in the example above, but two
  // when only the first of each lane is read.
  return to_object(proofs.size());
}

// Returns how many proofs are without trust.
Function rebuild_rejection_trust_blocks{
    "_rebuild_rejection_trust_blocks(cursor: Any, *, dialect: str, manifest_version: int) -> int",
    [](Ref cursor, Ref dialect, Ref manifest_version) {
  placeholder(dialect);  // refuses an unknown one before anything changes
  return rebuild_blocks({cursor, dialect}, "", manifest_version);
}};

// An event that was captured again after its compaction may have been rejected twice; the
// attestation says which of the two it speaks of.
Object find_proof(const Sql& sql, Ref event_id, Ref attestation) {
  const Query query = stored_proofs("WHERE event_id = ?", event_id);
  // The row is locked, since replace_attestation rewrites it later in the same transaction.
  const Object proof = sql.one(query, RowLock::for_update);
  if (proof.is_none())
    fail("RejectionProofVerificationError"_n, "compacted rejection proof does not exist");
  // An attestation that names no sequence is taken to speak of the first proof found, so the
  // second query runs only when another sequence is named. If no proof has that sequence, the
  // first is returned and the verification decides.
  const Object named = attestation.item_or("instance_sequence"_n, sequence_of(proof));
  if (!sequence_of(proof).equals(named))
    for (const Object& other : iterate(sql.all(query, RowLock::for_update)))
      if (sequence_of(other).equals(named)) return other;
  return proof;
}

// Order matters here: lock, choose the proof, verify it with the new attestation, store it,
// rebuild the blocks, and only then look whether the lane is free. A failed verification throws
// before the first write.
void replace_attestation(Ref event_id, Ref attestation, Ref cursor, Ref dialect) {
  lock_receipt_trust_authority(cursor, dialect);
  const Sql sql{cursor, dialect};
  const Object row = find_proof(sql, event_id, attestation);
  const Object proof = stored_proof(row);
  // Changes only the parsed copy. The stored bytes stay as they were until the verification has
  // passed.
  proof.set_item("replacement_attestation"_n, to_dict(attestation));
  // The binding is taken from the stored row, so that the attestation is held against what was
  // recorded here and not against what it says of itself.
  const Object binding = proof_local_binding(row);
  verify_signed_rejection_proof(proof, binding, trust_view(cursor, dialect));
  const Object bytes = canonical_json_bytes(proof);
  const Object latest = trust_view(cursor, dialect).call("latest_manifest_version"_n);
  sql.execute(replace_proof,
              {bytes, sha256_hex(bytes), latest, utc_now(), event_id, sequence_of(row)});
  // Thousands of proofs may have lost their trust with one key. To read them all for each
  // attestation would hold up captures, and nobody asks how many are left.
  if (rebuild_rejection_trust_blocks.own())
    rebuild_blocks(sql, is_first_of_its_lane, latest);
  else
    rebuild_rejection_trust_blocks(cursor, dialect, latest);
  // A lane may have further proofs without trust. With 7 and 9 in doubt, an attestation for 7
  // moves the block to 9 and the parts stay closed; one for 9 then removes the block and reopens
  // them.
  if (sql.one(find_block, {binding.item("wallet_address"_n), binding.item("instance_id"_n)})
          .is_none())
    reopen_quarantined_parts(sql);
}

}  // namespace

// Judges every stored proof anew, in both directions: one that was distrusted can become verified
// again. The result holds the number of proofs without trust and the number of rejections that are
// still kept.
Function<Object(Ref, Ref, Ref)> reconcile_receipt_trust_state{
    "_reconcile_receipt_trust_state(cursor: Any, *, dialect: str, manifest_version: int) "
    "-> tuple[int, int]",
    [](Ref cursor, Ref dialect, Ref manifest_version) {
  placeholder(dialect);  // refuses an unknown one before anything is read
  const Sql sql{cursor, dialect};
  const Object rows =
      sql.all(stored_proofs("ORDER BY wallet_address, instance_id, instance_sequence"));
  // One view serves the whole loop, so that the proofs are judged by the same set of keys.
  const Object view = trust_view(cursor, dialect);
  for (const Object& row : iterate(rows)) {
    const Object event_id = event_id_of(row);
    const Object sequence = sequence_of(row);
    if (is_trusted_by(row, view))
      sql.execute(trust_proof, manifest_version, utc_now(), event_id, sequence);
    else
      sql.execute(distrust_proof, "receipt_key_revoked_without_current_attestation", event_id,
                  sequence);
  }
  // The blocks must be rebuilt before the parts are resumed, because resuming passes over lanes
  // that have a block. With old blocks it would reopen the wrong lanes.
  const Object compacted = rebuild_rejection_trust_blocks(cursor, dialect, manifest_version);
  return make_tuple(compacted, resume_quarantined_parts(cursor, dialect));
}};

// The arguments are checked before the lock is taken, so a bad call neither waits nor opens a
// transaction. The lock of the store is then held until the transaction is over.
Method<void(Ref, Ref, Ref)> recover_compacted_rejection{
    "ReceiptTrustStore.recover_compacted_rejection(self, *, event_id: str, "
    "replacement_attestation: Mapping[str, Any]) -> None\n"
    "Restore the trust in a compacted rejection whose key has been revoked.",
    [](Ref self, Ref event_id, Ref replacement_attestation) {
  const Object event = bounded_utf8(event_id, "event_id"_n);
  if (!is_mapping(replacement_attestation))
    raise(PyExc_TypeError, "replacement_attestation must be an object");
  const Locked locked{self.attr("_lock"_n)};
  in_transaction(self.attr("_repository"_n), event, replacement_attestation,
                 [](Ref event, Ref attestation, Ref cursor, Ref dialect) {
    replace_attestation(event, attestation, cursor, dialect);
  });
}};

void bind_reconciliation(Module& module) {
  module.bind(reconcile_receipt_trust_state, rebuild_rejection_trust_blocks);
}

}  // namespace belvassor
