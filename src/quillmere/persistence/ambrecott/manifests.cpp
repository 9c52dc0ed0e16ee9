// Manifests: the numbered lists of signing keys that the pinned root publishes.

#include "ambrecott.hpp"

namespace ambrecott {
namespace {

// What a manifest says of one key, checked; no key may be among those `seen` in the manifest.
Object parse_manifest_key(Ref entry, Ref seen) {
  // Returns a new dict with checked values, in which the decoded public_key takes the place of
  // public_key_b64url. A refusal may leave the ID in seen, so the set is of use for one manifest
  // only.
  if (!is_mapping(entry)) refuse("manifest key must be an object");
  // The state is read before the members are checked, because it decides which set of members is
  // required. A missing state becomes None here and then fails the check for exact members.
  const Object state = entry.item_or("state"_n, None);
  const bool revoked = is_text(state, "revoked");
  // From here on each member read below is known to exist.
  if (!has_exactly(entry, bound(revoked ? "_REVOKED_KEY_FIELDS"_n : "_MANIFEST_KEY_FIELDS"_n)))
    refuse("manifest key has unknown or missing members");

  const Object key_id = bounded_utf8(entry.item("key_id"_n), "key_id"_n);
  if (seen.contains(key_id)) refuse("manifest key IDs must be unique");
  insert(seen, key_id);
  const Object algorithm = bounded_ascii(entry.item("algorithm"_n), "algorithm"_n);
  if (!is_text(algorithm, "Ed25519")) refuse("manifest algorithm is unsupported");
  // An unknown state such as "paused" counts as not revoked above, so it can pass the check of
  // members and is stopped only here.
  if (!key_state(state)) refuse("manifest key state is unsupported");
  const Object public_key =
      decode_b64url(entry.item("public_key_b64url"_n), "manifest public key"_n);
  if (public_key.size() != 32) refuse("manifest Ed25519 key must be 32 bytes");

  // Canonical timestamps compare as their instants do.
  const Object begin = canonical_utc(entry.item("not_before_utc"_n), "not_before_utc"_n);
  const Object end = canonical_utc(entry.item("not_after_utc"_n), "not_after_utc"_n);
  // Equal instants are refused too: the begin must lie strictly before the end.
  if (!begin.less(end)) refuse("manifest signing window is empty");
  const Object key =
      make_dict("key_id"_k = key_id, "algorithm"_k = algorithm, "state"_k = state,
                "public_key"_k = public_key, "not_before_utc"_k = begin, "not_after_utc"_k = end);
  if (!revoked) return key;

  const Object revoked_at = canonical_utc(entry.item("revoked_at_utc"_n), "revoked_at_utc"_n);
  // Both ends belong to the window: with a window from 10:00 to 12:00, a revocation at 10:00 or at
  // 12:00 passes, and one second after 12:00 is refused.
  if (revoked_at.less(begin) || revoked_at.greater(end))
    refuse("revocation instant is outside the immutable key window");
  key.set_item("revoked_at_utc"_n, revoked_at);
  key.set_item("revocation_reason"_n,
               bounded_utf8(entry.item("revocation_reason"_n), "revocation_reason"_n));
  key.set_item("revocation_entry_sha256"_n,
               lower_hash(entry.item("revocation_entry_sha256"_n), "revocation_entry_sha256"_n));
  return key;
}

constexpr int most_keys = 256;

// Checks the entries one by one and then the rule that binds them together, which no single entry
// can show.
Object parse_keys(Ref entries) {
  // The type comes first, so that the size is asked only of a real list. From 1 to 256 entries
  // pass.
  if (!PyList_Check(entries.get()) || entries.size() < 1 || entries.size() > most_keys)
    refuse("manifest keys must be a bounded non-empty list");
  const Object keys = make_list();
  // One set serves the whole loop; that is how a second entry with the same ID is noticed.
  const Object seen = make_set();
  bool any_revoked = false;
  bool any_active = false;
  for (const Object& entry : iterate(entries)) {
    const Object key = parse_manifest_key(entry, seen);
    const auto state = key_state(key.item("state"_n));
    any_revoked |= state == KeyState::revoked;
    any_active |= state == KeyState::active;
    append(keys, key);
  }
  // One revoked and one retired key are refused, one revoked and one active key pass, and a list
  // of retired keys alone passes as well.
  if (any_revoked && !any_active)
    refuse("a manifest with revoked keys requires a current active key");
  return keys;
}

// An absent member and one that is None give the same result, so keys that are not revoked need no
// special case.
Object text_or_none(Ref key, Ref name) {
  const Object value = key.item_or(name, None);
  return value.is_none() ? value : to_text(value);
}

}  // namespace

// Gives no value for anything but the three known words, None included; callers must test the
// result before they use it, unless the state was checked earlier.
std::optional<KeyState> key_state(Ref value) {
  if (is_text(value, "active")) return KeyState::active;
  if (is_text(value, "retired")) return KeyState::retired;
  if (is_text(value, "revoked")) return KeyState::revoked;
  return std::nullopt;
}

// There is no result to test: a signature that does not hold raises InvalidSignature, and a key of
// the wrong length raises ValueError. A plain return means that the signature holds.
void verify_signature(Ref public_key, Ref signature, Ref message) {
  bound("Ed25519PublicKey"_n)
      .call("from_public_bytes"_n, public_key)
      .call("verify"_n, signature, message);
}

// Checks form only and says nothing about who signed; verify_release_manifest is the way in that
// checks the signature first.
Function<Object(Ref)> parse_manifest{"parse_manifest(canonical_bytes: bytes) -> dict[str, Any]",
                                     [](Ref canonical_bytes) {
  const Object manifest = read_canonical_object(canonical_bytes, max_manifest_bytes.get(),
                                                "manifest bytes are not canonical JSON");
  if (!has_exactly(manifest, bound("_MANIFEST_FIELDS"_n))) refuse("manifest has unknown members");
  const Object version = positive_uint64(manifest.item("manifest_version"_n), "manifest_version"_n);
  Object previous = manifest.item("previous_manifest_sha256"_n);
  // None is the one value that skips the hash check; read_changed's counterpart in the key list
  // writes it as a bare null.
  if (!previous.is_none()) previous = lower_hash(previous, "previous_manifest_sha256"_n);
  return make_dict("manifest_version"_k = version, "previous_manifest_sha256"_k = previous,
                   "keys"_k = parse_keys(manifest.item("keys"_n)));
}};

// The root's signature is checked over the bytes as they came, before anything in them is parsed.
// The parser therefore sees only what the root has signed.
Function<Object(Ref, Ref)> verify_release_manifest{
    "verify_release_manifest(canonical_manifest_bytes: bytes, root_signature: bytes) "
    "-> dict[str, Any]",
    [](Ref canonical_manifest_bytes, Ref root_signature) {
  if (!is_signature(root_signature)) refuse("root signature must be 64 bytes");
  const Object root = decode_b64url(bound("RELEASE_PINNED_RECEIPT_ROOT_PUBLIC_KEY_B64URL"_n),
                                    "release-pinned receipt root"_n);
  if (root.size() != 32) refuse("release-pinned Ed25519 root public key is invalid");
  try {
    verify_signature(root, root_signature, canonical_manifest_bytes);
  } catch (const Error&) {
    const Caught error;
    // Only errors that speak of the key or the signature become a refusal; others, such as a lack
    // of memory, go on unchanged.
    if (!error.is(make_tuple(bound("InvalidSignature"_n), PyExc_TypeError, PyExc_ValueError)))
      error.rethrow();
    refuse_because(error, "receipt trust manifest signature is invalid");
  }
  return parse_manifest(canonical_manifest_bytes);
}};

// Expects an entry as parse_manifest returns it, with public_key already decoded, not the raw JSON
// entry. The version stands outside the entry in a manifest, so the caller has to pass it.
Function<Object(Ref, Ref)> trust_key_from_manifest{
    "trust_key_from_manifest(value: Mapping[str, Any], *, manifest_version: int) -> TrustKey",
    [](Ref value, Ref manifest_version) {
  const auto text_of = [value](Ref name) { return to_text(value.item(name)); };
  return trust_key(
      {"manifest_version"_k = manifest_version, "key_id"_k = text_of("key_id"_n),
       "algorithm"_k = text_of("algorithm"_n), "state"_k = text_of("state"_n),
       "public_key"_k = Ref{&PyBytes_Type}(value.item("public_key"_n)),
       "not_before_utc"_k = text_of("not_before_utc"_n),
       "not_after_utc"_k = text_of("not_after_utc"_n),
       "revoked_at_utc"_k = text_or_none(value, "revoked_at_utc"_n),
       "revocation_reason"_k = text_or_none(value, "revocation_reason"_n),
       "revocation_entry_sha256"_k = text_or_none(value, "revocation_entry_sha256"_n)});
}};

}  // namespace ambrecott
