// What the module is made of: imports, limits and errors here, then one line for each side.

#include "capture/capture.hpp"
#include "delivery_status/delivery_status.hpp"
#include "limits.hpp"
#include "receipt_trust.hpp"
#include "sql.hpp"
#include "upload/upload.hpp"
#include "values.hpp"

using namespace belvassor;

namespace {

// What is imported here becomes a name of the module, and the other sources reach it through
// bound: the store gets its lock from threading, for example.
void bind_imports(Module& module) {
  for (const char* name : {"hashlib", "re", "sqlite3", "threading", "time", "uuid"})
    module.imports(name);
  module.imports_from("collections", "deque");
  for (const char* name : {"Callable", "Mapping", "Sequence"})
    module.imports_from("collections.abc", name);
  module.imports_from("datetime", "UTC");
  module.imports_from("datetime", "datetime");
  module.imports_from("pathlib", "Path");
  module.imports_from("typing", "Any");

  // The name in the imported module, and the name it gets here.
  struct Import {
    const char* name;
    const char* alias;
  };
  // Several aliases keep an import apart from a function that this module defines under the same
  // name. Without its alias, verify_signed_rejection_proof would be replaced when the module's own
  // function is bound later, and that function, which looks up the imported one by name, would
  // find itself.
  for (const auto& [name, alias] : std::initializer_list<Import>{
           {"ReceiptTrustValidationError", "ReceiptTrustValidationError"},
           {"_bounded_utf8", "_trust_bounded_utf8"},
           {"_bounded_ascii", "_trust_bounded_ascii"},
           {"_lower_hash", "_trust_lower_hash"},
           {"_normalized_wallet", "_trust_normalized_wallet"},
           {"_positive_uint64", "_trust_positive_uint64"},
           {"canonical_json_bytes", "_trust_canonical_json_bytes"},
           {"strict_json_object", "_canonical_strict_json_object"},
           {"canonical_utc", "_trust_canonical_utc"},
           {"parse_utc", "_trust_parse_utc"},
           {"decode_b64url", "_trust_decode_b64url"},
           {"RECEIPT_CLAIM_FIELDS", "_RECEIPT_CLAIM_FIELDS"},
           {"TrustKey", "_TrustKey"},
           {"VerifiedRejectionProof", "VerifiedRejectionProof"},
           {"canonical_rejection_receipt_signed_bytes", "_canonical_receipt_bytes"},
           {"canonical_replacement_attestation_signed_bytes", "_canonical_attestation_bytes"},
           {"validate_receipt_claims", "_canonical_validate_receipt_claims"},
           {"validate_attestation_claims", "_canonical_validate_attestation_claims"},
           {"validate_local_binding", "_canonical_validate_local_binding"},
           {"parse_manifest", "_canonical_parse_manifest"},
           {"validate_manifest_transitions", "_canonical_validate_manifest_transitions"},
           {"verify_release_manifest", "verify_release_manifest"},
           {"verify_signed_rejection_proof", "_canonical_verify_signed_rejection_proof"},
       })
    module.imports_from("quillmere.persistence.ambrecott", name, alias);

  module.imports_from("quillmere.persistence.postgres_schema",
                      "ContributorPersistenceConfigurationError");
  module.imports_from("quillmere.persistence.search_tracking_schema",
                      "CONTRIBUTOR_STATS_SQLITE_DDLS");
}

void bind_limits(Module& module) {
  module.bind(max_final_event_bytes, max_final_bundle_bytes, max_admission_bundles,
              max_admission_bytes, max_group_bundles, max_group_bytes, max_group_wait_seconds,
              sqlite_busy_timeout_ms);
  // This is 18446744073709551615, the upper end for the canonical_generation of an accepted item.
  module.set("_MAX_UINT64", UINT64_MAX);
  // Processes exclude each other just when they ask for the same number, so it must not differ
  // between running copies. Its top byte is 0x51, below 0x80, so it fits the signed 64-bit
  // argument of pg_advisory_xact_lock.
  module.set("_RECEIPT_TRUST_ADVISORY_LOCK_ID", 0x5155494c4d455245);  // "QUILMERE"
  module.set("_HASH_RE", evaluate("re.compile('^[0-9a-f]{64}$')"));
}

// fail and refuse_because look these classes up by name, so an entry that is renamed here has to
// be renamed wherever it is raised.
void bind_errors(Module& module) {
  struct OwnError {
    const char* name;
    const char* documentation;
  };
  // All seven derive from RuntimeError and not from ValueError or TypeError, so a test that takes
  // those two for a plain no, such as is_sound, lets them through.
  for (const auto& [name, documentation] : std::initializer_list<OwnError>{
           {"ContributorEventIntegrityConflict",
            "A stable event or source identity has different immutable content."},
           {"ContributorCaptureSizeError",
            "A final event or source capture bundle exceeds its exact bound."},
           {"ContributorAdmissionBackpressure",
            "The bounded runtime admission queue cannot accept another bundle."},
           {"ContributorPersistenceClosed",
            "The runtime persistence coordinator no longer accepts source work."},
           {"DeliveryStatusResolutionError",
            "Status evidence is malformed, cryptographically invalid, or unsafe."},
           {"RejectionProofVerificationError",
            "A signed rejection proof failed trust or immutable-binding checks."},
           {"RejectionTrustManifestError",
            "A receipt-key manifest failed pinned-root monotonic verification."},
       })
    module.set(name, ClassBody{name, documentation}.make({PyExc_RuntimeError}));
}

}  // namespace

HOST_MODULE(belvassor,
            "Contributor capture coordination, durable delivery state, and receipt trust.\n\n"
            "Database connections and transaction boundaries belong to the existing local "
            "``Store`` / ``PostgresStore`` owners.  This module owns contributor-specific state "
            "transitions and SQL performed inside those caller-owned transactions. It never opens "
            "a database connection, performs network I/O, or compresses capture-path data.") {
  // Has to come before bind_limits, which evaluates an expression that uses the imported re.
  bind_imports(module);
  bind_limits(module);
  bind_errors(module);
  bind_sql(module);
  bind_values(module);
  bind_capture(module);
  bind_receipt_trust(module);
  bind_upload(module);
  bind_delivery_status(module);
}
