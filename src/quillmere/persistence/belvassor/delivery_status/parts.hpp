// What the files of this room have for each other.
#pragma once

#include "delivery_status/delivery_status.hpp"
#include "sql.hpp"

#include <array>
#include <cstdint>

namespace belvassor {

// status_items.cpp: whether an item has the form of its kind, and speaks of this instance.
extern Function<bool(Ref, Ref)> valid_nonterminal_status_item;
extern Function<bool(Ref, Ref)> valid_accepted_status_item;
extern Function<bool(Ref, Ref)> valid_rejected_status_item;
void bind_status_items(Module& module);

// classification.cpp
extern Method<Object(Ref, Ref, Ref, Ref)> classify_response;
void bind_classification(Module& module);

// range_work.cpp
std::uint64_t to_sequence(Ref value);
extern const Record status_resolution;
extern Method<void(Ref, Ref, Ref)> ensure_root;
extern Method<Object(Ref, Ref, Ref)> first_pending;
extern Method<void(Ref, Ref, Ref, Ref, Ref, Ref)> split_range;
extern Method<void(Ref, Ref, Ref, Ref, Ref, Ref)> commit_range;
extern Method<Object(Ref, Ref, Ref)> resolution;

// Why a part is set aside, as it is stored.
inline constexpr const char* untrusted_rejection = "rejection_trust_unavailable";
inline constexpr const char* changed_trust = "rejection_trust_changed_before_compaction";
inline constexpr const char* invalid_evidence = "invalid_terminal_evidence";
inline constexpr std::array set_aside_codes{untrusted_rejection, changed_trust, invalid_evidence};

// quarantine.cpp
inline constexpr int most_believed_bytes = 64 * 1024;  // a longer item holds too long a proof
// New keys may have been installed between the judgement and this. So whoever is told
// "security_quarantine" installs the newest list again, which brings back what is set aside.
extern Method<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> quarantine_range;

// resolver.cpp
void bind_resolver(Module& module);

// trust_store.cpp
// Whether columns can hold these. A rejection may name anything before its signature is checked,
// and must not make the database fail.
bool can_be_stored(Ref number, Ref name, Ref dialect);
extern const Statement find_latest_version;  // of the key lists
extern const Statement count_quarantined_proofs;
inline constexpr char key_columns[] =  // as `trust_key_from_row` reads them
    "manifest_version, key_id, algorithm, state, public_key, not_before_utc, not_after_utc, "
    "revoked_at_utc, revocation_reason, revocation_entry_sha256";
template <class... V>
Query stored_keys(std::string_view condition, V&&... values) {
  Query query{"SELECT "};
  query.add(key_columns);
  query.add(" FROM ambrecott_keys ");
  query.add(condition, std::forward<V>(values)...);
  return query;
}
extern Function<Object(Ref)> trust_key_from_row;
Object trust_view(Ref cursor, Ref dialect);  // the keys as this transaction sees them
Object count_rows(const Sql& sql, const Statement& statement);
void bind_trust_store(Module& module);

// signed_rejections.cpp
extern Function<Object(Ref)> validate_receipt_claims;
extern Function<Object(Ref, Ref, Ref)> verify_signed_rejection_proof;
extern Function<Object(Ref, Ref, Ref)> verify_in_transaction;
extern Function<Object(Ref)> proof_local_binding;  // what a stored proof was verified against
void bind_signed_rejections(Module& module);

// manifests.cpp
extern Function<Object(Ref, Ref)> latest_manifest_keys;
extern Method<void(Ref, Ref, Ref)> install_manifest;
void bind_manifests(Module& module);

// reconciliation.cpp
extern Function<Object(Ref, Ref, Ref)> reconcile_receipt_trust_state;
extern Method<void(Ref, Ref, Ref)> recover_compacted_rejection;
void bind_reconciliation(Module& module);

// recovery.cpp
extern const Statement count_kept_rejections;
// Both are to be called when the trust blocks are up to date. The second one also checks the kept
// rejections again, and returns how many are left.
void reopen_quarantined_parts(const Sql& sql);
Object resume_quarantined_parts(Ref cursor, Ref dialect);
void bind_recovery(Module& module);

}  // namespace belvassor
