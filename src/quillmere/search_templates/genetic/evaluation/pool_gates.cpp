/*
 * Measures a passing candidate against the pool it is meant for and writes the outcome into the
 * candidate, its tracking dictionary and its payload. refresh_candidate_submission_pool_metrics
 * drives this: it clears the old figures, checks that a measurement is possible, lets the engine
 * compute mutual information and correlation, and records the verdicts. There are three outcomes:
 * both gates pass, one blocks the candidate, or the metrics stay pending for a later try. Pending
 * leaves "passes" alone, while blocking sets it to false, and nothing here sets it back.
 */
#include "evaluation/pool_gates.hpp"

#include "evaluation/payload.hpp"
#include "evaluation/run_context.hpp"
#include "graph.hpp"
#include "repair/repair.hpp"
#include "result.hpp"
#include "values.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

// A function that the engine may lack; None then.
Object optional_function(Ref name) {
  // An attribute that exists but cannot be called counts as missing too.
  const Object function = engine.get().attr_or(name, None);
  return is_callable(function) ? function : Object{None};
}

// For functions without which no honest evidence can be given: their absence raises RuntimeError
// rather than leading to a made-up value.
Object required_function(Ref name, const char* complaint) {
  const Object function = optional_function(name);
  if (function.is_none()) raise(PyExc_RuntimeError, complaint);
  return function;
}

Object pool_name(Ref context) { return context.attr_or("_signal_pool_name"_n, None); }

// setdefault returns the dictionary that is stored in the candidate, so what callers write to it
// lands in the result itself.
Object tracking_of(Ref candidate) {
  return candidate.call("setdefault"_n, "tracking_metric_kwargs"_n, make_dict());
}

// The default of None makes removing an absent key harmless, so callers need not look first.
void remove(Ref map, Ref key) { map.call("pop"_n, key, None); }

// Whether a failure was one of the pool metrics, which a new measurement makes void.
bool is_pool_metric_reason(Ref reason) {
  // Must cover the reasons as they appear in the tracking dictionary. "pnl_mi" is among them
  // because block_candidate_submission writes that there for "pnl_mi_below_threshold"; a pool
  // reason not listed here would outlive the measurement that disproves it.
  for (const char* known :
       {"pnl_mi", "pnl_mi_below_threshold", "correlation_exceeded", "missing_is_pnl_mi",
        "missing_is_correlation", "agent_pool_pnl_sync_missing"})
    if (is_text(reason, known)) return true;
  return false;
}

// A reason from elsewhere stays, together with its detail, since a new pool measurement says
// nothing about it.
void remove_pool_metric_failure(Ref tracking) {
  if (!is_pool_metric_reason(tracking.item_or("failure_reason"_n, None))) return;
  remove(tracking, "failure_reason"_n);
  remove(tracking, "failure_detail"_n);
}

// Does not compare the value with the threshold; the caller must know that the gate passed. The
// threshold is there for the record and may be None.
Object passed_verdict(Ref value, Ref threshold) {
  const Object gate_verdict = optional_function("_gate_verdict"_n);
  if (!gate_verdict.is_none())
    return gate_verdict(true, "value"_k = value, "threshold"_k = threshold);
  return make_dict("passed"_k = true, "reason"_k = None, "value"_k = value,
                   "threshold"_k = threshold);
}

// Tries the engine's special function, then its general one, then a plain dictionary, which has no
// room for the detail.
Object failed_verdict(Ref reason, Ref detail) {
  const Object failed_gate_verdict = optional_function("_failed_gate_verdict"_n);
  if (!failed_gate_verdict.is_none()) {
    // Value and threshold can be lifted out of a map only; any other detail is passed on whole.
    if (!is_map(detail)) return failed_gate_verdict(reason, "detail"_k = detail);
    return failed_gate_verdict({reason, "detail"_k = detail,
                                "value"_k = detail.item_or("value"_n, None),
                                "threshold"_k = detail.item_or("threshold"_n, None)});
  }
  const Object gate_verdict = optional_function("_gate_verdict"_n);
  if (!gate_verdict.is_none()) return gate_verdict(false, reason, "detail"_k = detail);
  return make_dict("passed"_k = false, "reason"_k = reason);
}

}  // namespace

