// Sets of claims in their one normal form: what is signed, and what is compared.

#include "ambrecott.hpp"

namespace ambrecott {
namespace {

// A new mapping of a caller's values, which must have exactly these names.
Object copy_exact(Ref values, Ref names, const char* refusal) {
  // The mapping test comes first because has_exactly needs something with keys. The copy below
  // lets the later checks write normal forms without touching the caller's mapping.
  if (!is_mapping(values) || !has_exactly(values, names)) refuse(refusal);
  return to_dict(values);
}

// Puts what a check makes of each value in its place.
void check_each(Ref values, const Function<Object(Ref, Ref)>& check,
                std::initializer_list<Ref> names) {
  // The name serves twice, as the key to replace and as the label in the check's refusal. Code
  // that runs after this sees the checked form of the value.
  for (const Ref name : names) values.set_item(name, check(values.item(name), name));
}

// Kept apart from check_each because normalized_wallet takes the value alone, without a name.
void check_wallet(Ref values) {
  values.set_item("wallet_address"_n, normalized_wallet(values.item("wallet_address"_n)));
}

template <class T>
void require(Ref values, Ref name, const T& expected, const char* refusal) {
  if (!values.item(name).equals(to_object(expected))) refuse(refusal);
}

}  // namespace

bool has_exactly(Ref mapping, Ref names) {
  // A subclass of dict or another mapping may answer lookups in its own way, so its keys are
  // listed and compared as sets. A plain dict takes the cheaper route below, which builds no set.
  if (!PyDict_CheckExact(mapping.get()))
    return Object::take(PyFrozenSet_New(mapping.get()))
        .equals(Object::take(PyFrozenSet_New(names.get())));
  // Equal sizes and each expected name present leave no room for an extra key. This relies on
  // names having no repeats.
  if (mapping.size() != names.size()) return false;
  for (const Object& name : iterate(names))
    if (!mapping.contains(name)) return false;
  return true;
}

Function<Object(Ref)> validate_receipt_claims{
    "validate_receipt_claims(claims: Mapping[str, Any]) -> dict[str, Any]", [](Ref given) {
  // From here each named claim can be read, since the exact set of names is settled first. A claim
  // added to the field set also needs a check below, or its value passes through as given.
  const Object claims =
      copy_exact(given, bound("_RECEIPT_CLAIM_FIELDS"_n), "receipt claims have unknown members");
  require(claims, "receipt_protocol_version"_n, 1, "unsupported receipt protocol version");
  check_wallet(claims);
  check_each(claims, bounded_utf8,
             {"instance_id"_n, "event_id"_n, "rejection_receipt_id"_n, "signing_key_id"_n});
  check_each(claims, lower_hash, {"payload_sha256"_n, "final_envelope_sha256"_n});
  check_each(claims, positive_uint64, {"instance_sequence"_n, "keyset_manifest_version"_n});
  check_each(claims, bounded_ascii,
             {"event_schema_version"_n, "rejection_code"_n, "signing_algorithm"_n});
  // Follows the ASCII check, so a value of the wrong form is refused there, and this line decides
  // only whether well-formed text is the one supported algorithm.
  require(claims, "signing_algorithm"_n, "Ed25519", "unsupported receipt signing algorithm");
  check_each(claims, canonical_utc, {"rejected_at_utc"_n});
  return claims;
}};

Function<Object(Ref)> validate_attestation_claims{
    "validate_attestation_claims(claims: Mapping[str, Any]) -> dict[str, Any]", [](Ref given) {
  const Object claims = copy_exact(given, bound("_ATTESTATION_CLAIM_FIELDS"_n),
                                   "attestation claims have unknown members");
  // The version is settled before the other claims are looked at, so another version is refused as
  // such and not for some claim within it.
  require(claims, "attestation_protocol_version"_n, 1, "unsupported attestation protocol version");
  check_each(claims, lower_hash,
             {"original_receipt_sha256"_n, "revocation_entry_sha256"_n, "payload_sha256"_n,
              "final_envelope_sha256"_n});
  check_wallet(claims);
  check_each(claims, bounded_utf8,
             {"original_rejection_receipt_id"_n, "original_signing_key_id"_n, "revocation_reason"_n,
              "instance_id"_n, "event_id"_n, "signing_key_id"_n});
  // The manifest versions have separate roles: one for the original receipt, one for the
  // revocation and one for this attestation. verify_replacement_attestation compares each with a
  // different source.
  check_each(claims, positive_uint64,
             {"original_keyset_manifest_version"_n, "revocation_manifest_version"_n,
              "instance_sequence"_n, "keyset_manifest_version"_n});
  check_each(claims, bounded_ascii,
             {"rejection_code"_n, "rejection_result"_n, "signing_algorithm"_n});
  // The result is a fixed word, so an attestation cannot state any other outcome for the event.
  require(claims, "rejection_result"_n, "signed_rejected",
          "replacement result must be signed_rejected");
  require(claims, "signing_algorithm"_n, "Ed25519", "unsupported attestation signing algorithm");
  check_each(claims, canonical_utc, {"issued_at_utc"_n});
  return claims;
}};

Function<Object(Ref)> validate_local_binding{
    "validate_local_binding(binding: Mapping[str, Any]) -> dict[str, Any]", [](Ref given) {
  // A binding is a smaller set of the names that a receipt has, put through the same checks, so
  // its values come out in the same normal form as the receipt's. It has no protocol version,
  // signing details or time to check.
  const Object binding =
      copy_exact(given, bound("_LOCAL_BINDING_FIELDS"_n), "local rejection binding is not exact");
  check_wallet(binding);
  check_each(binding, bounded_utf8, {"instance_id"_n, "event_id"_n, "rejection_receipt_id"_n});
  check_each(binding, lower_hash, {"payload_sha256"_n, "final_envelope_sha256"_n});
  check_each(binding, positive_uint64, {"instance_sequence"_n});
  check_each(binding, bounded_ascii, {"event_schema_version"_n, "rejection_code"_n});
  return binding;
}};

}  // namespace ambrecott
