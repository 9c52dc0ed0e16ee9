// Whether a current key vouches for a receipt whose own key has been revoked.

#include "ambrecott.hpp"

namespace ambrecott {
namespace {

// Whoever passed a receipt on may have written its claims in another form; the signature, which
// covers their normal form, still holds. The attestation names the receipt as the service knows it,
// or as it came.
bool is_digest_of(Ref digest, Ref receipt, Ref receipt_claims) {
  // A copy of the whole receipt, with its claims replaced by their normal form. Members outside
  // the claims stay as they came, and the caller's receipt is not altered.
  const Object normal = to_dict(receipt);
  normal.call("update"_n, receipt_claims);
  return digest.equals(sha256_hex(canonical_json_bytes(normal))) ||
         digest.equals(sha256_hex(canonical_json_bytes(receipt)));
}

// That the attestation speaks of this receipt and of this revocation of its key.
void check_original(Ref claims, Ref receipt, Ref receipt_claims, Ref transition) {
  const auto names = [claims](Ref claim, Ref value) { return claims.item(claim).equals(value); };
  // Ties the attestation to the receipt by digest, id, key and manifest version, and to the
  // revocation by entry hash and reason. All six must hold; they share one message, so a refusal
  // does not tell which of them failed.
  if (!is_digest_of(claims.item("original_receipt_sha256"_n), receipt, receipt_claims) ||
      !names("original_rejection_receipt_id"_n, receipt_claims.item("rejection_receipt_id"_n)) ||
      !names("original_signing_key_id"_n, receipt_claims.item("signing_key_id"_n)) ||
      !names("original_keyset_manifest_version"_n,
             receipt_claims.item("keyset_manifest_version"_n)) ||
      !names("revocation_entry_sha256"_n, transition.attr("revocation_entry_sha256"_n)) ||
      !names("revocation_reason"_n, transition.attr("revocation_reason"_n)))
    refuse("replacement original/revocation binding fails");
}

void check_same_event(Ref claims, Ref receipt_claims) {
  // These seven claims occur in both sets and pass the same checks in claims.cpp, so plain
  // equality is enough. The refusal names the first that differs.
  for (const Ref name : {"wallet_address"_n, "instance_id"_n, "event_id"_n, "payload_sha256"_n,
                         "final_envelope_sha256"_n, "instance_sequence"_n, "rejection_code"_n})
    if (!claims.item(name).equals(receipt_claims.item(name)))
      refuse("replacement attestation mismatches ", name);
}

}  // namespace

bool same_attributes(Ref left, Ref right, std::initializer_list<Ref> names) {
  for (const Ref name : names)
    if (!left.attr(name).equals(right.attr(name))) return false;
  // Reached when no listed attribute differs, so an empty list of names counts as the same.
  return true;
}

Function<void(Ref)> require_ed25519_key{"_require_ed25519_key(key: TrustKey) -> None", [](Ref key) {
  // An Ed25519 public key is 32 bytes long. The caller runs this before it uses the key to verify
  // a signature.
  if (!key.attr("algorithm"_n).equals("Ed25519"_n) || key.attr("public_key"_n).size() != 32)
    refuse("receipt key algorithm or public key is unsupported");
}};

Function<void(Ref, Ref)> require_inside_signing_window{
    "_require_inside_signing_window(value: str, key: TrustKey) -> None", [](Ref value, Ref key) {
  const Object instant = parse_utc(value);
  // Both ends of the window are included, since only a strictly earlier or later time is refused:
  // with a start of 10:00:00, a signature at exactly 10:00:00 passes. The times are parsed first,
  // so instants are compared and not their text.
  if (parse_utc(key.attr("not_before_utc"_n)).greater(instant) ||
      parse_utc(key.attr("not_after_utc"_n)).less(instant))
    refuse("signed time is outside original signing window");
}};

Function<Object(Ref, Ref, Ref, Ref, Ref)> verify_replacement_attestation{
    "_verify_replacement_attestation(*, replacement: object, receipt: Mapping[str, Any], "
    "receipt_claims: Mapping[str, Any], revoked_key: TrustKey, trust_store: ReceiptTrustResolver) "
    "-> VerifiedReplacementAttestation",
    [](Ref replacement, Ref receipt, Ref receipt_claims, Ref revoked_key, Ref trust_store) {
  // Gives the claims, the bytes that the signature covers and the signature itself. The claims are
  // used for the comparisons below before the signature is verified, so no result may be returned
  // ahead of that last step.
  const auto [claims, message, signature] = read_attestation(replacement);

  const Object transition =
      trust_store.call("revocation_transition"_n, revoked_key.attr("key_id"_n));
  // key_state returns an optional, and an empty one is not equal to revoked, so a state that it
  // does not recognise is refused here too. The attribute comparison then requires the store's
  // record of the revocation to agree with the revoked key the caller holds.
  if (key_state(transition.attr("state"_n)) != KeyState::revoked ||
      !same_attributes(transition, revoked_key,
                       {"public_key"_n, "algorithm"_n, "not_before_utc"_n, "not_after_utc"_n,
                        "revoked_at_utc"_n, "revocation_reason"_n, "revocation_entry_sha256"_n}))
    refuse("current revocation evidence differs from its immutable transition");

  const Object latest_version = trust_store.call("latest_manifest_version"_n);
  // The attestation must be made under the newest manifest: one that names version 7 is refused
  // once the store's latest is 8. The revocation version is a separate claim and must be the one
  // in which the key was revoked.
  if (!claims.item("keyset_manifest_version"_n).equals(latest_version) ||
      !claims.item("revocation_manifest_version"_n).equals(transition.attr("manifest_version"_n)))
    refuse("replacement attestation manifest binding is stale");
  check_original(claims, receipt, receipt_claims, transition);
  check_same_event(claims, receipt_claims);

  const Object key_id = to_text(claims.item("signing_key_id"_n));
  // The signing key is taken as it stands in the latest manifest, so a key that has since been
  // retired or revoked fails the state check below even if it was active earlier.
  const Object key = trust_store.call("key_at"_n, latest_version, key_id);
  require_ed25519_key(key);
  if (key_state(key.attr("state"_n)) != KeyState::active)
    refuse("replacement attestation key is not current-active");
  // This is the window of the key that signed the attestation, not that of the revoked key.
  require_inside_signing_window(to_text(claims.item("issued_at_utc"_n)), key);
  // Comes after the checks of algorithm, key length, state and window, so the signature is tried
  // only with a key that has passed them. verify_signature returns nothing, so a failure can leave
  // it only as an error.
  verify_signature(key.attr("public_key"_n), signature, message);
  return verified_attestation(key_id, latest_version,
                              to_text(claims.item("original_rejection_receipt_id"_n)));
}};

}  // namespace ambrecott
