// The chain of key lists as the questions that a signature check asks of it: on the store each is
// a unit of work of its own; a view answers from the transaction that is open.

#include "capture/capture.hpp"
#include "delivery_status/parts.hpp"
#include "limits.hpp"
#include "sql.hpp"
#include "values.hpp"

namespace belvassor {

// Says whether a value can stand in a column at all. read_event and read_key take a no to mean
// that no row matches, and skip the query.
bool can_be_stored(Ref number, Ref name, Ref dialect) {
  if (PyLong_Check(number.get()) && number.greater(to_object(INT64_MAX))) return false;
  // PostgreSQL text cannot hold a zero character. The length 1 is needed: read as a C string, the
  // literal would be empty, and every text contains the empty text.
  return !is_text(dialect, "postgres") || !is_text(name) ||
         !name.contains(std::string_view{"\0", 1});
}

namespace {

// The three readers take cursor and dialect last, so that in_read can run them for the store and a
// view can call them with its own cursor.
constexpr auto read_latest_version = [](Ref cursor, Ref dialect) -> Object {
  return Sql{cursor, dialect}.one(find_latest_version);
};

constexpr auto read_key = [](Ref manifest_version, Ref key_id, Ref cursor, Ref dialect) -> Object {
  // An unstorable version or id gives None, which known_key refuses like a key that is not listed.
  if (!can_be_stored(manifest_version, key_id, dialect)) return None;
  return Sql{cursor, dialect}.one(
      stored_keys("WHERE manifest_version = ? AND key_id = ?", manifest_version, key_id));
};

// Picks the earliest list in which the key is revoked: with revoked rows in versions 3, 4 and 5,
// the row of version 3 is the answer.
constexpr auto read_revocation = [](Ref key_id, Ref cursor, Ref dialect) -> Object {
  return Sql{cursor, dialect}.one(stored_keys(
      "WHERE key_id = ? AND state = 'revoked' ORDER BY manifest_version ASC LIMIT 1", key_id));
};

// --- what the rows say ------------------------------------------------------------------

Object found(Ref row, const char* refusal) {
  if (row.is_none()) fail("RejectionProofVerificationError"_n, refusal);
  return row;
}

Object latest_version(Ref row) {
  return to_int(
      row_value({found(row, "no receipt trust manifest is installed"), "manifest_version"_n, 0}));
}

Object known_key(Ref row) {
  return trust_key_from_row(found(row, "receipt signing key is unknown in the claimed manifest"));
}

Object revoked_key(Ref row) {
  return trust_key_from_row(found(row, "receipt key has no immutable revocation transition"));
}

// --- the store --------------------------------------------------------------------------

Method init_store{"ReceiptTrustStore.__init__(self, *, repository: object) -> None",
                  [](Ref self, Ref repository) {
  require_repository(repository);
  self.set_attr("_repository"_n, repository);
  // Reentrant, so a thread that holds it may take it again.
  self.set_attr("_lock"_n, bound("threading"_n).call("RLock"_n));
}};

Method check_health{"ReceiptTrustStore.check_health(self) -> None", [](Ref self) {
  const Object counts = in_read(self.attr("_repository"_n), [](Ref cursor, Ref dialect) {
    const Sql sql{cursor, dialect};
    // Counted into a local first, because C++ does not fix the order in which the arguments of a
    // call are evaluated.
    const Object compacted = count_rows(sql, count_quarantined_proofs);
    return make_tuple(compacted, count_rows(sql, count_kept_rejections));
  });
  const auto [compacted, full] = unpacked<2>(counts);
  // One row of either sort is enough to refuse; the method returns quietly just when both counts
  // are zero.
  if (compacted.truth() || full.truth())
    fail("RejectionTrustManifestError"_n,
         "receipt trust has unresolved quarantined rejection evidence");
}};

Method store_latest_manifest_version{"ReceiptTrustStore.latest_manifest_version(self) -> int",
                                     [](Ref self) {
  return latest_version(in_read(self.attr("_repository"_n), read_latest_version));
}};

Method store_key_at{
    "ReceiptTrustStore.key_at(self, manifest_version: int, key_id: str) -> _TrustKey",
    [](Ref self, Ref manifest_version, Ref key_id) {
  return known_key(in_read(self.attr("_repository"_n), manifest_version, key_id, read_key));
}};

Method store_latest_key{"ReceiptTrustStore.latest_key(self, key_id: str) -> _TrustKey",
                        [](Ref self, Ref key_id) {
  // Two reads, each a unit of work of its own. The key must be in the newest list: with version 5
  // installed, a key listed up to version 4 is refused as unknown.
  return self.call("key_at"_n, self.call("latest_manifest_version"_n), key_id);
}};

Method store_revocation_transition{
    "ReceiptTrustStore.revocation_transition(self, key_id: str) -> _TrustKey",
    [](Ref self, Ref key_id) {
  return revoked_key(in_read(self.attr("_repository"_n), key_id, read_revocation));
}};

// --- the view of a transaction ----------------------------------------------------------

Method init_view{"_CursorReceiptTrustStore.__init__(self, cursor: Any, dialect: str) -> None",
                 [](Ref self, Ref cursor, Ref dialect) {
  // The base's __init__ is not called, so a view gets no _repository and no _lock here. The four
  // lookups that would need a repository are therefore defined anew below.
  self.set_attr("_cursor"_n, cursor);
  self.set_attr("_dialect"_n, dialect);
}};

Method view_latest_manifest_version{"_CursorReceiptTrustStore.latest_manifest_version(self) -> int",
                                    [](Ref self) {
  // Reads through the open cursor, so changes that this transaction has made but not yet committed
  // count.
  return latest_version(read_latest_version(self.attr("_cursor"_n), self.attr("_dialect"_n)));
}};

Method view_key_at{
    "_CursorReceiptTrustStore.key_at(self, manifest_version: int, key_id: str) -> _TrustKey",
    [](Ref self, Ref manifest_version, Ref key_id) {
  return known_key(
      read_key(manifest_version, key_id, self.attr("_cursor"_n), self.attr("_dialect"_n)));
}};

Method view_latest_key{"_CursorReceiptTrustStore.latest_key(self, key_id: str) -> _TrustKey",
                       [](Ref self, Ref key_id) {
  // The calls go through self and so reach the view's own two methods, which keeps both reads in
  // the one transaction.
  return self.call("key_at"_n, self.call("latest_manifest_version"_n), key_id);
}};

Method view_revocation_transition{
    "_CursorReceiptTrustStore.revocation_transition(self, key_id: str) -> _TrustKey",
    [](Ref self, Ref key_id) {
  return revoked_key(read_revocation(key_id, self.attr("_cursor"_n), self.attr("_dialect"_n)));
}};

}  // namespace

const Statement find_latest_version{
    "SELECT manifest_version FROM ambrecott_manifests ORDER BY manifest_version DESC LIMIT 1"};

const Statement count_quarantined_proofs{
    "SELECT COUNT(*) AS count FROM contributor_rejection_proofs WHERE trust_state = 'quarantined'"};

Object count_rows(const Sql& sql, const Statement& statement) {
  // A plain COUNT(*) yields a row even for an empty table, so there is no None to guard against.
  return to_int(row_value({sql.one(statement), "count"_n, 0}));
}

// The numbers 0 to 9 are the positions used when the row cannot be read by name, so a query whose
// rows come here must select its columns in this order.
Function<Object(Ref)> trust_key_from_row{"_trust_key_from_row(row: Any) -> _TrustKey", [](Ref row) {
  const auto value = [row](Ref name, int index) { return row_value(row, name, to_object(index)); };
  const Object manifest_version = to_int(value("manifest_version"_n, 0));
  const Object key_id = to_text(value("key_id"_n, 1));
  const Object algorithm = to_text(value("algorithm"_n, 2));
  const Object state = to_text(value("state"_n, 3));
  const Object public_key = to_bytes(value("public_key"_n, 4));
  const Object not_before_utc = to_text(value("not_before_utc"_n, 5));
  const Object not_after_utc = to_text(value("not_after_utc"_n, 6));
  // The three revocation columns may be null and then stay None instead of becoming text.
  const Object revoked_at_utc = optional_text(value("revoked_at_utc"_n, 7));
  const Object revocation_reason = optional_text(value("revocation_reason"_n, 8));
  const Object revocation_entry_sha256 = optional_text(value("revocation_entry_sha256"_n, 9));
  return bound("_TrustKey"_n)(
      "manifest_version"_k = manifest_version, "key_id"_k = key_id, "algorithm"_k = algorithm,
      "state"_k = state, "public_key"_k = public_key, "not_before_utc"_k = not_before_utc,
      "not_after_utc"_k = not_after_utc, "revoked_at_utc"_k = revoked_at_utc,
      "revocation_reason"_k = revocation_reason,
      "revocation_entry_sha256"_k = revocation_entry_sha256);
}};

// The view works inside the cursor's transaction and must not be used after that has ended.
Object trust_view(Ref cursor, Ref dialect) {
  return bound("_CursorReceiptTrustStore"_n)(cursor, dialect);
}

void bind_trust_store(Module& module) {
  module.bind(trust_key_from_row);
  // Kept in a local because the view's class below names it as its base, on which the type test in
  // verify_signed_rejection_proof depends.
  const Object store = ClassBody{"ReceiptTrustStore",
                                 "Pinned-root manifest chain persisted by the existing Store "
                                 "owner."}
                           .methods(init_store, install_manifest, recover_compacted_rejection,
                                    check_health, store_latest_manifest_version, store_key_at,
                                    store_latest_key, store_revocation_transition)
                           .make();
  module.set("ReceiptTrustStore", store);
  module.set("_CursorReceiptTrustStore",
             ClassBody{"_CursorReceiptTrustStore",
                       "Transaction-bound trust view used by the compaction fence."}
                 .methods(init_view, view_latest_manifest_version, view_key_at, view_latest_key,
                          view_revocation_transition)
                 .make({store}));
}

}  // namespace belvassor
