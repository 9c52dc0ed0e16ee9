/*
 * Runs the context's evaluator on a graph and folds what comes back, or what was raised, into one
 * result dictionary of a fixed shape. simulate_candidate is the entry; an evaluation that raises
 * goes to candidate_exception_result instead. Both settle the reason for a failure through
 * derive_candidate_failure and end in make_result, so that readers find the same keys either way.
 * State is shared through the context, whose last evaluation record is read after a failure, and
 * through the tracking dictionary, which is filled in along the way and ends up in the result.
 */
#include "evaluation/candidate.hpp"

#include "evaluation/timing.hpp"
#include "graph.hpp"
#include "graphs.hpp"
#include "result.hpp"
#include "values.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

// The value, or an empty container of this type in place of a false one.
Object or_empty(Object value, PyTypeObject* type) { return value.truth() ? value : Ref{type}(); }

// What both kinds of results have in common, in the order in which a result is read.
struct Parts {
  Ref graph;
  Ref record;
  // None where the evaluation left no stats; make_result then falls back on its defaults.
  Ref stats;
  bool passes;
  Ref failures;
  // None for a failed evaluation, and the result then has no eval_id either.
  Ref payload;
  Ref attempt_evidence;
  Ref tracking;
};

// Takes the headline numbers from the stats, each with a fallback. Stats with a sharpe of 1.5 and
// no quality_score give 1.5 for both; stats of None have neither attribute and give 0.0 for both.
Object make_result(const Parts& parts) {
  const Object given_sharpe = parts.stats.attr_or("sharpe"_n, to_object(0.0));
  const Object sharpe = number(given_sharpe);
  const Object quality = number(parts.stats.attr_or("quality_score"_n, given_sharpe));
  const Object correlation = optional_correlation(parts.stats.attr_or("correlation"_n, None));
  return make_dict(
      {"graph"_k = parts.graph, "stats"_k = parts.stats, "passes"_k = parts.passes,
       "failures"_k = parts.failures,
       "eval_id"_k = parts.payload.is_none() ? None : parts.payload.item_or("eval_id"_n, None),
       "submission_payload"_k = parts.payload, "attempt_evidence"_k = parts.attempt_evidence,
       "per_column_stats"_k = parts.record.item_or("per_column_stats"_n, None),
       "tracking_metric_kwargs"_k = parts.tracking, "sharpe"_k = sharpe,
       "quality_score"_k = quality, "correlation"_k = correlation});
}

// The failure that the search context reads from the stats, if it does.
std::optional<std::array<Object, 2>> reason_from_stats(Ref derive, Ref stats) {
  return if_it_works([&] {
    // A TypeError leads to a second call without the keyword, whether the keyword or something
    // inside the function caused it. Other errors skip the second call and leave the reason
    // unknown.
    const auto answer = attempt({PyExc_TypeError}, [&] {
      return unpacked<2>(derive(stats, "include_correlation"_k = false));
    });
    return answer ? *answer : unpacked<2>(derive(stats));  // it may not know the keyword
  });
}

// The record of an evaluation that raised, made now if the context has none yet.
Object record_of_failure(Ref context, Ref graph, Ref reason, Ref detail) {
  // Read through a function because it is needed twice: recording a failure is expected to replace
  // the attribute on the context, and a copy taken earlier would not show that.
  const auto last_record = [&] { return context.attr_or("_last_evaluation_record"_n, None); };
  Object record = last_record();
  const Object safe_record = context.attr_or("_safe_record"_n, None);
  // A map that is already there is taken as it stands, so a failure that the context recorded
  // itself is not recorded a second time.
  if (!is_map(record) && is_callable(safe_record)) {
    try {
      safe_record(graph, false, "rejection_reason"_k = reason,
                  "tracking_metric_kwargs"_k =
                      make_dict("failure_reason"_k = reason, "failure_detail"_k = detail));
    } catch (const Error&) {
      const Caught error;
      // Failing to record must not hide the failure being recorded, so ordinary exceptions are
      // logged and dropped. KeyboardInterrupt and SystemExit do not derive from Exception and go
      // on up.
      if (!error.is(PyExc_Exception)) error.rethrow();
      engine.get()
          .attr("logger"_n)
          .call("warning"_n, "Genetic candidate evaluation failure recording failed",
                "exc_info"_k = true);
    }
    record = last_record();
  }
  // An empty dictionary rather than None lets the caller look up keys without a check.
  return is_map(record) ? record : make_dict();
}

}  // namespace

bool has_completed_backtest(Ref evidence) {
  return entry_of(evidence, "backtest_completed"_n).truth();
}

// Builds a failed result from the exception, but prefers a reason that the record or the stats can
// give. The exception's own reason is used when derive_candidate_failure finds none.
Function<Object(Ref, Ref, Ref)> candidate_exception_result{
    "_candidate_exception_result(ctx, graph, exc)", [](Ref context, Ref graph, Ref error) {
  auto [reason, detail] = unpacked<2>(evaluation_exception_failure(error));
  const Object record = record_of_failure(context, graph, reason, detail);
  const Object stats = record.item_or("stats"_n, None);
  const auto [derived_reason, derived_detail, tracking] =
      derive_candidate_failure(context, record, stats);
  if (derived_reason.is_none()) {
    // setdefault keeps what the record already says; the exception fills gaps only.
    tracking.call("setdefault"_n, "failure_reason"_n, reason);
    tracking.call("setdefault"_n, "failure_detail"_n, detail);
  } else {
    reason = derived_reason;
    detail = derived_detail;
  }
  // Gates that left no verdict before the exception are marked as not evaluated, so that a missing
  // verdict is not mistaken for a passed one.
  for (const Ref gate : {"stats_verdict"_n, "correlation_verdict"_n, "mi_verdict"_n})
    tracking.call("setdefault"_n, gate, not_evaluated_verdict());

  const Object failures = make_dict();
  failures.set_item(reason, failure_item(reason, detail));
  const Object plain_graph = plain_graph_data(graph);
  // The evaluator raised and returned no outcome, so the evidence of the attempt has to come from
  // the context.
  const Object evidence = context.call("_current_attempt_evidence"_n);
  return make_result({.graph = plain_graph,
                      .record = record,
                      .stats = stats,
                      .passes = false,
                      .failures = failures,
                      .payload = None,
                      .attempt_evidence = evidence,
                      .tracking = tracking});
}};

