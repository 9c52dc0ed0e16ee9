// What the service signs, and the objects that carry claims and signature to the contributor.

#include "ambrecott.hpp"

namespace ambrecott {
namespace {

// Builds the byte strings that are signed, the claim sets behind them, and the objects that join
// claims to a signature, and reads such objects back. The message is a domain constant followed by
// the canonical JSON of validated claims, so a signature covers the kind of object as well as its
// content. No signature is made here: a caller builds claims, has their signed bytes signed, and
// passes both to an assemble function. Reading goes the other way, rebuilding the message from the
// claims and comparing it with the bytes that the object states.
Object signed_bytes(Ref domain, Ref claims) { return plus(domain, canonical_json_bytes(claims)); }

// The padding is stripped because decode_b64url takes unpadded text. A signature of 64 bytes
// encodes to 88 characters, of which two are "=", so 86 remain.
Object base64url(Ref bytes) {
  return bound("base64"_n)
      .call("urlsafe_b64encode"_n, bytes)
      .call("decode"_n, "ascii")
      .call("rstrip"_n, "=");
}

// The two member names must stay the same as those that read_signed looks up, and neither belongs
// to the claims that are signed.
Object with_signature(Ref claims, Ref bytes, Ref signature) {
  return copy_with(claims, {"canonical_signed_bytes_b64url"_k = base64url(bytes),
                            "signature_b64url"_k = base64url(signature)});
}

// What tells receipts and attestations apart when they are read.
struct Kind {
  const char* name;
  // Names of module constants, not the sets themselves; read_signed looks them up when it runs.
  Ref fields;
  Ref claim_fields;
  const char* unknown_members;
  const char* disagreement;
  // Both function members are references, so what is put here has to outlive the Kind.
  const Function<Object(Ref)>& validate;
  const Function<Object(Ref)>& signed_bytes;
};

SignedClaims read_signed(Ref object, const Kind& kind) {
  // The exact set of members is demanded before a member is read, so the lookups below need no
  // case for a missing one.
  if (!is_mapping(object) || !has_exactly(object, bound(kind.fields))) refuse(kind.unknown_members);
  const Object given = make_dict();
  // The encoded bytes and the signature are left out: they are not claims, and the message could
  // not contain its own encoding.
  for (const Object& name : iterate(bound(kind.claim_fields)))
    given.set_item(name, object.item(name));
  // From here on the validator's result counts, not the object as it was given; the message is
  // built from it too.
  const Object claims = kind.validate(given);
  const Object message = kind.signed_bytes(claims);
  // The stated bytes serve for comparison and nothing else. If a claim is changed from 7 to 8
  // while the stated bytes still say 7, the rebuilt message holds 8 and the object is refused.
  const Object stated = decode_b64url(
      {object.item("canonical_signed_bytes_b64url"_n), text(kind.name, " canonical signed bytes")});
  if (!stated.equals(message)) refuse(kind.disagreement);
  const Object signature =
      decode_b64url({object.item("signature_b64url"_n), text(kind.name, " signature")});
  // This tests form and length, not the signature against a key. The message is returned beside
  // it, so that a caller has both parts that such a test needs.
  if (!is_signature(signature)) refuse(kind.name, " signature must be 64 bytes");
  return {claims, message, signature};
}

}  // namespace

bool is_signature(Ref value) {
  // The size macro does not check its argument, so the type test has to come first. A bytearray
  // fails it, whatever its length.
  return PyBytes_Check(value.get()) && PyBytes_GET_SIZE(value.get()) == 64;
}

Function<Object(Ref)> canonical_rejection_receipt_signed_bytes{
    "canonical_rejection_receipt_signed_bytes(claims: Mapping[str, Any]) -> bytes", [](Ref claims) {
  // Claims are validated here even when the caller has done so, because this function can also be
  // called by itself with any mapping.
  return signed_bytes(bound("_RECEIPT_DOMAIN"_n), validate_receipt_claims(claims));
}};

Function<Object(Ref)> canonical_replacement_attestation_signed_bytes{
    "canonical_replacement_attestation_signed_bytes(claims: Mapping[str, Any]) -> bytes",
    [](Ref claims) {
  return signed_bytes(bound("_ATTESTATION_DOMAIN"_n), validate_attestation_claims(claims));
}};

// The parameters share one type, so the compiler would accept two in the wrong order. The lambda
// has to list them just as the signature text does.
Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)>
    build_rejection_receipt_claims{
        "build_rejection_receipt_claims(*, wallet_address: object, instance_id: object, "
        "event_id: object, payload_sha256: object, final_envelope_sha256: object, "
        "instance_sequence: object, event_schema_version: object, rejection_code: object, "
        "rejected_at_utc: object, rejection_receipt_id: object, signing_key_id: object, "
        "keyset_manifest_version: object) -> dict[str, Any]\n"
        "Build the sole canonical server-side rejection receipt claim set.",
        [](Ref wallet_address, Ref instance_id, Ref event_id, Ref payload_sha256,
           Ref final_envelope_sha256, Ref instance_sequence, Ref event_schema_version,
           Ref rejection_code, Ref rejected_at_utc, Ref rejection_receipt_id, Ref signing_key_id,
           Ref keyset_manifest_version) {
  // Protocol version and algorithm are fixed here and cannot be chosen by the caller. The caller's
  // values go in unchecked and rely on the validator, whose result is what is returned.
  return validate_receipt_claims(make_dict(
      "receipt_protocol_version"_k = 1, "wallet_address"_k = wallet_address,
      "instance_id"_k = instance_id, "event_id"_k = event_id, "payload_sha256"_k = payload_sha256,
      "final_envelope_sha256"_k = final_envelope_sha256, "instance_sequence"_k = instance_sequence,
      "event_schema_version"_k = event_schema_version, "rejection_code"_k = rejection_code,
      "rejected_at_utc"_k = rejected_at_utc, "rejection_receipt_id"_k = rejection_receipt_id,
      "signing_algorithm"_k = "Ed25519", "signing_key_id"_k = signing_key_id,
      "keyset_manifest_version"_k = keyset_manifest_version));
}};

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref,
                Ref)>
    build_replacement_attestation_claims{
        "build_replacement_attestation_claims(*, original_receipt_sha256: object, "
        "original_rejection_receipt_id: object, original_signing_key_id: object, "
        "original_keyset_manifest_version: object, revocation_manifest_version: object, "
        "revocation_entry_sha256: object, revocation_reason: object, wallet_address: object, "
        "instance_id: object, event_id: object, payload_sha256: object, "
        "final_envelope_sha256: object, instance_sequence: object, rejection_code: object, "
        "issued_at_utc: object, signing_key_id: object, keyset_manifest_version: object) "
        "-> dict[str, Any]\n"
        "Build the sole canonical replacement-attestation claim set.",
        [](Ref original_receipt_sha256, Ref original_rejection_receipt_id,
           Ref original_signing_key_id, Ref original_keyset_manifest_version,
           Ref revocation_manifest_version, Ref revocation_entry_sha256, Ref revocation_reason,
           Ref wallet_address, Ref instance_id, Ref event_id, Ref payload_sha256,
           Ref final_envelope_sha256, Ref instance_sequence, Ref rejection_code, Ref issued_at_utc,
           Ref signing_key_id, Ref keyset_manifest_version) {
  // The members beginning with "original" and their plain namesakes, such as the two signing key
  // ids, are separate claims and must not be swapped. The rejection result is fixed here, like the
  // version and the algorithm.
  return validate_attestation_claims(make_dict(
      "attestation_protocol_version"_k = 1, "original_receipt_sha256"_k = original_receipt_sha256,
      "original_rejection_receipt_id"_k = original_rejection_receipt_id,
      "original_signing_key_id"_k = original_signing_key_id,
      "original_keyset_manifest_version"_k = original_keyset_manifest_version,
      "revocation_manifest_version"_k = revocation_manifest_version,
      "revocation_entry_sha256"_k = revocation_entry_sha256,
      "revocation_reason"_k = revocation_reason, "wallet_address"_k = wallet_address,
      "instance_id"_k = instance_id, "event_id"_k = event_id, "payload_sha256"_k = payload_sha256,
      "final_envelope_sha256"_k = final_envelope_sha256, "instance_sequence"_k = instance_sequence,
      "rejection_code"_k = rejection_code, "rejection_result"_k = "signed_rejected",
      "issued_at_utc"_k = issued_at_utc, "signing_algorithm"_k = "Ed25519",
      "signing_key_id"_k = signing_key_id, "keyset_manifest_version"_k = keyset_manifest_version));
}};

