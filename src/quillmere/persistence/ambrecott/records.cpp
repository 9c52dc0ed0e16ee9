// The records of the trust view, and the four questions that verification asks of it.

#include "ambrecott.hpp"

namespace ambrecott {
namespace {

// Frozen instances refuse assignment to their fields, and slots leave no room for further
// attributes.
constexpr RecordOptions immutable{.frozen = true, .slots = true};

// An entry of one of the snapshot's tables.
Object look_up(Ref snapshot, Ref table, Ref key, const char* refusal) {
  // The table is fetched outside the try block, so an error from a snapshot without that table is
  // not mistaken for an unknown key.
  const Object entries = snapshot.attr(table);
  try {
    return entries.item(key);
  } catch (const Error&) {
    const Caught error;
    // Only a missing key becomes a refusal, with a message that names the table's meaning. Without
    // this step the caller would see a bare KeyError, which verify_signed_rejection_proof could
    // report only in general words.
    if (!error.is(PyExc_KeyError)) error.rethrow();
    refuse_because(error, refusal);
  }
}

Method latest_manifest_version{"TrustSnapshot.latest_manifest_version(self) -> int", [](Ref self) {
  return self.attr("checkpoint"_n).attr("manifest_version"_n);
}};

// The table is keyed by the pair, so (3, "a") and (4, "a") are separate entries and a key can have
// another state in each manifest.
Method key_at{"TrustSnapshot.key_at(self, manifest_version: int, key_id: str) -> TrustKey",
              [](Ref self, Ref manifest_version, Ref key_id) {
  return look_up(self, "keys_by_version"_n, make_tuple(manifest_version, key_id),
                 "receipt signing key is unknown in the claimed manifest");
}};

// Keyed by the ID alone: the answer is the newest form of the key, which may be revoked although
// key_at returns an active one for an older version.
Method latest_key{"TrustSnapshot.latest_key(self, key_id: str) -> TrustKey",
                  [](Ref self, Ref key_id) {
  return look_up(self, "latest_keys"_n, key_id, "receipt signing key is absent from current trust");
}};

Method revocation_transition{"TrustSnapshot.revocation_transition(self, key_id: str) -> TrustKey",
                             [](Ref self, Ref key_id) {
  return look_up(self, "revocation_transitions"_n, key_id,
                 "receipt key has no immutable revocation transition");
}};

// The same four as an interface: they do nothing.
Method ask_latest_manifest_version{"ReceiptTrustResolver.latest_manifest_version(self) -> int",
                                   [](Ref) {}};
Method ask_key_at{
    "ReceiptTrustResolver.key_at(self, manifest_version: int, key_id: str) -> TrustKey",
    [](Ref, Ref, Ref) {}};
Method ask_latest_key{"ReceiptTrustResolver.latest_key(self, key_id: str) -> TrustKey",
                      [](Ref, Ref) {}};
Method ask_revocation_transition{
    "ReceiptTrustResolver.revocation_transition(self, key_id: str) -> TrustKey", [](Ref, Ref) {}};

}  // namespace

const Record manifest_evidence{
    "SignedTrustManifestEvidence(canonical_manifest_bytes: bytes, root_signature: bytes)",
    immutable};

const Record trust_checkpoint{"TrustCheckpoint(manifest_version: int, manifest_sha256: str)",
                              immutable};

// The order of the fields matters: ListedKey::record passes all ten by position. The last three
// are None for a key that is not revoked.
const Record trust_key{
    "TrustKey(manifest_version: int, key_id: str, algorithm: str, state: str, public_key: bytes, "
    "not_before_utc: str, not_after_utc: str, revoked_at_utc: str | None, "
    "revocation_reason: str | None, revocation_entry_sha256: str | None)",
    immutable};

const Record verified_attestation{
    "VerifiedReplacementAttestation(signing_key_id: str, keyset_manifest_version: int, "
    "original_rejection_receipt_id: str)",
    immutable};

// replacement_attestation is None when the current key is active or retired, and is set when a
// revoked key made an attestation necessary.
const Record verified_proof{
    "VerifiedRejectionProof(rejection_receipt_id: str, instance_sequence: int, "
    "replacement_attestation: VerifiedReplacementAttestation | None)",
    immutable};

// keys_by_version answers what held in a given manifest, latest_keys what holds now. Verification
// needs both, so they have to come from the same chain of manifests, whose newest one the
// checkpoint names.
const Record trust_snapshot{
    "TrustSnapshot(keys_by_version: Mapping[tuple[int, str], TrustKey], "
    "latest_keys: Mapping[str, TrustKey], revocation_transitions: Mapping[str, TrustKey], "
    "checkpoint: TrustCheckpoint)\n"
    "One fully verified immutable trust view for one read operation.",
    immutable, [](ClassBody& body) {
  // Names and parameters match the protocol below, and verification calls them by name, so a
  // rename has to be made in both places and in the callers.
  body.methods(latest_manifest_version, key_at, latest_key, revocation_transition);
}};

// A function and not a constant, because Protocol can be looked up only after the module has
// imported it.
Object make_resolver_protocol() {
  return ClassBody{"ReceiptTrustResolver"}
      .methods(ask_latest_manifest_version, ask_key_at, ask_latest_key, ask_revocation_transition)
      .make({bound("Protocol"_n)});
}

}  // namespace ambrecott
