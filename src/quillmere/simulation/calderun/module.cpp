// The module's names, in the order in which they are bound.

#include "calderun.hpp"

using namespace calderun;

// Frozen, so a classification cannot be altered by assignment once it has been made.
const Record calderun::persisted_outcome{
    "PersistedEvaluationOutcome(terminal_disposition: str, failure_category: str | None, "
    "classification_source: str, classification_version: str, timed_out: bool, "
    "outcome_bucket: str)\n"
    "Trusted low-cardinality classification persisted beside an evaluation.",
    {.frozen = true}};

const Record calderun::threshold_proof{
    "_NormalizedThresholdProof(reason: str, metric: str, gate: str, comparator: str, "
    "value: float, threshold: float)",
    {.frozen = true}};

namespace {

// Describes what counts as proof for one rejection reason: which metric and gate names are
// accepted and on which side of the threshold a value rejects. The last field defaults to None,
// and only the correlation and mi contracts fill it.
const Record threshold_contract{
    "_ThresholdEvidenceContract(canonical_metric: str, allowed_metrics: frozenset[str], "
    "canonical_gate: str, allowed_gates: frozenset[str], direction: str, "
    "exact_rejection_comparator: str | None = None)",
    {.frozen = true}};

// These are tuples and not sets, so the names keep the order given here.
void bind_stored_columns() {
  attempt_columns.set(make_tuple(
      "attempt_id", "product_run_id", "ordinal", "source_path", "eval_type", "algorithm",
      "rotation_identifier", "graph_json", "expression_identity", "era_number", "market_id",
      "data_shape_json", "lifecycle_state", "created_at", "dispatched_at", "backtest_started_at",
      "finalized_at", "terminal_disposition", "backtest_completed", "generated_stats_json",
      "candidate_stats_json", "stats_construction_blocker_json", "expected_columns_json",
      "per_column_inventory_json", "inventory_version", "threshold_gate_json", "failure_category",
      "failure_reason", "failure_detail_json", "classification_source", "classification_version",
      "eval_id", "sim_id", "prepared_submission_payload_json", "submission_id",
      "submission_disposition"));
  transmission_columns.set(make_tuple("attempt_id", "transmission_ordinal", "method", "url",
                                      "body_text", "transmitted_at"));
}

void bind_finalization_tables() {
  terminal_dispositions.set(make_frozen_set("accepted", "pending", "threshold_rejected",
                                            "validation_failed", "backtest_failed", "cancelled",
                                            "resource_blocked", "operator_blocked",
                                            "submission_rejected", "submission_failed"));
  // Only pass and reject oblige validate_gate to look at evidence. The other two are accepted as
  // they are.
  threshold_verdicts.set(make_frozen_set("pass", "reject", "skipped", "blocked"));
  // Each name here is mandatory in an already measured column record, and record_of_counts copies
  // exactly these beside row_count. A name added here must also be written by series_record and
  // unmeasured_record, because matrix records are read back through that check.
  count_fields.set(make_tuple("finite_count", "nonfinite_count", "null_count", "malformed_count",
                              "truncated_count", "stale_count"));
  core_stats_fields.set(make_frozen_set("sharpe", "returns", "turnover", "drawdown",
                                        "delta_exposure", "max_weight", "quality_score",
                                        "correlation"));
  // The expression refers to the core set by its Python name, so that set has to be bound first.
  // The result is the 8 core names and 2 more.
  tracking_stats_fields.set(
      evaluate("_CORE_BACKTEST_STATS_FIELDS | {'lunestrom', 'custom_stats'}"));
}

// Both tables lead from a rejection reason to the component verdict that has to support it. The
// values are the same three keys under which gates.cpp collects the components, so a renamed key
// must change in both places. No reason appears in both tables.
void bind_rejection_components() {
  typed_rejection_components.set(
      make_dict("invalid_weights"_k = "stats_verdict",
                "correlation_difference_detected"_k = "correlation_verdict",
                "marginal_improvement_gate_difference_detected"_k = "mi_verdict",
                "insufficient_weights_marginal_improvement"_k = "mi_verdict"));
  threshold_rejection_components.set(
      make_dict("correlation"_k = "correlation_verdict",
                "correlation_above_threshold"_k = "correlation_verdict",
                "correlation_exceeded"_k = "correlation_verdict", "pnl_mi"_k = "mi_verdict",
                "pnl_mi_below_threshold"_k = "mi_verdict"));
  // This reason is also a key of the table above, where it leads to mi_verdict.
  mi_rejection_subtypes.set(make_frozen_set("pnl_mi_below_threshold"));
}

// The two sets share no reason, so membership in one excludes the other.
void bind_failure_reasons() {
  runtime_failure_reasons.set(make_frozen_set(
      "agent_pool_pnl_sync_missing", "backtest_stats_failed_without_detail",
      "backtester_unavailable", "evaluate_exception", "evaluate_expression_failed",
      "missing_is_correlation", "missing_is_pnl_mi", "sdk_runtime_not_ready", "worker_timeout"));
  integrity_failure_reasons.set(
      make_frozen_set("failure_marked_tampering", "stats_mismatch", "tampering"));
}

// Builds the table from rejection reason to evidence contract. Several reasons may share one
// contract object, so a change to the correlation or mi contract affects all four reasons that
// point to it.
void bind_threshold_contracts(Module& module) {
  // The direction is "above" and the comparator ">": a correlation of 0.8 against a threshold of
  // 0.7 lies on the rejecting side. The mi contract below is the mirror image, with "below" and
  // "<".
  const Object correlation = threshold_contract(
      {"correlation", make_frozen_set("correlation", "is_correlation"), "is_correlation_threshold",
       make_frozen_set("correlation", "is_correlation_threshold"), "above", ">"});
  const Object mi = threshold_contract(
      {"pnl_mi", make_frozen_set("pnl_mi", "is_pnl_mi"), "is_pnl_mi_threshold",
       make_frozen_set("pnl_mi", "is_pnl_mi_threshold", "strategy_is_pnl_mi_threshold"), "below",
       "<"});
  // The same objects that fill the table are also bound under names of their own.
  module.set("_CORRELATION_THRESHOLD_CONTRACT", correlation);
  module.set("_MI_THRESHOLD_CONTRACT", mi);

  // Covers the plain case, where the metric has a single name and the gate may be called by the
  // metric or by its limit. For turnover that allows the gates "turnover" and "turnover_max". The
  // exact comparator is left at its default.
  const auto limit = [](const char* metric, const char* gate, const char* direction) {
    return threshold_contract(
        {metric, make_frozen_set(metric), gate, make_frozen_set(metric, gate), direction});
  };
  // The first contract is spelled out because it also accepts the shorter metric name "sharpe",
  // which limit has no way to express.
  const Object contracts = make_dict(
      {"gross_returns_sharpe_below_min"_k = threshold_contract(
           {"gross_returns_sharpe", make_frozen_set("gross_returns_sharpe", "sharpe"), "sharpe_min",
            make_frozen_set("gross_returns_sharpe", "sharpe_min"), "below"}),
       "turnover_exceeded"_k = limit("turnover", "turnover_max", "above"),
       "max_weight_exceeded"_k = limit("max_weight", "max_weight_max", "above"),
       "delta_exposure_exceeded"_k = limit("delta_exposure", "delta_exposure_max", "above"),
       "abs_weight_sum_mean_below_min"_k =
           limit("abs_weight_sum_mean", "abs_weight_sum_mean_min", "below")});
  for (const char* reason : {"correlation", "correlation_above_threshold", "correlation_exceeded",
                             "correlation_difference_detected"})
    contracts.set_item(reason, correlation);
  for (const char* reason :
       {"pnl_mi", "pnl_mi_below_threshold", "marginal_improvement_gate_difference_detected",
        "insufficient_weights_marginal_improvement"})
    contracts.set_item(reason, mi);
  fixed_contracts.set(contracts);
  // Each operator maps to the one that holds exactly when it does not, for finite numbers, and two
  // steps lead back to the start: "<" gives ">=" and that gives "<". The keys also decide which
  // operators validate_exact_gate accepts, so an entry added here widens that check.
  inverse_comparators.set(evaluate("{'<': '>=', '<=': '>', '>': '<=', '>=': '<'}"));
}

}  // namespace