// Raises when the engine lacks either function, unlike the tracking below, which makes do without
// a threshold. The operator "<" names the condition that failed: with a threshold of 0.2, a score
// of 0.1 is blocked because 0.1 < 0.2.
Function<Object(Ref, Ref)> submission_mi_failure_detail{"_submission_mi_failure_detail(ctx, score)",
                                                        [](Ref context, Ref score) {
  const Object find_threshold = required_function(
      "_submission_mi_threshold_and_pool"_n, "genetic search requires canonical PnL-MI thresholds");
  const Object era = context_era_config(context);
  const Object pool_of_run = pool_name(context);
  const auto [threshold, pool] =
      unpacked<2>(find_threshold(era, pool_of_run, context_thresholds(context)));
  return required_function("_recorded_failure_detail"_n,
                           "genetic search requires canonical failure evidence")(
      "pnl_mi_below_threshold", "is_pnl_mi", score, threshold, "gate"_k = "is_pnl_mi_threshold",
      "operator"_k = "<", "category"_k = "quality");
}};

// Turns a passing candidate into a failed one. The reason goes into the failures, the tracking
// dictionary, one gate's verdict and the blocked reason, since each has readers of its own.
Function<void(Ref, Ref, Ref)> block_candidate_submission{
    "_block_candidate_submission(candidate, reason, detail=None)",
    [](Ref candidate, Ref reason, Ref detail) {
  candidate.set_item("passes"_n, false);
  // Earlier failures are kept; the same reason given again replaces its entry.
  candidate.call("setdefault"_n, "failures"_n, make_dict())
      .set_item(reason, short_failure_item(reason, detail));

  const Object tracking = tracking_of(candidate);
  // The tracking dictionary uses the shorter "pnl_mi" for this one reason, while the failures and
  // the blocked reason keep the long form.
  tracking.set_item("failure_reason"_n,
                    is_text(reason, "pnl_mi_below_threshold") ? "pnl_mi"_n : reason);
  // Without a new detail the old one has to go, or it would appear to explain the new reason.
  if (detail.is_none())
    remove(tracking, "failure_detail"_n);
  else
    tracking.set_item("failure_detail"_n, detail);
  // Every reason other than "correlation_exceeded" is booked against the mutual information gate.
  tracking.set_item(
      is_text(reason, "correlation_exceeded") ? "correlation_verdict"_n : "mi_verdict"_n,
      failed_verdict(reason, detail));
  candidate.set_item("_submission_blocked_reason"_n, reason);
}};

// To be called once the score is known to have passed, because the verdict written is a passed one
// whatever the score.
Function<void(Ref, Ref, Ref)> set_candidate_mi_tracking{
    "_set_candidate_mi_tracking(ctx, candidate, score)", [](Ref context, Ref candidate, Ref score) {
  const Object tracking = tracking_of(candidate);
  tracking.set_item("is_pnl_mi"_n, score);
  tracking.set_item("agent_is_pnl_mi"_n, score);

  const Object find_threshold = optional_function("_submission_mi_threshold_and_pool"_n);
  const Object era = context_era_config(context);
  const Object pool_of_run = pool_name(context);
  Object threshold = None;
  // The threshold is an extra here. Without the function, an era or a pool name, or when the
  // lookup fails, it stays None and the verdict is still written.
  if (!find_threshold.is_none() && !era.is_none() && pool_of_run.truth())
    threshold = if_it_works([&] {
      return unpacked<2>(find_threshold(era, pool_of_run, context_thresholds(context)))[0];
    }).value_or(None);
  tracking.set_item("mi_verdict"_n, passed_verdict(score, threshold));
}};

Function<void(Ref, Ref, Ref)> set_candidate_correlation_tracking{
    "_set_candidate_correlation_tracking(ctx, candidate, correlation)",
    [](Ref context, Ref candidate, Ref correlation) {
  const Object tracking = tracking_of(candidate);
  tracking.set_item("is_correlation"_n, correlation);
  // A missing function leaves the threshold None, but an error from the lookup goes on to the
  // caller, unlike in set_candidate_mi_tracking.
  const Object find_threshold = optional_function("_submission_correlation_threshold_and_pool"_n);
  Object threshold = None;
  if (!find_threshold.is_none())
    threshold = unpacked<2>(find_threshold({context_era_config(context), pool_name(context)}))[0];
  tracking.set_item("correlation_verdict"_n, passed_verdict(correlation, threshold));
}};

// Leaves "passes" as it is, so the candidate can be measured again later. The pending reason is
// put on the payload as well, because the payload is what gets handed on.
Function<void(Ref, Ref, Ref)> mark_candidate_pool_metrics_pending{
    "_mark_candidate_pool_metrics_pending(candidate, payload, detail)",
    [](Ref candidate, Ref payload, Ref detail) {
  candidate.set_item("_submission_pending_reason"_n, "pool_metrics_refresh_required"_n);
  // Pending and blocked exclude each other, so an earlier block reason is taken back, and so is a
  // pool failure in the tracking dictionary.
  remove(candidate, "_submission_blocked_reason"_n);
  payload.set_item("_submission_pending_reason"_n, "pool_metrics_refresh_required"_n);
  const Object tracking = tracking_of(candidate);
  remove_pool_metric_failure(tracking);
  tracking.set_item("pool_metrics_pending"_n, true);
  tracking.set_item("pool_metrics_pending_detail"_n, to_text(detail));
}};

