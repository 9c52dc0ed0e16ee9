// Installing a signed list of keys: it must follow the latest one, and no key may go back. What
// becomes of all that the lists before it vouched for is stored in the same transaction.

#include "delivery_status/parts.hpp"
#include "limits.hpp"
#include "receipt_trust.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// Takes a signed list of keys through verification, a chain check and storage, then has the stored
// evidence judged under it. The signature is checked before any lock is taken; the rest runs in
// one transaction under the store's lock. Each stored list names the digest of the one before, so
// the latest row decides what may follow. What the judgement leaves quarantined is carried out of
// the transaction and reported only then.
const Statement lock_latest{
    "SELECT manifest_version, manifest_sha256 FROM ambrecott_manifests "
    "ORDER BY manifest_version DESC LIMIT 1",
    RowLock::for_update};
const Statement insert_manifest{
    "INSERT INTO ambrecott_manifests(manifest_version, previous_manifest_sha256, manifest_sha256, "
    "canonical_manifest_bytes, root_signature) VALUES (?, ?, ?, ?, ?)"};

[[noreturn]] void refuse_manifest(const char* message) {
  fail("RejectionTrustManifestError"_n, message);
}

struct SignedManifest {
  // The digest is taken over the bytes exactly as given, not over the parsed manifest, and is what
  // the next manifest has to name as its previous one.
  SignedManifest(Ref manifest, Ref bytes, Ref signature)
      : manifest(manifest), digest(sha256_hex(bytes)), bytes(bytes), signature(signature) {}

  Object manifest;
  Object digest;
  Object bytes;
  Object signature;

  Object version() const { return manifest.item("manifest_version"_n); }
  // A further Object held by this struct has to be listed here too, or it is not shown.
  void visit(Visit show, void* context) const {
    for (const Ref held : {manifest, digest, bytes, signature}) show(held, context);
  }
};

Object verify(Ref bytes, Ref signature) {
  try {
    return bound("verify_release_manifest"_n)(bytes, signature);
  } catch (const Error&) {
    const Caught error;
    // Just these three kinds become a refusal, with the original as its cause. Anything else, such
    // as a failure of memory, passes through unchanged.
    if (!error.is(
            make_tuple(bound("ReceiptTrustValidationError"_n), PyExc_TypeError, PyExc_ValueError)))
      error.rethrow();
    raise_from(error.value(), bound("RejectionTrustManifestError"_n)(
                                  "receipt trust manifest signature or encoding is invalid"));
  }
}

Function<void(Ref, Ref)> validate_manifest_transitions{
    "_validate_manifest_transitions(prior_keys: Sequence[_TrustKey], "
    "new_keys: Sequence[Mapping[str, Any]]) -> None",
    [](Ref prior_keys, Ref new_keys) {
  try {
    bound("_canonical_validate_manifest_transitions"_n)(prior_keys, new_keys);
  } catch (const Error&) {
    const Caught error;
    // Narrower than in verify: a TypeError or ValueError is passed on as it is. Here the refusal
    // keeps the message of the original, which tells what is wrong with the transition.
    if (!error.is(bound("ReceiptTrustValidationError"_n))) error.rethrow();
    raise_from(error.value(), bound("RejectionTrustManifestError"_n)(to_text(error.value())));
  }
}};

Function<Object(Ref)> parse_manifest{
    "_parse_manifest(canonical_bytes: bytes) -> dict[str, Any]",
    [](Ref bytes) { return bound("_canonical_parse_manifest"_n)(bytes); }};

// The values must stand in the order of key_columns, since nothing here matches them by name.
void insert_key(const Sql& sql, Ref values) {
  Query insert{"INSERT INTO ambrecott_keys("};
  insert.add(key_columns);
  insert.add(") VALUES ");
  insert.add_list(values);
  sql.execute(insert);
}

void append_to_chain(const Sql& sql, const SignedManifest& given) {
  sql.execute(insert_manifest, {given.version(), given.manifest.item("previous_manifest_sha256"_n),
                                given.digest, given.bytes, given.signature});
  // The three revocation fields may be absent from a key and are then stored as NULL.
  for (const Object& key : iterate(given.manifest.item("keys"_n)))
    insert_key(sql, make_tuple({given.version(), key.item("key_id"_n), key.item("algorithm"_n),
                                key.item("state"_n), key.item("public_key"_n),
                                key.item("not_before_utc"_n), key.item("not_after_utc"_n),
                                key.item_or("revoked_at_utc"_n, None),
                                key.item_or("revocation_reason"_n, None),
                                key.item_or("revocation_entry_sha256"_n, None)}));
}

