/*
 * Offers the lock that serialises work on receipt trust for the length of a transaction, and reads
 * from a proof the number of the key list it claims, refusing a proof of the wrong shape.
 */
#include "receipt_trust.hpp"

#include "limits.hpp"
#include "sql.hpp"
#include "values.hpp"

namespace belvassor {

Function<void(Ref, Ref)> lock_receipt_trust_authority{
    "_lock_receipt_trust_authority(cursor: Any, dialect: str) -> None\n"
    "Serialize manifest mutation and proof compaction through commit.",
    [](Ref cursor, Ref dialect) {
  // On SQLite the write transaction already keeps others out.
  if (is_text(dialect, "sqlite")) return;
  placeholder(dialect);  // refuses an unknown one
  // Waits until the lock is free. The database lets go of it at commit or rollback, so there is no
  // matching unlock.
  execute({cursor, "SELECT pg_advisory_xact_lock(%s)",
           make_tuple(bound("_RECEIPT_TRUST_ADVISORY_LOCK_ID"_n))});
}};

Function<Object(Ref)> proof_manifest_version{
    "_proof_manifest_version(proof: Mapping[str, Any]) -> int", [](Ref proof) {
  if (!is_mapping(proof))
    fail("DeliveryStatusResolutionError"_n, "signed rejection proof must be an object");
  const Object receipt = proof.item_or("receipt"_n, None);
  if (!is_mapping(receipt))
    fail("DeliveryStatusResolutionError"_n, "signed rejection proof receipt must be an object");
  // A missing number arrives as None and is left to positive_uint64 to refuse. The result is the
  // proof's own claim; no signature has been checked here.
  return positive_uint64(receipt.item_or("keyset_manifest_version"_n, None),
                         "keyset_manifest_version"_n);
}};

void bind_receipt_trust(Module& module) {
  module.bind(lock_receipt_trust_authority, proof_manifest_version);
}

}  // namespace belvassor