// Has to run before a new verdict is written: it also removes a tracked pool failure, and would
// wipe out the reason that block_candidate_submission had just set.
Function<void(Ref, Ref)> clear_candidate_pool_metrics_pending{
    "_clear_candidate_pool_metrics_pending(candidate, payload)", [](Ref candidate, Ref payload) {
  remove(candidate, "_submission_pending_reason"_n);
  remove(payload, "_submission_pending_reason"_n);
  const Object tracking = tracking_of(candidate);
  remove(tracking, "pool_metrics_pending"_n);
  remove(tracking, "pool_metrics_pending_detail"_n);
  remove_pool_metric_failure(tracking);
}};

namespace {

// What the context and the engine say of the pool that a candidate is meant for.
struct Pool {
  // The backtester and the era may be None and the name empty; the refresh checks all three before
  // anything is measured.
  Object backtester;
  Object era;
  Object name;
};

// The stats that the pool metrics are computed from: those of the evaluation, or of a new backtest
// where the pool needs a series that they lack.
Object stats_for_pool(Ref context, Ref candidate, const Pool& pool) {
  const Object functions = engine.get();
  const Object stats = candidate.item_or("stats"_n, None);
  // When this answers no, the evaluation's own stats are enough and no series is looked for.
  if (!functions.call("_selected_pool_has_synced_found_signal_ids"_n, pool.era, pool.name).truth())
    return stats;
  // Used as a test: the matrix itself is dropped, and a ValueError means that the stats lack what
  // the pool needs. Other errors are not caught here.
  const bool is_complete = attempt({PyExc_ValueError}, [&] {
    return functions.call("_normalize_required_pool_pnl_matrix"_n, stats, pool.era, pool.name);
  }).has_value();
  // Without a way to run a backtest the incomplete stats are returned, and it is left to the
  // metric functions to say that they cannot use them.
  if (is_complete || !is_callable(pool.backtester.attr_or("run_backtest"_n, None))) return stats;

  // The metaparameters of the evaluation come first, so that the new backtest matches it. Failing
  // those, they are derived from the general ones for this pool.
  Object metaparameters = context.attr_or("_evaluation_metaparameters"_n, None);
  if (metaparameters.is_none()) {
    const Object given = context.attr_or("_metaparameters"_n, None);
    metaparameters = functions.call("_evaluation_metaparameters_for_pool"_n, pool.name,
                                    given.truth() ? given : make_dict());
  }
  // The return series is requested explicitly, as it is the reason for running the backtest again.
  return functions.call("_call_backtester_with_transform_context"_n,
                        {pool.backtester, "run_backtest", candidate.item_or("graph"_n, None),
                         metaparameters, context.attr_or("_named_universe"_n, None),
                         "extra_kwargs"_k = make_dict("return_series"_k = true)});
}

// Whether the value passes is the engine's answer, taken over as it is and not worked out from a
// threshold here.
struct Metric {
  Object value;
  bool passes;
};

struct PoolMetrics {
  Metric mutual_information;
  Metric correlation;
};

// Both metrics; or nothing when one cannot be computed yet, with the candidate marked.
std::optional<PoolMetrics> measure(Ref context, Ref candidate, Ref payload, const Pool& pool) {
  const Object functions = engine.get();
  // Stands outside the try block, so an error from preparing the stats goes to the caller and does
  // not mark the candidate as pending.
  const Object stats = stats_for_pool(context, candidate, pool);
  const auto read = [](Ref answer) {
    const auto [value, passes] = unpacked<2>(answer);
    return Metric{value, passes.truth()};
  };
  try {
    const Metric mutual_information =
        read(functions.call("_submission_pnl_mi_from_backtest_or_compute"_n, pool.backtester, stats,
                            pool.era, pool.name, context_thresholds(context)));
    const Metric correlation =
        read(functions.call("_submission_correlation_from_backtest_or_compute"_n, pool.backtester,
                            stats, pool.era, pool.name));
    return PoolMetrics{mutual_information, correlation};
  } catch (const Error&) {
    const Caught error;
    // These two errors mean that the metrics cannot be had yet, which is no fault of the
    // candidate. Anything else is a real failure and is thrown on.
    if (!error.is(functions.attr("AgentPoolPnlSyncMissingError"_n)) &&
        !error.is(functions.attr("PoolMetricNotYetComputableError"_n)))
      error.rethrow();
    mark_candidate_pool_metrics_pending(candidate, payload, error.value());
    return std::nullopt;
  }
}

// The counterpart of submission_mi_failure_detail with the comparison reversed: a correlation of
// 0.8 fails a threshold of 0.7 because 0.8 > 0.7.
Object correlation_failure_detail(const Pool& pool, Ref correlation) {
  const Object functions = engine.get();
  const auto [threshold, pool_of_threshold] = unpacked<2>(
      functions.call("_submission_correlation_threshold_and_pool"_n, pool.era, pool.name));
  return functions.call("_recorded_failure_detail"_n, "correlation_exceeded", "correlation",
                        correlation, threshold, "gate"_k = "is_correlation_threshold",
                        "operator"_k = ">", "category"_k = "quality");
}

}  // namespace