Function<Object(Ref, Ref)> assemble_signed_rejection_proof{
    "assemble_signed_rejection_proof(claims: Mapping[str, Any], *, signature: bytes) "
    "-> dict[str, Any]\n"
    "Bind one exact Ed25519 signature to canonical receipt claims.",
    [](Ref given, Ref signature) {
  const Object claims = validate_receipt_claims(given);
  if (!is_signature(signature)) refuse("receipt signature must be 64 bytes");
  // The bytes are derived again from the claims rather than taken from the caller, so the proof
  // cannot state other bytes than its claims give.
  const Object bytes = canonical_rejection_receipt_signed_bytes(claims);
  // The attestation member is present even when there is none, with None as its value.
  const Object proof = make_dict("receipt"_k = with_signature(claims, bytes, signature),
                                 "replacement_attestation"_k = None);
  const Object encoded = canonical_json_bytes(proof);
  // The limit applies to the encoded proof, base64url text included, and a proof of just that size
  // passes.
  if (encoded.size() > max_proof_bytes) refuse("signed rejection proof exceeds 32 KiB");
  // The encoded proof is put through the reader before it is handed out. One that the reader
  // refuses, or reads as something different, fails here and not at the receiver.
  if (!parse_signed_rejection_proof(encoded).equals(proof))
    refuse("signed rejection proof does not round-trip canonically");
  return proof;
}};

