// The genetic search template: breeds generations of expression graphs from those that did well,
// repairs those that nearly did, and evaluates, records and submits its candidates itself.

#include "breeding/breeding.hpp"
#include "breeding/filters.hpp"
#include "breeding/fresh_graphs.hpp"
#include "breeding/generation.hpp"
#include "breeding/offspring.hpp"
#include "breeding/parents.hpp"
#include "evaluation/attempt_ledger.hpp"
#include "evaluation/attempt_records.hpp"
#include "evaluation/batch.hpp"
#include "evaluation/candidate.hpp"
#include "evaluation/evaluation.hpp"
#include "evaluation/payload.hpp"
#include "evaluation/pool_gates.hpp"
#include "evaluation/process_results.hpp"
#include "evaluation/recording.hpp"
#include "evaluation/run_context.hpp"
#include "evaluation/submission.hpp"
#include "evaluation/timing.hpp"
#include "evaluation/worker.hpp"
#include "evaluation/worker_count.hpp"
#include "graphs.hpp"
#include "host/host.hpp"
#include "repair/failures.hpp"
#include "repair/gates.hpp"
#include "repair/near_misses.hpp"
#include "repair/peers.hpp"
#include "repair/priorities.hpp"
#include "repair/repair.hpp"
#include "repair/repaired_graphs.hpp"
#include "run/run.hpp"
#include "run/run_metrics.hpp"
#include "settings.hpp"
#include "template.hpp"
#include "values.hpp"

using namespace host;
using namespace genetic;