// The steps depend on their order: old figures go first, then come the checks, the measurement,
// the clearing of the pending marks and last the verdicts.
Function<void(Ref, Ref, Ref)> refresh_candidate_submission_pool_metrics{
    "_refresh_candidate_submission_pool_metrics(ctx, candidate, payload)",
    [](Ref context, Ref candidate, Ref payload) {
  const Pool pool{context.attr_or("_backtester"_n, None), context_era_config(context),
                  pool_name(context)};
  Object stats_payload = payload.item_or("is_stats"_n, None);
  if (!is_map(stats_payload)) {
    // The figures are written into this map below, so a payload without one gets it now.
    stats_payload = candidate_stats_payload(context, candidate);
    payload.set_item("is_stats"_n, stats_payload);
  }
  // Old figures are removed before the first early return. A candidate left pending would
  // otherwise carry numbers and verdicts from an earlier measurement as if they were current.
  remove(payload, "is_pnl_mi"_n);
  remove(stats_payload, "correlation"_n);
  const Object tracking = tracking_of(candidate);
  for (const Ref metric : {"is_pnl_mi"_n, "agent_is_pnl_mi"_n, "is_correlation"_n})
    remove(tracking, metric);
  tracking.set_item("mi_verdict"_n, not_evaluated_verdict());
  tracking.set_item("correlation_verdict"_n, not_evaluated_verdict());

  const auto wait_for = [&](Ref reason) {
    mark_candidate_pool_metrics_pending(candidate, payload, reason);
  };
  // Each of these is needed for computing the metrics; without them the candidate waits instead of
  // failing.
  if (pool.backtester.is_none() || pool.era.is_none() || !pool.name.truth())
    return wait_for("pool metric computation context is unavailable"_n);
  // Without a confirmed membership the metrics might be measured against an incomplete pool, so
  // this too leads to waiting.
  if (!engine.get()
           .call("_refresh_submission_manifest_membership"_n, pool.era, pool.name,
                 context.attr_or("_sync_mgr"_n, None))
           .truth())
    return wait_for("found signal membership is not confirmed"_n);
  const auto metrics = measure(context, candidate, payload, pool);
  // measure has already marked the candidate as pending, with the error as the detail.
  if (!metrics) return;

  const auto& [mutual_information, correlation] = *metrics;
  // Both values are recorded before either verdict, so a blocked candidate still shows what was
  // measured.
  payload.set_item("is_pnl_mi"_n, mutual_information.value);
  stats_payload.set_item("correlation"_n, correlation.value);
  tracking.set_item("is_pnl_mi"_n, mutual_information.value);
  tracking.set_item("agent_is_pnl_mi"_n, mutual_information.value);
  tracking.set_item("is_correlation"_n, correlation.value);
  clear_candidate_pool_metrics_pending(candidate, payload);

  // Mutual information is judged first. If both gates fail, that is the one reason given, and the
  // correlation verdict stays at not evaluated although its value is recorded.
  if (!mutual_information.passes) {
    // A correlation that passed is noted as such even though the candidate is about to be blocked.
    if (correlation.passes)
      set_candidate_correlation_tracking(context, candidate, correlation.value);
    block_candidate_submission(candidate, "pnl_mi_below_threshold"_n,
                               submission_mi_failure_detail(context, mutual_information.value));
    return;
  }
  set_candidate_mi_tracking(context, candidate, mutual_information.value);
  if (!correlation.passes) {
    block_candidate_submission(candidate, "correlation_exceeded"_n,
                               correlation_failure_detail(pool, correlation.value));
    return;
  }
  // Reached when both gates passed; "passes" is left as it was.
  set_candidate_correlation_tracking(context, candidate, correlation.value);
}};

}  // namespace genetic