Function<Object(Ref, Ref)> assemble_signed_replacement_attestation{
    "assemble_signed_replacement_attestation(claims: Mapping[str, Any], *, signature: bytes) "
    "-> dict[str, Any]",
    [](Ref given, Ref signature) {
  // Claims are checked before the signature, so bad claims are what gets reported when both are
  // wrong. The signature must have been made over the bytes that the function for signed bytes
  // gives for these claims.
  const Object claims = validate_attestation_claims(given);
  if (!is_signature(signature)) refuse("replacement attestation signature must be 64 bytes");
  const Object bytes = canonical_replacement_attestation_signed_bytes(claims);
  return with_signature(claims, bytes, signature);
}};

SignedClaims read_receipt(Ref receipt) {
  // The Kind is a temporary that lasts until read_signed returns, which is long enough since the
  // result holds nothing of it.
  return read_signed(receipt, {.name = "receipt",
                               .fields = "_RECEIPT_FIELDS"_n,
                               .claim_fields = "_RECEIPT_CLAIM_FIELDS"_n,
                               .unknown_members = "rejection receipt has unknown members",
                               .disagreement = "receipt claims disagree with signed bytes",
                               .validate = validate_receipt_claims,
                               .signed_bytes = canonical_rejection_receipt_signed_bytes});
}

SignedClaims read_attestation(Ref attestation) {
  return read_signed(attestation,
                     {.name = "replacement attestation",
                      .fields = "_ATTESTATION_FIELDS"_n,
                      .claim_fields = "_ATTESTATION_CLAIM_FIELDS"_n,
                      .unknown_members = "replacement attestation has unknown members",
                      .disagreement = "replacement attestation claims disagree with bytes",
                      .validate = validate_attestation_claims,
                      .signed_bytes = canonical_replacement_attestation_signed_bytes});
}

}  // namespace ambrecott
