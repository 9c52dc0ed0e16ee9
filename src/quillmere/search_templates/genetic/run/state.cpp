/*
 * Evaluates batches for a run and keeps its books: records are stored and submitted, candidates
 * and failures are counted, and the metrics are reported. An evaluation error takes one of two
 * ways: a fatal one is counted and reported here and then thrown on, any other becomes a list of
 * failed results that take_in counts later. Either way a failure is counted once.
 */
#include "run/state.hpp"

#include "evaluation/evaluation.hpp"
#include "repair/repair.hpp"
#include "run/run_metrics.hpp"

namespace genetic {

namespace {

bool is_priority_failure(Ref reason) {
  return reason.equals(tarnwick.get().attr("TERMINAL_PROCESS_PRIORITY_FAILED"_n));
}

// Counts what failed with a batch, and tells why.
Object count_failures(Run& run, Ref error) {
  const Object given = error.attr_or("terminal_reason"_n, None);
  // An empty or missing reason becomes "worker_failed".
  const Object reason = given.truth() ? to_text(given) : Object{"worker_failed"_n};
  // A process priority failure leaves the count as it is; an error without a failure count of its
  // own adds 1.
  if (!is_priority_failure(reason))
    run.failure_count += to_integer(to_int(error.attr_or("failure_count"_n, to_object(1))));
  return reason;
}

}  // namespace

void record_run_metrics(Run& run, Ref terminal_reason) {
  // Set before the recorder is called, so even if that throws, the run counts as reported.
  run.metrics_recorded = true;
  // The generated graphs are a sum: 40 candidates and 10 duplicates give 50, of which 40 are
  // unique.
  record_search_run_metrics(
      {run.context, run.config, "process_count"_k = run.process_count,
       "candidate_count"_k = run.candidate_count,
       "generated_graph_count"_k = run.candidate_count + run.duplicate_graph_count,
       "unique_graph_count"_k = run.candidate_count,
       "duplicate_graph_count"_k = run.duplicate_graph_count,
       "improvement_round_count"_k = run.improvement_round_count,
       "terminal_reason"_k = terminal_reason, "failure_count"_k = run.failure_count,
       "elapsed_simulation_seconds"_k = run.elapsed_simulation_seconds});
}

Evaluated evaluate(Run& run, Ref graphs) {
  try {
    return {evaluate_candidate_batch(
        run.context, graphs,
        "process_timeout_seconds"_k = run.config.attr("_process_timeout_seconds"_n))};
  } catch (const Error&) {
    const Caught error;
    // Other errors pass through uncounted and unreported.
    if (!error.is(tarnwick.get().attr("ProcessEvaluationError"_n))) error.rethrow();
    if (tarnwick_error_is_search_fatal(error.value())) {
      const Object reason = count_failures(run, error.value());
      // The rethrow below skips the closing report in run_genetic_search, so the metrics have to
      // go out now.
      if (!is_priority_failure(reason)) record_run_metrics(run, reason);
      error.rethrow();
    }
    return {tarnwick_error_results(graphs, error.value()), error.value()};
  }
}

void keep(const Run& run, Ref results) {
  const Uninterrupted keeping{patience};  // what is on record as passed has to be queued
  record_candidate_results_in_parent(run.context, results);
  submit_submittable_candidates(run.context, results);
}

void take_in(Run& run, const Evaluated& evaluated) {
  keep(run, evaluated.results);
  // Records of a failed batch count as candidates too.
  run.candidate_count += evaluated.results.size();
  if (evaluated.error) count_failures(run, evaluated.error);
}

}  // namespace genetic