// The statements run in an order that matters: constants come before the expressions that read
// them, records before the contracts made from them, and the functions with the tables they
// consult already in place.
HOST_MODULE(calderun,
            "Canonical domain rules for durable simulation/backtest attempt accounting.\n"
            "\n"
            "Runtime shells and storage adapters call these functions. They do not duplicate\n"
            "lifecycle, classification or inventory decisions.\n") {
  module.documentation_shows_signatures();
  for (const char* name : {"hashlib", "json", "math"}) module.imports(name);
  module.imports_from("collections.abc", "Mapping");
  module.imports_from("collections.abc", "Sequence");
  module.imports_from("dataclasses", "dataclass");
  module.imports_from("typing", "Any");

  // build_column_inventory writes this value into each inventory as its version, so it marks the
  // layout of stored records.
  inventory_version.set("quillmere-attempt-columns/v1");
  module.set("ATTEMPT_CLASSIFICATION_VERSION", "quillmere-attempt-classification/v2");
  classification_version.set("quillmere-evaluation-outcome/v2");
  // Has to precede the limit message, whose text is formatted from this number.
  most_attempts.set(100);
  bind_stored_columns();
  // Evaluated once, here, so the text is fixed as "limit must be an integer from 1 through 100". A
  // later change of the constant would not reach it.
  limit_error.set(evaluate("f'limit must be an integer from 1 through {MAX_ATTEMPT_READ_LIMIT}'"));
  bind_finalization_tables();
  // Derives from ValueError, so a caller that already catches ValueError catches this as well.
  contract_error.set(ClassBody{
      "AttemptContractError", "Raised when an attempt would be persisted with incomplete evidence."}
                         .make({PyExc_ValueError}));
  // The contract record is bound before bind_threshold_contracts creates instances of it.
  module.bind(persisted_outcome, threshold_contract, threshold_proof);
  bind_rejection_components();
  module.bind(is_coherent_reason_pair);
  bind_failure_reasons();
  bind_threshold_contracts(module);

  module.bind(reason_value, evidence_mapping, finite_evidence_number, has_integrity_marker,
              failed_evaluation_outcome, is_coherent_non_threshold_rejection, reason_part,
              dynamic_threshold_names, normalized_threshold_names, comparison_proves_rejection,
              normalized_threshold_proof, threshold_proofs_agree, threshold_component_proofs,
              supplied_detail_threshold_proofs, coherent_selected_threshold_proofs,
              attempt_rejection_projection, classify_evaluation_outcome, json_ready, json_text,
              graph_identity, validate_expected_columns, normalize_expected_columns,
              resolve_column_labels, resolve_factor_model, inventory_record, build_column_inventory,
              build_matrix_column_inventory, validate_stats_mapping, validate_stats_evidence,
              validate_gate_component, validate_component_gate_set, validate_finalization,
              decode_json, validate_read_limit, parse_read_limit, public_attempt_row,
              attach_attempt_transmissions);
}