namespace {

// Puts the host modules and functions under the names by which the rest of the template finds
// them, such as "_json", "deepcopy" and "_tarnwick". Those names are looked up as text while the
// program runs, so the compiler does not notice when an alias here and its use elsewhere drift
// apart.
void import_names(Module& module) {
  // "json" is bound as "_json", and so on. The alias text is a temporary that lives only until the
  // call is over.
  for (const char* name : {"hashlib", "inspect", "json", "math", "random", "secrets", "sys"})
    module.imports(name, utf8(text("_", name)).data());
  module.imports("time");
  module.imports("types", "_types");
  module.imports_from("copy", "deepcopy");
  module.imports_from("quillmere.config", "search_settings", "_search_settings");
  for (const char* name :
       {"consume_recorded_backtest_timing_payload", "graph_timing_key",
        "validate_backtest_timing_payload", "validate_graph_backtest_timing_payload",
        "validate_process_backtest_timing_payload"})
    module.imports_from("quillmere.simulation.backtest_timing", name);

  constexpr const char* package = "quillmere.search_templates";
  // The globals in genetic.hpp read "_engine" and "_tarnwick", so these aliases have to match
  // them. "_engine" is needed as early as the last line of this function.
  module.imports_from(package, "_engine");
  module.imports_from(package, "tarnwick", "_tarnwick");
  module.imports_from(package, "jorumbel", "_jorumbel");
  module.imports_from(package, "reactions");
  module.imports_from("quillmere.search_templates.eliteness", "score_candidate");
  for (const char* name : {"crossover", "hoist_mutation", "point_mutation", "subtree_mutation"})
    module.imports_from("quillmere.search_templates.kelvadross", name);
  module.imports_from("quillmere.search_templates.halvaric", "_halvaric_graphs");
  // Taken from the engine once, at load. Other engine functions are looked up at each call, but a
  // later replacement of this one in the engine does not reach the template; it has to be made
  // under this module's own name, which repair/gates.cpp reads.
  module.set("_evaluate_threshold_gates", engine.get().attr("evaluate_threshold_gates"_n));
}

void bind_constants(Module& module) {
  // Bound by import_names, which therefore has to run first.
  const Object settings = bound("_search_settings"_n);
  // Each name is the same in the settings and here, so one list serves both for reading and for
  // setting.
  for (const char* name :
       {"DEFAULT_BATCH_SIZE", "DEFAULT_RESTART_THRESHOLD", "DEFAULT_ELITE_FRACTION",
        "DEFAULT_DIVERSITY_WEIGHT", "DEFAULT_PARSIMONY_WEIGHT"})
    module.set(name, settings.attr(to_object(name)));
  module.set("DEFAULT_OPERATOR_RATES", to_dict(settings.attr("DEFAULT_OPERATOR_RATES"_n)));

  // These limits are literals of this module: unlike the defaults above, they do not follow a
  // change in the search settings.
  module.set("DEFAULT_MAX_IMPROVEMENT_DEPTH", 8);
  module.set("DEFAULT_MAX_IMPROVEMENT_CANDIDATES", 96);
  module.set("DEFAULT_MAX_IMPROVEMENT_ROUNDS", 10);
  module.set("DEFAULT_MAX_REACTION_PLANS_PER_SOURCE", 8);
  module.set("DEFAULT_MAX_ACTIONABLE_NEAR_MISS_PARENTS", 8);
  // A text that describes an order and does not bring it about: higher score first, then the lower
  // candidate index, then the canonical graph. If the ordering changes, this text has to be
  // changed with it.
  module.set("TIE_SEMANTICS", "score_desc_then_candidate_index_asc_then_canonical_graph");
  // An unsigned number of 63 bits is at most 2^63 - 1, so it still fits a signed 64-bit integer.
  module.set("_GENERATED_SEED_BITS", 63);
  // A new plain object, identical to nothing but itself. It can mark something as missing even
  // where None would be a real value.
  module.set("_CHILD_PARENT_OPERATION_MISSING", Ref{&PyBaseObject_Type}());
  module.set("_GENETIC_HALVARIC_LOG_CONTEXT",
             make_dict("template"_k = "genetic", "stage"_k = "fresh_candidates",
                       "generator"_k = "halvaric_graphs"));
  module.set("_GENETIC_REACTION_LOG_CONTEXT",
             make_dict("template"_k = "genetic", "stage"_k = "jorumbel",
                       "generator"_k = "safe_reaction_rotations"));
}

// Names the groups into which failure reasons fall. The repair code finds the groups by these
// names and tests reasons for membership, so the spelling of a reason has to be the one that is
// recorded in a result's failures. A reason may belong to several groups: "sharpe_min" is
// repairable, a minimum and a Sharpe reason at once.
void bind_failure_reasons(Module& module) {
  // A tuple of one, so that it can be iterated and searched like the longer groups.
  module.set("_SEARCH_TERMINAL_IMPROVEMENT_REASONS", make_tuple("fork_unavailable"));
  module.set("_EXHAUSTED_NEAR_MISS_IMPROVEMENT_REASONS",
             make_tuple("duplicate", "max_improvement_candidates", "max_improvement_depth",
                        "max_improvement_rounds", "no_improvement"));
  // Read in C++ as repairable_reasons. has_reaction_failure looks for these reasons, and
  // expanded_threshold_failures drops a failure whose reason is not among them, so a new
  // repairable reason has no effect until it stands here.
  module.set(
      "_REACTION_FAILURE_REASONS",
      make_tuple("turnover_max", "turnover_exceeded", "max_weight_max", "max_weight_exceeded",
                 "delta_exposure_max", "delta_exposure_exceeded", "abs_weight_sum_mean_below_min",
                 "sharpe_min", "gross_returns_sharpe_below_min"));
  // The repairable reasons without the two about Sharpe: these seven and the two of
  // _SHARPE_REACTION_FAILURE_REASONS make up the nine above. A reason added to one group usually
  // has to be considered for the others.
  module.set("_CLOSE_CONSTRAINT_REPAIR_FAILURE_REASONS",
             make_frozen_set("turnover_max", "turnover_exceeded", "max_weight_max",
                             "max_weight_exceeded", "delta_exposure_max", "delta_exposure_exceeded",
                             "abs_weight_sum_mean_below_min"));
  // Neither of these is a repairable reason, so a result that failed only here is an actionable
  // near miss without having a reaction failure.
  module.set("_GATE_NEAR_MISS_FAILURE_REASONS",
             make_frozen_set("correlation_exceeded", "pnl_mi_below_threshold"));
  // Tells failure_violation which way to measure: for these the value has to reach the threshold,
  // for other reasons it must not exceed it. A Sharpe of 0.5 against a minimum of 1.0 is a
  // violation of 0.5; were "sharpe_min" left out, the difference would be -0.5 and count as no
  // violation.
  module.set("_MINIMUM_FAILURE_REASONS",
             make_frozen_set("sharpe_min", "gross_returns_sharpe_below_min",
                             "abs_weight_sum_mean_below_min", "pnl_mi_below_threshold"));
  // The Sharpe functions of repair/gates.cpp go through these in reverse alphabetical order, so
  // the spelling of a new reason decides when its threshold is considered.
  module.set("_SHARPE_REACTION_FAILURE_REASONS",
             make_frozen_set("sharpe_min", "gross_returns_sharpe_below_min"));
}

}  // namespace

