// What the files of this module share: the functions that they reach by name, and how they read
// evidence.
#pragma once

#include "host/host.hpp"

namespace calderun {

using namespace host;

// The module's names that its files read; module.cpp gives them their values.
inline const Global contract_error{"AttemptContractError"};
inline const Global inventory_version{"ATTEMPT_INVENTORY_VERSION"};
inline const Global classification_version{"EVALUATION_CLASSIFICATION_VERSION"};
inline const Global most_attempts{"MAX_ATTEMPT_READ_LIMIT"};
inline const Global limit_error{"_ATTEMPT_READ_LIMIT_ERROR"};
inline const Global attempt_columns{"ATTEMPT_READ_COLUMNS"};
inline const Global transmission_columns{"ATTEMPT_TRANSMISSION_READ_COLUMNS"};
inline const Global terminal_dispositions{"_TERMINAL_DISPOSITIONS"};
inline const Global threshold_verdicts{"_THRESHOLD_VERDICTS"};
inline const Global count_fields{"_COUNT_FIELDS"};
inline const Global core_stats_fields{"_CORE_BACKTEST_STATS_FIELDS"};
inline const Global tracking_stats_fields{"_TRACKING_STATS_FIELDS"};
inline const Global typed_rejection_components{"_TYPED_EXPECTED_REJECTION_COMPONENTS"};
inline const Global threshold_rejection_components{"_COMPONENT_THRESHOLD_REJECTIONS"};
inline const Global mi_rejection_subtypes{"_PNL_MI_REJECTION_SUBTYPES"};
inline const Global runtime_failure_reasons{"_RUNTIME_FAILURE_REASONS"};
inline const Global integrity_failure_reasons{"_INTEGRITY_FAILURE_REASONS"};
inline const Global fixed_contracts{"_FIXED_THRESHOLD_EVIDENCE_CONTRACTS"};
inline const Global inverse_comparators{"_INVERSE_THRESHOLD_COMPARATORS"};
extern const Record persisted_outcome;
extern const Record threshold_proof;

// evidence_json.cpp
extern Function<Object(Ref)> json_ready;
extern Function<Object(Ref)> json_text;
extern Function<Object(Ref)> graph_identity;
extern Function<Object(Ref)> decode_json;
Object parse_json(Ref value);  // of a text or its UTF-8 bytes

// evidence.cpp
extern Function<std::pair<Object, bool>(Ref)> reason_value;      // the reason, and if malformed
extern Function<std::pair<Object, bool>(Ref)> evidence_mapping;  // the mapping, and if malformed
extern Function<Object(Ref)> finite_evidence_number;             // a float or None
extern Function<bool(Ref)> has_integrity_marker;

// proofs.cpp
extern Function<bool(Ref, Ref)> is_coherent_non_threshold_rejection;
extern Function<Object(Ref)> reason_part;
extern Function<Object(Ref, Ref, Ref)> dynamic_threshold_names;  // metric, gate, direction; or None
extern Function<Object(Ref, Ref, Ref)> normalized_threshold_names;
extern Function<bool(Ref, Ref, Ref, Ref)> comparison_proves_rejection;
extern Function<Object(Ref, Ref, Ref)> normalized_threshold_proof;
extern Function<bool(Ref)> threshold_proofs_agree;
extern Function<Object(Ref, Ref, Ref)> threshold_component_proofs;
extern Function<Object(Ref, Ref)> supplied_detail_threshold_proofs;
extern Function<Object(Ref, Ref, Ref, Ref, Ref)> coherent_selected_threshold_proofs;
extern Function<Object(Ref)> attempt_rejection_projection;

// classification.cpp
extern Function<bool(Ref, Ref)> is_coherent_reason_pair;
extern Function<Object(Ref, bool)> failed_evaluation_outcome;
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> classify_evaluation_outcome;

// columns.cpp
extern Function<Object(Ref)> validate_expected_columns;
extern Function<Object(Ref)> normalize_expected_columns;
extern Function<Object(Ref, Ref, Ref)> resolve_column_labels;
extern Function<Object(Ref)> resolve_factor_model;

// inventory.cpp
extern Function<Object(Ref)> inventory_record;
extern Function<Object(Ref, Ref)> build_column_inventory;
extern Function<Object(Ref, Ref, Ref, Ref, Ref)> build_matrix_column_inventory;

// gates.cpp
extern Function<Object(Ref, Ref)> validate_gate_component;
extern Function<Object(Ref)> validate_component_gate_set;

// finalization.cpp
extern Function<void(Ref, Ref)> validate_stats_mapping;
extern Function<void(Ref, Ref)> validate_stats_evidence;
extern Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)>
    validate_finalization;

// reading.cpp
extern Function<Object(Ref)> validate_read_limit;
extern Function<Object(Ref)> parse_read_limit;
extern Function<Object(Ref, Ref)> public_attempt_row;
extern Function<void(Ref, Ref)> attach_attempt_transmissions;

inline bool is_filled_mapping(Ref value) { return is_mapping(value) && value.size() > 0; }

// An integer or a float; a boolean is neither.
inline bool is_number(Ref value) { return PyFloat_Check(value.get()) || is_integer(value); }

// An integer that counts something; a boolean does not.
bool is_count(Ref value);

// Whether a table lists a value. Only texts stand in tables, so that a value that cannot be
// hashed is simply not listed.
inline bool is_listed(Ref value, Ref table) { return is_text(value) && table.contains(value); }

// mapping.get(key)
inline Object entry(Ref mapping, Ref key) { return mapping.item_or(key, None); }

// Refuses an attempt whose evidence is incomplete or incoherent.
template <class... A>
[[noreturn]] void refuse(A&&... message) {
  raise(contract_error.get().get(), std::forward<A>(message)...);
}

}  // namespace calderun
