// What the files of this module share: the functions that they reach by name, and how they refuse.
#pragma once

#include "digest.hpp"
#include "host/host.hpp"

namespace ambrecott {

using namespace host;
using text_forms::sha256_hex;

// Every refusal is this one error, with a fixed message.
template <class... A>
[[noreturn]] void refuse(A&&... message) {
  raise(bound("ReceiptTrustValidationError"_n).get(), std::forward<A>(message)...);
}
template <class... A>
[[noreturn]] void refuse_because(const Caught& cause, A&&... message) {
  raise_from(cause.value(),
             bound("ReceiptTrustValidationError"_n)(text(std::forward<A>(message)...)));
}

inline std::string_view characters(Ref bytes) {
  return {PyBytes_AS_STRING(bytes.get()), static_cast<std::size_t>(PyBytes_GET_SIZE(bytes.get()))};
}

// records.cpp
extern const Record manifest_evidence;
extern const Record trust_checkpoint;
extern const Record trust_key;
extern const Record verified_attestation;
extern const Record verified_proof;
extern const Record trust_snapshot;
Object make_resolver_protocol();

// canonical_json.cpp
extern const Constant<long long> max_proof_bytes;
extern const Constant<long long> max_manifest_bytes;
extern Function<Object(Ref)> canonical_json_bytes;
extern Function<Object(Ref, Ref)> strict_json_object;

// The object that bytes hold, which must be its canonical form.
Object read_canonical_object(Ref raw, Ref maximum, const char* refusal);

// value_checks.cpp: each takes a value and the name that its refusals give it.
void bind_value_limits(Module& module);
extern Function<Object(Ref, Ref)> bounded_utf8;
extern Function<Object(Ref, Ref)> bounded_ascii;
extern Function<Object(Ref, Ref)> lower_hash;
extern Function<Object(Ref, Ref)> positive_uint64;
extern Function<Object(Ref)> normalized_wallet;
extern Function<Object(Ref)> parse_utc;
extern Function<Object(Ref, Ref)> canonical_utc;
extern Function<Object(Ref, Ref)> decode_b64url;

// claims.cpp
bool has_exactly(Ref mapping, Ref names);
extern Function<Object(Ref)> validate_receipt_claims;
extern Function<Object(Ref)> validate_attestation_claims;
extern Function<Object(Ref)> validate_local_binding;

// signed_objects.cpp
bool is_signature(Ref value);
extern Function<Object(Ref)> canonical_rejection_receipt_signed_bytes;
extern Function<Object(Ref)> canonical_replacement_attestation_signed_bytes;
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)>
    build_rejection_receipt_claims;
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref,
                       Ref, Ref)>
    build_replacement_attestation_claims;
extern Function<Object(Ref, Ref)> assemble_signed_rejection_proof;
extern Function<Object(Ref, Ref)> assemble_signed_replacement_attestation;

struct SignedClaims {
  Object claims;   // in their normal form
  Object message;  // what the signature covers; the object states the same bytes
  Object signature;
};
SignedClaims read_receipt(Ref receipt);
SignedClaims read_attestation(Ref attestation);

// manifests.cpp
enum class KeyState { active, retired, revoked };  // a key only moves on in this order
std::optional<KeyState> key_state(Ref value);
void verify_signature(Ref public_key, Ref signature, Ref message);
extern Function<Object(Ref)> parse_manifest;
extern Function<Object(Ref, Ref)> verify_release_manifest;
extern Function<Object(Ref, Ref)> trust_key_from_manifest;

// trust_chain.cpp
extern Function<void(Ref, Ref)> validate_manifest_transitions;
extern Function<Object(Ref, Ref)> build_trust_snapshot;

// attestations.cpp
bool same_attributes(Ref left, Ref right, std::initializer_list<Ref> names);
extern Function<void(Ref)> require_ed25519_key;
extern Function<void(Ref, Ref)> require_inside_signing_window;
extern Function<Object(Ref, Ref, Ref, Ref, Ref)> verify_replacement_attestation;

// proofs.cpp
extern Function<Object(Ref)> proof_object;
extern Function<Object(Ref)> parse_signed_rejection_proof;
extern Function<Object(Ref, Ref, Ref)> verify_signed_rejection_proof;

}  // namespace ambrecott
