/*
 * Writes evaluated candidates through the context's record operation and marks those that were
 * written. For one candidate the order is fixed: settle the timing, activate an attempt that
 * exists already, refresh the pool gates, then write, then mark. The mark and the evaluation id
 * are stored on the candidate itself, where submission looks for the mark before it queues
 * anything. The batch form stops with an error at the first candidate that could not be written.
 */
#include "evaluation/recording.hpp"

#include "evaluation/candidate.hpp"
#include "evaluation/evaluation.hpp"
#include "evaluation/payload.hpp"
#include "evaluation/timing.hpp"
#include "graph.hpp"
#include "result.hpp"
#include "values.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

// The timing of a completed backtest, from the result or, if it ran in this process, from there.
Object timing_of(Ref context, Ref candidate) {
  const Object payload = candidate.item_or("submission_payload"_n, None);
  const bool from_worker =
      candidate.contains("worker_pid"_n) || candidate.contains("process_attempt"_n);
  const bool has_timing = !timing_places(candidate).empty();
  // A backtest that ran in a worker left its timing there, so asking this process for it would not
  // help. A passing candidate must therefore carry its timing; a failed one is recorded with None.
  if (from_worker && !has_timing) {
    if (passes(candidate))
      raise(PyExc_RuntimeError, "genetic candidate is missing serialized backtest timing");
    return None;
  }
  if (has_timing)
    return candidate_backtest_timing_payload(context, candidate,
                                             "require_process_identity"_k = from_worker);
  return consumed_process_backtest_timing(candidate.item_or("graph"_n, None),
                                          is_map(payload) ? None : Ref{payload});
}

bool says_it_succeeded(Ref record) { return entry_of(record, "recording_succeeded"_n).truth(); }

}  // namespace

Function<bool(Ref, Ref)> record_candidate_result_in_parent{
    "_record_candidate_result_in_parent(ctx, candidate)", [](Ref context, Ref candidate) {
  const auto read = [candidate](Ref key) { return candidate.item_or(key, None); };
  // A second call for a marked candidate reports success without writing again, so a batch can be
  // repeated after a failure part of the way through.
  if (read("_parent_recorded"_n).truth()) return true;

  Object timing = None;
  if (passes(candidate) || has_completed_backtest(read("attempt_evidence"_n))) {
    // Put on the candidate before the submission payload is ensured below, so the candidate
    // already carries the timing at that point.
    timing = timing_of(context, candidate);
    candidate.set_item("backtest_timing"_n, timing);
  }
  const Object attempt_id = read("source_attempt_id"_n);
  if (!attempt_id.is_none())
    context.call("_activate_existing_attempt"_n, attempt_id, read("attempt_evidence"_n));

  const Object safe_record = context.attr("_safe_record"_n);
  if (passes(candidate))
    ensure_candidate_submission_payload(context, candidate, "refresh_pool_metrics"_k = true);
  // Read again rather than kept from above: a candidate that passed before the refresh and is
  // blocked by it gets recorded as rejected, with a reason.
  const bool passed = passes(candidate);  // the pool gates may have blocked it
  const Object reason = passed ? Object{None} : candidate_rejection_reason(candidate);
  const Object tracking = read("tracking_metric_kwargs"_n);
  // Held to the end of the function, so that the write and the mark belong together. A break
  // between them would leave a written result unmarked, and the next call would write it twice.
  const Uninterrupted recording{patience};
  const Object eval_id =
      safe_record({read("graph"_n), passed, "rejection_reason"_k = reason,
                   "stats"_k = read("stats"_n), "per_column_stats"_k = read("per_column_stats"_n),
                   "expression_elapsed_seconds"_k = read("elapsed_simulation_seconds"_n),
                   "backtest_timing"_k = timing,
                   "tracking_metric_kwargs"_k = tracking.truth() ? tracking : make_dict()});
  const Object last_record = context.attr_or("_last_evaluation_record"_n, None);
  // A missing id alone is no failure: if the context's last record says that recording succeeded,
  // the candidate is marked too, but gets no eval_id.
  if (eval_id.is_none() && !says_it_succeeded(last_record)) return false;

  candidate.set_item("_parent_recorded"_n, true);
  if (!eval_id.is_none()) {
    candidate.set_item("eval_id"_n, eval_id);
    const Object payload = read("submission_payload"_n);
    if (is_map(payload)) payload.set_item("eval_id"_n, eval_id);
  }
  return true;
}};

Function<void(Ref, Ref)> record_candidate_results_in_parent{
    "_record_candidate_results_in_parent(ctx, candidates)", [](Ref context, Ref candidates) {
  for (const Object& candidate : iterate(candidates))
    if (!record_candidate_result_in_parent(context, candidate))
      raise(PyExc_RuntimeError, "genetic candidate parent evaluation persistence failed");
}};

}  // namespace genetic
