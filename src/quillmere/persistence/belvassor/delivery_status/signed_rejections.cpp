// Whether a signed rejection is the final fate of one local event: it must name that very event,
// and a key that the stored chain vouches for must have signed it.

#include "capture/capture.hpp"
#include "delivery_status/parts.hpp"
#include "limits.hpp"
#include "receipt_trust.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

[[noreturn]] void refuse_rejection(const char* message) {
  fail("RejectionProofVerificationError"_n, message);
}
// Raises the refusal with the caught error as its cause, so that a traceback still shows which
// value was wrong.
[[noreturn]] void refuse_because(const Caught& cause, const char* message) {
  raise_from(cause.value(), bound("RejectionProofVerificationError"_n)(message));
}

// The markers are filled by read_event in the order wallet, instance, sequence, and verify_item
// picks the four columns by name, so a change here has to be made there too.
constexpr char select_event[] =
    "SELECT event_id, payload_sha256, final_envelope_sha256, event_schema_version "
    "FROM contributor_events WHERE wallet_address = ? AND instance_id = ? "
    "AND instance_sequence = ?";
// For a plain read. On postgres, lock_event adds FOR UPDATE to the same text, which keeps the row
// from being changed until the transaction ends.
const Statement find_event{select_event};
const Statement lock_event{select_event, RowLock::for_update};

Object read_event(const Statement& event, Ref wallet, Ref instance, Ref sequence, Ref cursor,
                  Ref dialect) {
  // No stored row can match such a value, so the answer is None without a query: a sequence of
  // 9223372036854775808 is one above the largest signed 64-bit integer. verify_item then refuses
  // it like a missing event.
  if (!can_be_stored(sequence, instance, dialect)) return None;
  return Sql{cursor, dialect}.one(event, wallet, instance, sequence);
}

// Where a status item says that its event stands.
struct Position {
  Object wallet;
  Object instance;
  Object sequence;
};

Object receipt_of(Ref item) { return item.item("rejection_proof"_n).item("receipt"_n); }

// The wallet is read from the receipt within the proof, since the members of a rejected item
// include no wallet; instance and sequence are the item's own.
Position read_position(Ref item) {
  try {
    Position position;
    position.wallet = normalized_wallet(receipt_of(item).item("wallet_address"_n));
    position.instance = bounded_utf8(item.item("instance_id"_n), "instance_id"_n);
    position.sequence = positive_uint64(item.item("instance_sequence"_n), "instance_sequence"_n);
    return position;
  } catch (const Error&) {
    const Caught error;
    // A missing member or an ill-formed value is a refusal. Errors of other kinds, such as running
    // out of memory, say nothing about the item and go on unchanged.
    if (!error.is(make_tuple(PyExc_KeyError, PyExc_TypeError, PyExc_ValueError))) error.rethrow();
    refuse_because(error, "signed rejection status item has no exact local binding");
  }
}

// The item must agree with the stored row before its proof is tested, and the proof is then tested
// against a binding built mostly from that row.
Object verify_item(Ref item, const Position& position, Ref event, Ref trust_store) {
  if (event.is_none()) refuse_rejection("signed rejection has no matching immutable local event");
  const auto [event_id, payload, envelope, version] = columns(
      event,
      {"event_id"_n, "payload_sha256"_n, "final_envelope_sha256"_n, "event_schema_version"_n});
  // Hashes, event id and schema version come from the stored row, and the position is what the row
  // was found by. The query selects no rejection code or receipt id, so these two are taken from
  // the receipt and the item, as None if absent.
  const Object binding = make_dict(
      {"wallet_address"_k = position.wallet, "instance_id"_k = position.instance,
       "event_id"_k = to_text(event_id), "payload_sha256"_k = to_text(payload),
       "final_envelope_sha256"_k = to_text(envelope), "instance_sequence"_k = position.sequence,
       "event_schema_version"_k = to_text(version),
       "rejection_code"_k = receipt_of(item).item_or("rejection_code"_n, None),
       "rejection_receipt_id"_k = item.item_or("rejection_receipt_id"_n, None)});
  // A member that the item lacks reads as None, which equals no text, and so counts as a mismatch.
  for (const Ref name : {"event_id"_n, "payload_sha256"_n, "final_envelope_sha256"_n})
    if (!item.item_or(name, None).equals(binding.item(name)))
      refuse_rejection("signed rejection status item mismatches its local event");
  return verify_signed_rejection_proof(item.item("rejection_proof"_n), binding, trust_store);
}

Function verify_against_local_event{
    "verify_rejected_status_item_against_local_event(*, repository: object, "
    "item: Mapping[str, Any], trust_store: ReceiptTrustStore) -> VerifiedRejectionProof",
    [](Ref repository, Ref item, Ref trust_store) {
  require_repository(repository);
  if (!is_mapping(item)) refuse_rejection("signed rejection status item must be an object");
  const Position position = read_position(item);
  // The read is over before the proof is checked, and its row is not locked. in_read hands on the
  // three values first and the cursor and dialect after them, which fixes the order of the
  // parameters.
  const Object event = in_read(repository, position.wallet, position.instance, position.sequence,
                               [](Ref wallet, Ref instance, Ref sequence, Ref cursor, Ref dialect) {
    return read_event(find_event, wallet, instance, sequence, cursor, dialect);
  });
  return verify_item(item, position, event, trust_store);
}};