void extend_chain(const SignedManifest& given, Ref cursor, Ref dialect) {
  const Sql sql{cursor, dialect};
  // With nothing stored, these starting values stand: the first manifest must have version 1 and a
  // null previous digest.
  Object next = to_object(1);
  Object previous = None;
  bool installed = false;
  if (const Object latest = sql.one(lock_latest); !latest.is_none()) {
    const auto [version, digest] = columns(latest, {"manifest_version"_n, "manifest_sha256"_n});
    next = successor(to_int(version));
    previous = digest;
    // The same version with the same digest is a repeat: nothing is written, and the caller goes
    // on to the reconciliation. The same version with another digest is no repeat and is refused
    // below.
    installed = given.version().equals(to_int(version)) && given.digest.equals(to_text(digest));
  }
  if (!installed) {
    // If version 4 is the latest, 3 is a rollback, 6 skips one, and 5 is detached unless it names
    // the digest of 4.
    if (!given.version().equals(next) ||
        !given.manifest.item("previous_manifest_sha256"_n).equals(previous))
      refuse_manifest("receipt trust manifest is rollback, skipped, or detached");
    // Has to run before the append: afterwards latest_manifest_keys would return the new keys, and
    // they would be compared with themselves.
    validate_manifest_transitions(
        {latest_manifest_keys(cursor, dialect), given.manifest.item("keys"_n)});
    append_to_chain(sql, given);
  }
}

}  // namespace

Function<Object(Ref, Ref)> latest_manifest_keys{
    "_latest_manifest_keys(cursor: Any, *, dialect: str) -> tuple[_TrustKey, ...]",
    [](Ref cursor, Ref dialect) {
  const Sql sql{cursor, dialect};
  const Object keys = make_list();
  // With no manifest stored the result is an empty tuple, so a first manifest is compared with no
  // prior keys.
  if (const Object latest = sql.one(find_latest_version); !latest.is_none()) {
    const Object version = to_int(row_value(latest, "manifest_version"_n, to_object(0)));
    const Query query = stored_keys("WHERE manifest_version = ? ORDER BY key_id", version);
    for (const Object& row : iterate(sql.all(query))) append(keys, trust_key_from_row(row));
  }
  return to_tuple(keys);
}};

Method<void(Ref, Ref, Ref)> install_manifest{
    "ReceiptTrustStore.install_manifest(self, *, canonical_manifest_bytes: bytes, "
    "root_signature: bytes) -> None\n"
    "Append the next manifest, or check all evidence again under the latest one.\n\n"
    "An error that speaks of quarantined evidence comes after the commit: the manifest stays.",
    [](Ref self, Ref canonical_manifest_bytes, Ref root_signature) {
  // Done outside the lock and the transaction, so a bad signature or encoding is refused before
  // either is begun.
  const SignedManifest given{verify(canonical_manifest_bytes, root_signature),
                             canonical_manifest_bytes, root_signature};
  // The lambda bounds the lock and the transaction: both have ended before the refusals below are
  // raised, so these undo nothing.
  const Object quarantined = [&] {
    const Locked locked{self.attr("_lock"_n)};
    return in_transaction(self.attr("_repository"_n), given,
                          [](const SignedManifest& given, Ref cursor, Ref dialect) {
      // Comes before the latest version is read. The row lock in lock_latest cannot stand in for
      // it on an empty table, where there is no row to hold.
      lock_receipt_trust_authority(cursor, dialect);
      extend_chain(given, cursor, dialect);
      // Runs for a repeated manifest too, which is how installing the latest one again rechecks
      // the evidence. Being in the same transaction, it sees the keys just added, and an error
      // from it takes them back.
      return reconcile_receipt_trust_state(cursor, dialect, to_int(given.version()));
    });
  }();
  const auto [compacted, full] = unpacked<2>(quarantined);
  // If both kinds are left, only the compacted proofs are reported.
  if (compacted.truth())
    refuse_manifest("receipt trust revocation quarantined compacted rejection proofs");
  if (full.truth()) refuse_manifest("receipt trust refresh left quarantined full rejection rows");
}};

void bind_manifests(Module& module) {
  module.bind(latest_manifest_keys, validate_manifest_transitions, parse_manifest);
}

}  // namespace belvassor