// Fills the module as it loads, from top to bottom. Imports come first, since the constants are
// read from them; then functions and classes are bound, then the default template is made, and
// last the class of the module is exchanged. A line that uses bound needs its name to have been
// set by an earlier one.
HOST_MODULE(genetic, "Genetic search template.") {
  module.documentation_shows_signatures();
  import_names(module);
  // No names are given to bind: a Function carries its host name and signature in its text, as
  // "_structural_key(graph)" does. That text, not the C++ name, is what bound has to ask for.
  module.bind(build_attempt_column_inventory, attempt_json_ready, not_evaluated_verdict);
  bind_constants(module);
  bind_failure_reasons(module);

  // Settings and values.
  module.bind(plain_graph_data, positive_int, optional_nonnegative_int, freeze_graph_data,
              thaw_graph_data, plain_initial_candidates, positive_float, optional_nonnegative_float,
              nonnegative_float, operator_rates, managed_rng_state, generate_run_seed,
              rng_from_state, number, optional_correlation, evaluation_exception_failure);

  // Evaluating and submitting.
  module.bind(candidate_exception_result, candidate_tarnwick_error_result, tarnwick_error_results,
              tarnwick_error_is_search_fatal, derive_candidate_failure, simulate_candidate);
  module.bind(candidate_stats_payload, context_era_config, positive_int_or_none, context_market_id,
              context_era_number, ensure_payload_market_era);
  module.bind(submission_mi_failure_detail, block_candidate_submission, set_candidate_mi_tracking,
              set_candidate_correlation_tracking, mark_candidate_pool_metrics_pending,
              clear_candidate_pool_metrics_pending, refresh_candidate_submission_pool_metrics);
  module.bind(validated_process_backtest_timing, consumed_process_backtest_timing,
              process_backtest_timing, validated_graph_process_backtest_timing,
              validated_graph_backtest_timing, graph_bound_process_backtest_timing,
              candidate_backtest_timing_payload);
  module.bind(ensure_candidate_submission_payload, candidate_eval_id, candidate_rejection_reason);
  module.bind(record_candidate_result_in_parent, record_candidate_results_in_parent,
              submit_candidate, submit_submittable_candidates, rank_submittable_candidates);

  // Comparing graphs and breeding.
  module.bind(structural_key, canonical_graph_string, deduplicate_graphs, run_deduplicated_batch);
  module.bind(candidate_eliteness, graph_node_names, graph_similarity, selected_redundancy,
              diversity_adjusted_parent_score, diverse_parent_pool);
  module.bind(graph_within_max_depth, candidate_item_within_max_depth, graph_passes_validator,
              candidate_item_passes_validator, reaction_improvement_within_graph_max_depth,
              lineage_candidate_item, context_max_depth);
  module.bind(compose_next_batch, fresh_random_candidates);
  // A second name for the function bound just above. It keeps the original within reach if
  // "_fresh_random_candidates" is later set to something else, and it has to follow the bind that
  // creates the first name.
  module.set("_DEFAULT_FRESH_RANDOM_CANDIDATES", bound("_fresh_random_candidates"_n));
  module.bind(fresh_random_candidates_for_rng, graph_validator);

  // Judging and repairing: the rotations that a repair may use.
  module.bind(safe_reaction_rotations, safe_reaction_rotation_names);

  // Breeding from elite parents.
  module.bind(data_graph_child_count, restore_elite_root_node, choose_operator,
              weighted_parent_index, elite_derived_graph, candidate_batch);

  // Judging and repairing.
  module.bind(has_reaction_failure, has_gate_near_miss_failure, has_actionable_near_miss_failure,
              field_value, context_thresholds, stats_gate_metrics_for_result,
              expanded_threshold_failures, with_expanded_reaction_failures, failure_metric_pair,
              sharpe_reaction_value, sharpe_reaction_metric_pair,
              is_negative_sharpe_reaction_candidate);
  module.bind(improvement_terminal_ends_search, improvement_terminal_exhausts_near_misses,
              improvement_depth, derive_reaction_improvements, derive_reaction_improvement,
              candidate_quality, reaction_priority_key, reaction_repair_priority_key);
  module.bind(graph_feature_names);
  module.set("_NON_NUMERIC_REPAIR_PEER_ROOT_FAMILIES", make_frozen_set("comparison"));
  module.bind(graph_root_family, numeric_repair_peer_key, peer_feature_overlap_key,
              has_failure_reason, delta_exposure_peer_value, delta_exposure_peer_repair_key,
              max_weight_peer_value, max_weight_peer_repair_key, reaction_peer_graphs);
  module.bind(failure_violation, failure_progress_key, is_improved_result, failure_signature,
              actionable_near_miss_key, select_actionable_near_miss_parents);
  module.bind(improvement_source_pool, annotate_candidate_results, elapsed_candidate_seconds,
              derive_improvement_batch);

  // Evaluating and submitting: in worker processes.
  module.bind(child_safe_record, forbid_child_parent_operation, signal_child_backtest_boundary,
              replace_child_parent_operation, restore_child_parent_operation);
  // Classes come from factories that run once, here, and are set under an explicit name, where
  // functions go through bind.
  module.set("_ChildSyncSnapshot", make_child_sync_snapshot_class());
  module.bind(prefetch_found_pnl_files, process_simulate_candidate,
              candidate_result_from_process_result);
  module.bind(context_optional_int, context_worker_memory_limit_bytes,
              parallel_evaluation_requested_jobs, parallel_evaluation_worker_resolution,
              log_parallel_evaluation_worker_resolution, parallel_evaluation_workers,
              parent_prefetch_chunk_size);
  module.bind(create_process_attempt, process_attempt_blocker, process_attempt_evidence,
              finalize_process_failure_attempt);
  module.set("_ProcessAttemptLedger", make_attempt_ledger_class());
  module.bind(record_process_candidate_result_in_parent, write_parent_tarnwick_attempt_marker,
              evaluate_candidate_batch);

  // The run.
  module.bind(callable_accepts_keyword, record_search_run_metrics, run_genetic_search);

  // The template.
  module.set("_GeneticTemplate", make_template_class());
  module.bind(with_config);
  module.set("_DefaultGeneticTemplate", make_default_template_class());
  // Calls the class set on the line before, without arguments. This one instance is made at load
  // and shared by whoever reads the name.
  module.set("_default_genetic_template", bound("_DefaultGeneticTemplate"_n)());
  module.bind(default_search);
  // The mark is put on the object bound as "genetic", so that name has to exist by now. Whoever
  // binds another object under it later has to set the mark again.
  bound("genetic"_n).set_attr("_quillmere_manages_evaluation"_n, true);

  // From here on the module itself can be called.
  module.set("_CallableGeneticModule", make_callable_module_class());
  // Python looks for "__call__" on the type of an object, so a function of that name in the module
  // would not make the module callable. Its class is exchanged instead, which Python permits for
  // modules when the new class derives from the module type. The module is fetched from
  // sys.modules by its own name, so it has to be registered there before this line runs.
  bound("_sys"_n)
      .attr("modules"_n)
      .item(bound("__name__"_n))
      .set_attr("__class__"_n, bound("_CallableGeneticModule"_n));
}