// Looks for a reason in falling order of trust: the recorded one unless it is vague, the tracked
// one, then one derived from the stats, and last the recorded one after all. With
// "evaluate_exception" recorded, stats present and nothing tracked, the stats are asked; if they
// give nothing, "evaluate_exception" is returned. The third item is the dictionary with the
// additions made here, which callers must store.
Function<std::array<Object, 3>(Ref, Ref, Ref)> derive_candidate_failure{
    "_derive_candidate_failure(ctx, record, stats)",
    [](Ref context, Ref record, Ref stats) -> std::array<Object, 3> {
  const Object recorded_reason = record.item_or("rejection_reason"_n, None);
  const Object tracking =
      to_dict(or_empty(record.item_or("tracking_metric_kwargs"_n, None), &PyDict_Type));
  const auto passed = [&] { return record.item_or("passed"_n, Py_False).truth(); };
  // Serves both as the direct answer and as the fallback further down, where the recorded reason
  // may be empty; that gives None for reason and detail.
  const auto as_recorded = [&]() -> std::array<Object, 3> {
    if (!recorded_reason.truth()) return {None, None, tracking};
    tracking.call("setdefault"_n, "failure_reason"_n, recorded_reason);
    return {recorded_reason, tracking.item_or("failure_detail"_n, None), tracking};
  };

  // That an evaluation raised says little where its stats may tell more.
  const bool is_vague =
      is_text(recorded_reason, "evaluate_exception") && !passed() && !stats.is_none();
  if (recorded_reason.truth() && !is_vague) return as_recorded();
  const Object tracked_reason = tracking.item_or("failure_reason"_n, None);
  if (tracked_reason.truth())
    return {to_text(tracked_reason), tracking.item_or("failure_detail"_n, None), tracking};
  // No recorded reason is lost here: a vague one needs a record that did not pass and stats that
  // exist, so in either of these cases the recorded reason is empty.
  if (passed() || stats.is_none()) return {None, None, tracking};

  const Object derive = context.attr_or("_derive_rejection_reason_detail"_n, None);
  if (!is_callable(derive)) return as_recorded();
  const auto derived = reason_from_stats(derive, stats);
  if (!derived || (*derived)[0].is_none()) return as_recorded();
  const auto& [reason, detail] = *derived;
  tracking.call("setdefault"_n, "failure_reason"_n, reason);
  if (!detail.is_none()) tracking.call("setdefault"_n, "failure_detail"_n, detail);
  return {reason, detail, tracking};
}};

// Whether the candidate passes comes from the record's "passed" entry, not from the absence of
// failures. An ordinary exception in the evaluator becomes a failed result, while a context
// without an evaluator raises, since no graph could be evaluated with it.
Function<Object(Ref, Ref)> simulate_candidate{"_simulate_candidate(ctx, graph)",
                                              [](Ref context, Ref graph) {
  const Object evaluate = context.attr_or("_evaluate_for_template"_n, None);
  if (!is_callable(evaluate))
    raise(PyExc_RuntimeError, "genetic search requires the canonical SearchContext evaluator");
  Object outcome;
  try {
    outcome = evaluate(graph);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_Exception)) error.rethrow();
    return candidate_exception_result(context, graph, error.value());
  }

  const Object record = or_empty(outcome.item_or("record"_n, None), &PyDict_Type);
  const Object payloads = or_empty(outcome.item_or("submission_payloads"_n, None), &PyList_Type);
  // Just the first payload is carried on; an empty list gives None.
  const Object payload = payloads.truth() ? to_dict(payloads.item(0)) : Object{None};
  const Object stats = record.item_or("stats"_n, None);
  const auto [reason, detail, tracking] = derive_candidate_failure(context, record, stats);
  const Object failures = make_dict();
  if (reason.truth()) failures.set_item(reason, short_failure_item(reason, detail));

  const bool passes = record.item_or("passed"_n, Py_False).truth();
  const Object evidence = outcome.item_or("attempt_evidence"_n, None);
  Object timing = None;
  // A failed candidate still gets its timing if its backtest ran to the end. For others the
  // "backtest_timing" key stays out of the result altogether, rather than being None.
  if (passes || has_completed_backtest(evidence))
    timing = process_backtest_timing(graph, evidence, payload);

  Object result = make_result({.graph = plain_graph_data(graph),
                               .record = record,
                               .stats = stats,
                               .passes = passes,
                               .failures = failures,
                               .payload = payload,
                               .attempt_evidence = evidence,
                               .tracking = tracking});
  if (!timing.is_none()) result.set_item("backtest_timing"_n, timing);
  return result;
}};

}  // namespace genetic
