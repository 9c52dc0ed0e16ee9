// Whether the service really rejected one local event.

#include "ambrecott.hpp"

namespace ambrecott {
namespace {

// Walks the binding, not the claims, so claims that the binding lacks, such as rejected_at_utc,
// are not compared here.
void check_binding(Ref claims, Ref binding) {
  for (const auto [name, value] : entries(binding))
    if (!claims.item(name).equals(value)) refuse("receipt does not match local ", name);
}

// What the newest manifest makes of a receipt whose key it lists in this form.
Object check_current_key(Ref key, Ref replacement, Ref receipt, Ref claims, Ref trust_store) {
  const auto state = key_state(key.attr("state"_n));
  if (!state) refuse("unsupported current key state");
  if (state != KeyState::revoked) {
    // An attestation that is not needed is an error, not something to ignore: for an active or
    // retired key the proof must carry null.
    if (!replacement.is_none()) refuse("replacement attestation is invalid for non-revoked key");
    return None;
  }
  if (replacement.is_none()) refuse("revoked receipt key requires replacement attestation");
  return verify_replacement_attestation(replacement, receipt, claims, key, trust_store);
}

// Goes from form to meaning: members, claims, local event, the key as it was, the signature, and
// last the key as it is now. Any step that fails raises, so the record at the end is built only
// after all of them have passed.
Object verify(Ref proof, Ref local_binding, Ref trust_store) {
  const Object parsed = parse_signed_rejection_proof(proof);
  if (!has_exactly(parsed, make_tuple("receipt"_n, "replacement_attestation"_n)))
    refuse("signed rejection proof has unknown members");
  const Object receipt = parsed.item("receipt"_n);
  const auto [claims, message, signature] = read_receipt(receipt);
  check_binding(claims, validate_local_binding(local_binding));

  // Asks for the key as listed in the manifest that the receipt names, not in the newest one. A
  // receipt that names version 3 is checked with the key of version 3 even when version 7 is
  // current.
  const Object key = trust_store.call("key_at"_n, {to_int(claims.item("keyset_manifest_version"_n)),
                                                   to_text(claims.item("signing_key_id"_n))});
  require_ed25519_key(key);
  // The window is held against the time of rejection that the receipt claims, not against the
  // clock, so an old receipt still passes after its key's window has closed.
  require_inside_signing_window(to_text(claims.item("rejected_at_utc"_n)), key);
  verify_signature(key.attr("public_key"_n), signature, message);

  const Object current_key = trust_store.call("latest_key"_n, key.attr("key_id"_n));
  // State and revocation members may differ between the two manifests, as keys get retired or
  // revoked; these four may not, or one ID would stand for two keys.
  if (!same_attributes(current_key, key,
                       {"public_key"_n, "algorithm"_n, "not_before_utc"_n, "not_after_utc"_n}))
    refuse("receipt key immutable binding changed");
  const Object replacement = check_current_key(
      current_key, parsed.item("replacement_attestation"_n), receipt, claims, trust_store);
  return verified_proof({to_text(claims.item("rejection_receipt_id"_n)),
                         to_int(claims.item("instance_sequence"_n)), replacement});
}

}  // namespace

// Bytes must already be canonical, while a mapping is copied and measured by the canonical JSON it
// would give. Both forms are held to max_proof_bytes, and a mapping of exactly that size passes.
Function<Object(Ref)> proof_object{"_proof_object(proof: object) -> dict[str, Any]", [](Ref proof) {
  if (PyBytes_Check(proof.get()))
    return read_canonical_object(proof, max_proof_bytes.get(),
                                 "signed rejection proof bytes are not canonical JSON");
  if (!is_mapping(proof)) refuse("signed rejection proof must be an object");
  const Object copy = to_dict(proof);
  if (canonical_json_bytes(copy).size() > max_proof_bytes)
    refuse("signed rejection proof exceeds 32 KiB");
  return copy;
}};

Function<Object(Ref)> parse_signed_rejection_proof{
    "parse_signed_rejection_proof(proof: Mapping[str, Any] | bytes) -> dict[str, Any]\n"
    "Return one bounded exact proof object, rejecting duplicate raw keys.",
    [](Ref proof) { return proof_object(proof); }};

Function<Object(Ref, Ref, Ref)> verify_signed_rejection_proof{
    "verify_signed_rejection_proof(*, proof: Mapping[str, Any] | bytes, "
    "local_binding: Mapping[str, Any], trust_store: ReceiptTrustResolver) "
    "-> VerifiedRejectionProof",
    [](Ref proof, Ref local_binding, Ref trust_store) {
  try {
    return verify(proof, local_binding, trust_store);
  } catch (const Error&) {
    const Caught error;
    // The class of refusals is itself a ValueError, so it is tested first; otherwise its precise
    // message would be replaced by the general one. A KeyError from a missing claim becomes a
    // refusal, but an AttributeError from an unfit trust store goes on unchanged.
    if (error.is(bound("ReceiptTrustValidationError"_n)) ||
        !error.is(make_tuple(bound("InvalidSignature"_n), PyExc_KeyError, PyExc_TypeError,
                             PyExc_ValueError)))
      error.rethrow();
    refuse_because(error, "signed rejection proof verification failed");
  }
}};

}  // namespace ambrecott
