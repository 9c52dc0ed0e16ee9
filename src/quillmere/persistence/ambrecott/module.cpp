// The module's names, in the order in which they are bound.

#include "ambrecott.hpp"
#include "root_key.hpp"

using namespace ambrecott;

namespace {

// Must run in this order, since the evaluated sets are built from names that were set a few lines
// earlier. The parsers compare an object's members with these sets, so a name added here becomes
// required there.
void bind_field_tables(Module& module) {
  // A tuple keeps the order of the claims, and one object serves both the private and the public
  // name, so the two cannot drift apart.
  const Object receipt_claims = make_tuple(
      "receipt_protocol_version", "wallet_address", "instance_id", "event_id", "payload_sha256",
      "final_envelope_sha256", "instance_sequence", "event_schema_version", "rejection_code",
      "rejected_at_utc", "rejection_receipt_id", "signing_algorithm", "signing_key_id",
      "keyset_manifest_version");
  module.set("_RECEIPT_CLAIM_FIELDS", receipt_claims);
  module.set("RECEIPT_CLAIM_FIELDS", receipt_claims);
  module.set("_ATTESTATION_CLAIM_FIELDS",
             make_tuple("attestation_protocol_version", "original_receipt_sha256",
                        "original_rejection_receipt_id", "original_signing_key_id",
                        "original_keyset_manifest_version", "revocation_manifest_version",
                        "revocation_entry_sha256", "revocation_reason", "wallet_address",
                        "instance_id", "event_id", "payload_sha256", "final_envelope_sha256",
                        "instance_sequence", "rejection_code", "rejection_result", "issued_at_utc",
                        "signing_algorithm", "signing_key_id", "keyset_manifest_version"));
  module.set("_SIGNATURE_FIELDS",
             make_frozen_set("canonical_signed_bytes_b64url", "signature_b64url"));
  // union accepts a tuple, which the | operator on sets does not. The 2 signature members and 14
  // claims give 16 names; the attestation's 20 claims give 22.
  module.set("_RECEIPT_FIELDS", evaluate("_SIGNATURE_FIELDS.union(_RECEIPT_CLAIM_FIELDS)"));
  module.set("_ATTESTATION_FIELDS", evaluate("_SIGNATURE_FIELDS.union(_ATTESTATION_CLAIM_FIELDS)"));
  // All nine names are receipt claims too, so check_binding can look up each one in the claims.
  module.set("_LOCAL_BINDING_FIELDS",
             make_frozen_set("wallet_address", "instance_id", "event_id", "payload_sha256",
                             "final_envelope_sha256", "instance_sequence", "event_schema_version",
                             "rejection_code", "rejection_receipt_id"));
  // previous_manifest_sha256 is required even when there is no former manifest; then its value is
  // null.
  module.set("_MANIFEST_FIELDS",
             make_frozen_set("manifest_version", "previous_manifest_sha256", "keys"));
  module.set("_MANIFEST_KEY_FIELDS",
             make_frozen_set("key_id", "algorithm", "state", "public_key_b64url", "not_before_utc",
                             "not_after_utc"));
  // The six common members and three more make nine. parse_manifest_key demands this set exactly
  // when the state is "revoked", so a key in another state may not carry revocation members.
  module.set("_REVOKED_KEY_FIELDS",
             evaluate("_MANIFEST_KEY_FIELDS | "
                      "{'revoked_at_utc', 'revocation_reason', 'revocation_entry_sha256'}"));
}

// What a signature of one kind covers before the claims; a zero byte ends it.
template <std::size_t N>
Object signing_domain(const char (&text)[N]) {
  // N counts the zero that ends a string literal, so that byte becomes part of the result: "ab"
  // has N = 3 and gives the bytes a, b and zero. Passing N - 1 would change what is signed and
  // break existing signatures. The call returns a new reference, which take adopts.
  return Object::take(PyBytes_FromStringAndSize(text, N));
}

}  // namespace