// The five checks of receipts that callers also reach through this module.
Function receipt_bytes{
    "canonical_rejection_receipt_signed_bytes(claims: Mapping[str, Any]) -> bytes",
    [](Ref claims) { return bound("_canonical_receipt_bytes"_n)(claims); }};

Function attestation_bytes{
    "canonical_replacement_attestation_signed_bytes(claims: Mapping[str, Any]) -> bytes",
    [](Ref claims) { return bound("_canonical_attestation_bytes"_n)(claims); }};

Function<Object(Ref)> validate_attestation_claims{
    "_validate_attestation_claims(claims: Mapping[str, Any]) -> dict[str, Any]",
    [](Ref claims) { return bound("_canonical_validate_attestation_claims"_n)(claims); }};

Function<Object(Ref)> validate_local_binding{
    "_validate_local_binding(binding: Mapping[str, Any]) -> dict[str, Any]",
    [](Ref binding) { return bound("_canonical_validate_local_binding"_n)(binding); }};

}  // namespace

Function<Object(Ref)> validate_receipt_claims{
    "_validate_receipt_claims(claims: Mapping[str, Any]) -> dict[str, Any]",
    [](Ref claims) { return bound("_canonical_validate_receipt_claims"_n)(claims); }};

Function<Object(Ref, Ref, Ref)> verify_signed_rejection_proof{
    "verify_signed_rejection_proof(*, proof: Mapping[str, Any] | bytes, "
    "local_binding: Mapping[str, Any], trust_store: ReceiptTrustStore) -> VerifiedRejectionProof",
    [](Ref proof, Ref local_binding, Ref trust_store) {
  try {
    // The view made by trust_view passes too, because its class derives from ReceiptTrustStore.
    // The ValueError raised here is caught below and leaves as a RejectionProofVerificationError.
    if (!trust_store.isinstance(bound("ReceiptTrustStore"_n)))
      raise(PyExc_ValueError, "trust_store must be ReceiptTrustStore");
    return bound("_canonical_verify_signed_rejection_proof"_n)(
        "proof"_k = proof, "local_binding"_k = local_binding, "trust_store"_k = trust_store);
  } catch (const Error&) {
    const Caught error;
    // A refusal of the module's own kind, such as the store's for an unknown key, keeps its
    // message. Four other kinds are turned into one; the rest, a database failure for example,
    // must not pass for a bad proof.
    if (error.is(bound("RejectionProofVerificationError"_n)) ||
        !error.is(make_tuple(bound("ReceiptTrustValidationError"_n), PyExc_KeyError,
                             PyExc_TypeError, PyExc_ValueError)))
      error.rethrow();
    refuse_because(error, "signed rejection proof verification failed");
  }
}};

Function<Object(Ref, Ref, Ref)> verify_in_transaction{
    "verify_rejected_status_item_in_transaction(cursor: Any, dialect: str, "
    "item: Mapping[str, Any]) -> VerifiedRejectionProof",
    [](Ref cursor, Ref dialect, Ref item) {
  // Comes before the reads, so that on postgres a transaction holding the same lock is waited for
  // here, and the event and the keys are read afterwards.
  lock_receipt_trust_authority(cursor, dialect);
  const Position position = read_position(item);
  const Object event = read_event(lock_event, position.wallet, position.instance, position.sequence,
                                  cursor, dialect);
  return verify_item(item, position, event, trust_view(cursor, dialect));
}};

// Builds a binding with the same nine members as verify_item, but wholly from one row, the
// rejection code and receipt id included. A row that is read by position must have its columns in
// the order 0 to 8 used here.
Function<Object(Ref)> proof_local_binding{"_proof_local_binding(row: Any) -> dict[str, Any]",
                                          [](Ref row) {
  const auto value = [row](Ref name, int index) { return row_value(row, name, to_object(index)); };
  return make_dict({"event_id"_k = to_text(value("event_id"_n, 0)),
                    "wallet_address"_k = to_text(value("wallet_address"_n, 1)),
                    "instance_id"_k = to_text(value("instance_id"_n, 2)),
                    "instance_sequence"_k = to_int(value("instance_sequence"_n, 3)),
                    "payload_sha256"_k = to_text(value("payload_sha256"_n, 4)),
                    "final_envelope_sha256"_k = to_text(value("final_envelope_sha256"_n, 5)),
                    "event_schema_version"_k = to_text(value("event_schema_version"_n, 6)),
                    "rejection_code"_k = to_text(value("rejection_code"_n, 7)),
                    "rejection_receipt_id"_k = to_text(value("rejection_receipt_id"_n, 8))});
}};

void bind_signed_rejections(Module& module) {
  module.bind(receipt_bytes, attestation_bytes, validate_receipt_claims,
              validate_attestation_claims, validate_local_binding, verify_signed_rejection_proof,
              verify_against_local_event, verify_in_transaction, proof_local_binding);
}

}  // namespace belvassor
