// The chain of manifests: what one may change of the last, and the trust view that it ends in.
//
// Manifests carry no expiry, and nothing here reads a clock. Whoever is kept at the checkpoint does
// not learn of a revocation that is withheld, and receipts of that key still pass.

#include "ambrecott.hpp"

namespace ambrecott {
namespace {

void check_transition(Ref key, Ref entry) {
  const auto keeps = [key, entry](Ref name) { return entry.item(name).equals(key.attr(name)); };
  if (!keeps("algorithm"_n) || !keeps("public_key"_n) || !keeps("not_before_utc"_n) ||
      !keeps("not_after_utc"_n))
    refuse("receipt trust manifest changed immutable key binding");

  const Object state = key.attr("state"_n);
  const auto former = key_state(state);
  if (!former) raise_object(Ref{PyExc_KeyError}(state));
  const auto next = key_state(entry.item("state"_n));
  if (!next || *next < *former) refuse("receipt trust key state moved backward");

  for (const Ref name : {"revoked_at_utc"_n, "revocation_reason"_n, "revocation_entry_sha256"_n})
    if (former == KeyState::revoked && !entry.item_or(name, None).equals(key.attr(name)))
      refuse("receipt trust manifest changed immutable revocation binding");
}

// Refuses a chain that ends before the one that the caller has seen, or beside it.
void check_progress(Ref current, Ref checkpoint) {
  if (checkpoint.is_none()) return;
  const Object version = current.attr("manifest_version"_n);
  const Object known_version = checkpoint.attr("manifest_version"_n);
  if (version.less(known_version) ||
      (version.equals(known_version) &&
       !current.attr("manifest_sha256"_n).equals(checkpoint.attr("manifest_sha256"_n))))
    refuse("receipt trust snapshot rolled back below its durable checkpoint");
}

}  // namespace

Object sha256_hex(Ref bytes) {
  return bound("hashlib"_n).call("sha256"_n, bytes).call("hexdigest"_n);
}

Function<void(Ref, Ref)> validate_manifest_transitions{
    "validate_manifest_transitions(prior_keys: Sequence[TrustKey], "
    "new_keys: Sequence[Mapping[str, Any]]) -> None",
    [](Ref prior_keys, Ref new_keys) {
  if (!prior_keys.truth()) return;
  const Object prior = make_dict();
  for (const Object& key : iterate(prior_keys)) prior.set_item(key.attr("key_id"_n), key);
  const Object next = make_dict();
  for (const Object& entry : iterate(new_keys))
    next.set_item(to_text(entry.item("key_id"_n)), entry);
  for (const auto [key_id, key] : entries(prior))
    if (!next.contains(key_id)) refuse("receipt trust manifest removed historical key material");
  for (const auto [key_id, key] : entries(prior)) check_transition(key, next.item(key_id));
}};

Function<Object(Ref, Ref)> build_trust_snapshot{
    "build_trust_snapshot(evidence: Sequence[SignedTrustManifestEvidence], *, "
    "checkpoint: TrustCheckpoint | None) -> TrustSnapshot",
    [](Ref evidence, Ref checkpoint) {
  if (!evidence.truth()) refuse("receipt trust chain is empty");
  const Object keys_by_version = make_dict();
  const Object revocation_transitions = make_dict();
  Object latest_keys = make_dict();
  Object position;
  Object digest = None;
  long long count = 0;
  for (const Object& item : iterate(evidence)) {
    if (!item.isinstance(manifest_evidence.type()))
      refuse("receipt trust evidence type is invalid");
    const Object bytes = item.attr("canonical_manifest_bytes"_n);
    const Object manifest = verify_release_manifest(bytes, item.attr("root_signature"_n));
    position = to_object(++count);
    if (!manifest.item("manifest_version"_n).equals(position) ||
        !manifest.item("previous_manifest_sha256"_n).equals(digest))
      refuse("receipt trust manifest is rollback, skipped, or detached");
    digest = sha256_hex(bytes);

    const Object entries = manifest.item("keys"_n);
    validate_manifest_transitions(to_tuple(latest_keys.call("values"_n)), entries);
    latest_keys = make_dict();
    for (const Object& entry : iterate(entries)) {
      const Object key = trust_key_from_manifest(entry, position);
      const Object key_id = key.attr("key_id"_n);
      latest_keys.set_item(key_id, key);
      keys_by_version.set_item(make_tuple(position, key_id), key);
      if (is_text(key.attr("state"_n), "revoked") && !revocation_transitions.contains(key_id))
        revocation_transitions.set_item(key_id, key);
    }
  }
  const Object reached = trust_checkpoint(position, digest);
  check_progress(reached, checkpoint);
  return trust_snapshot(keys_by_version, latest_keys, revocation_transitions, reached);
}};

}  // namespace ambrecott