// Fills the module from the bottom up: imports, limits and constants, the tables of members, the
// error class, the records, then the functions. Code that runs while the module loads, such as the
// evaluated tables and the resolver protocol, needs its names bound before it.
HOST_MODULE(ambrecott, "Proof that the service rejected an event.") {
  for (const char* name : {"base64", "hashlib", "json", "re"}) module.imports(name);
  module.imports_from("collections.abc", "Mapping");
  module.imports_from("collections.abc", "Sequence");
  module.imports_from("datetime", "datetime");
  module.imports_from("typing", "Any");
  module.imports_from("typing", "Protocol");
  // This name and the next are looked up again through bound when a signature is checked, so they
  // must keep these spellings.
  module.imports_from("cryptography.exceptions", "InvalidSignature");
  module.imports_from("cryptography.hazmat.primitives.asymmetric.ed25519", "Ed25519PublicKey");

  module.bind(max_proof_bytes, max_manifest_bytes);
  bind_value_limits(module);
  // verify_release_manifest fetches the root key by this name and decodes it there; the header has
  // already checked its form at build time.
  module.set("RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL", root_key);
  // The two kinds of signed message start with different texts, so a signature made for a receipt
  // does not hold for an attestation with the same claims.
  module.set("_RECEIPT_DOMAIN", signing_domain("quillmere:contributor-rejection-receipt:v1"));
  module.set("_ATTESTATION_DOMAIN",
             signing_domain("quillmere:contributor-replacement-attestation:v1"));
  bind_field_tables(module);

  // Being a ValueError, it is caught by callers that handle ValueError, and by KeyList::follow.
  // Code that catches ValueError to reword it must let this class through first, as
  // verify_signed_rejection_proof does.
  module.set("ReceiptTrustValidationError",
             ClassBody{"ReceiptTrustValidationError",
                       "Release trust evidence or a signed proof is not trustworthy."}
                 .make({PyExc_ValueError}));
  module.bind(manifest_evidence, trust_checkpoint, trust_key, verified_attestation, verified_proof,
              trust_snapshot);
  // Needs Protocol, imported above, as its base class.
  module.set("ReceiptTrustResolver", make_resolver_protocol());

  module.bind(canonical_json_bytes, strict_json_object, bounded_utf8, bounded_ascii, lower_hash,
              positive_uint64, normalized_wallet, parse_utc, canonical_utc, decode_b64url);
  module.bind(validate_receipt_claims, validate_attestation_claims, validate_local_binding,
              canonical_rejection_receipt_signed_bytes,
              canonical_replacement_attestation_signed_bytes, build_rejection_receipt_claims,
              build_replacement_attestation_claims, assemble_signed_rejection_proof,
              assemble_signed_replacement_attestation, proof_object, parse_signed_rejection_proof);
  module.bind(parse_manifest, verify_release_manifest, trust_key_from_manifest,
              validate_manifest_transitions, build_trust_snapshot);
  module.bind(require_ed25519_key, require_inside_signing_window, verify_replacement_attestation,
              verify_signed_rejection_proof);
  // Shorter than the list of bound names: RECEIPT_CLAIM_FIELDS is here, while its twin with the
  // underscore and helpers such as normalized_wallet are not. A new public function has to be both
  // bound above and named here.
  module.exports({"MAX_MANIFEST_BYTES",
                  "MAX_PROOF_BYTES",
                  "RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL",
                  "RECEIPT_CLAIM_FIELDS",
                  "ReceiptTrustResolver",
                  "ReceiptTrustValidationError",
                  "SignedTrustManifestEvidence",
                  "TrustCheckpoint",
                  "TrustKey",
                  "TrustSnapshot",
                  "VerifiedRejectionProof",
                  "VerifiedReplacementAttestation",
                  "assemble_signed_rejection_proof",
                  "assemble_signed_replacement_attestation",
                  "build_replacement_attestation_claims",
                  "build_rejection_receipt_claims",
                  "build_trust_snapshot",
                  "canonical_json_bytes",
                  "canonical_rejection_receipt_signed_bytes",
                  "canonical_replacement_attestation_signed_bytes",
                  "canonical_utc",
                  "decode_b64url",
                  "parse_manifest",
                  "parse_signed_rejection_proof",
                  "parse_utc",
                  "strict_json_object",
                  "trust_key_from_manifest",
                  "validate_attestation_claims",
                  "validate_local_binding",
                  "validate_manifest_transitions",
                  "validate_receipt_claims",
                  "verify_release_manifest",
                  "verify_signed_rejection_proof"});
}
