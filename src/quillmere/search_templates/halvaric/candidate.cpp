// One candidate of a managed run: backtested in a worker, then recorded and, if it passes, queued
// for submission by the parent.

#include "halvaric.hpp"

namespace halvaric {

namespace {

const Global time_module{"_time"};
const Global gate_verdict{"_gate_verdict"};
const Global record_timing{"record_backtest_timing"};
const Global consume_timing{"consume_recorded_backtest_timing_payload"};
const Global row_count{"extract_backtest_row_count"};
const Global slowest_row_seconds{"extract_max_row_elapsed_seconds"};
const Global validate_timing{"validate_process_backtest_timing_payload"};

double monotonic() { return to_double(time_module.get().call("monotonic"_n)); }

// The reason for which a recorded candidate did not pass: that of its submission, if that was
// refused, or else that of its evaluation.
Object rejection_reason(Ref candidate, Ref payload) {
  const Object blocked = candidate.item_or("_submission_blocked_reason"_n, None);
  // Any false value, such as None or an empty text, counts as not blocked and leads to the reason
  // in the payload.
  return blocked.truth() ? blocked : payload.call("get"_n, "rejection_reason"_n);
}

}  // namespace

// Runs the backtest for one graph and returns a dictionary whose keys record_result later reads
// from the process result's payload. Keys have to be changed in both places together.
Function<Object(Ref, Ref)> simulate_candidate{"_simulate_halvaric_candidate(ctx, candidate)",
                                              [](Ref context, Ref candidate) {
  const Object graph = candidate.attr("graph"_n);
  const Object run_backtest =
      context.attr_or("_backtester"_n, None).attr_or("run_backtest"_n, None);
  if (!is_callable(run_backtest))
    raise(PyExc_RuntimeError, "halvaric process evaluation requires run_backtest");

  const double start = monotonic();
  const Object stats = run_backtest(graph);
  const Object frequency =
      support("_era_config_field"_n, context.attr_or("_era_config"_n, None), "frequency", None);
  const Object rows = row_count(stats);
  // The clock stops after the frequency and the row count are read, so the elapsed time covers
  // these as well as the backtest itself.
  const double elapsed = monotonic() - start;
  record_timing("graph"_k = graph, "frequency"_k = frequency, "row_count"_k = rows,
                "elapsed_seconds"_k = elapsed,
                "max_row_elapsed_seconds"_k = slowest_row_seconds(stats));
  // Has to follow record_timing: the timing just recorded for this graph is fetched back through
  // the same graph, now in the form that record_result validates.
  const Object timing = backtest_timing_payload(context, graph);

  // Statistics without a "passed" attribute count as passed, so only a false value there yields
  // "threshold_failed".
  const bool passed = stats.attr_or("passed"_n, Py_True).truth();
  const Ref reason = passed ? None : "threshold_failed"_n;
  return make_dict(
      "stats"_k = stats, "passed"_k = passed, "rejection_reason"_k = reason,
      "backtest_timing"_k = timing,
      "tracking_metric_kwargs"_k = make_dict("stats_verdict"_k = gate_verdict(passed, reason)));
}};

// The context is accepted but plays no part; the graph alone selects the timing.
Function<Object(Ref, Ref)> backtest_timing_payload{
    "_backtest_timing_payload(_ctx, graph)",
    [](Ref, Ref graph) { return consume_timing(graph, "include_identity"_k = true); }};

// Works in a fixed order: validate the timing, build the submission, record the outcome, then
// queue it. Each step uses what the one before it settled.
Function<void(Ref, Ref, Ref)> record_result{
    "_record_halvaric_process_result(ctx, graph, process_result)",
    [](Ref context, Ref graph, Ref process_result) {
  const Object ensure_payload =
      import_from("quillmere.search_templates.genetic", "_ensure_candidate_submission_payload");
  const Object payload = process_result.attr("payload"_n);
  const auto read = [&payload](Ref key) { return payload.call("get"_n, key); };
  const Object stats = read("stats"_n);
  // Comes before the submission is built and before anything is recorded, so a candidate with
  // invalid timing stops here and leaves no record.
  const Object timing = read_or_refuse([&] {
    return validate_timing(graph, read("backtest_timing"_n));
  }, PyExc_RuntimeError, [](Ref error) {
    return text("halvaric completed candidate has invalid backtest timing: ", error);
  });
  const Object elapsed = process_result.attr("elapsed_simulation_seconds"_n);
  const Object tracked = read("tracking_metric_kwargs"_n);
  // None and an empty map both give a new dictionary, so what follows has a map to work with.
  const auto filled_or_new = [](Ref map) { return map.truth() ? Object{map} : make_dict(); };
  const Object candidate = make_dict(
      {"passes"_k = payload.call("get"_n, "passed"_n, false).truth(), "graph"_k = graph,
       "stats"_k = stats, "elapsed_simulation_seconds"_k = elapsed, "backtest_timing"_k = timing,
       "tracking_metric_kwargs"_k = to_dict(filled_or_new(tracked))});

  // Reads the dictionary afresh at each call, because ensure_payload is handed that same
  // dictionary and can change its "passes" entry. A candidate that enters with true and comes back
  // with false is recorded as rejected and not queued.
  const auto passes = [&] { return candidate.item_or("passes"_n, Py_False).truth(); };
  Object submission = None;
  if (passes()) submission = ensure_payload(context, candidate, "refresh_pool_metrics"_k = true);
  const bool passed = passes();  // the gates of its pool may have blocked it

  // Stays in force to the end of the function, so it spans both the record and the queueing.
  const Uninterrupted recording{patience};  // what is on record as passed has to be queued
  // Remains None when the context has no callable _safe_record; a passed candidate can then still
  // be queued, only without an id.
  Object eval_id = None;
  const Object safe_record = context.attr_or("_safe_record"_n, None);
  if (is_callable(safe_record))
    eval_id = safe_record(
        {graph, passed,
         "rejection_reason"_k = passed ? Object{None} : rejection_reason(candidate, payload),
         "stats"_k = stats, "expression_elapsed_seconds"_k = elapsed, "backtest_timing"_k = timing,
         "tracking_metric_kwargs"_k =
             filled_or_new(candidate.item_or("tracking_metric_kwargs"_n, None))});
  // Rejected candidates are on record by now and need nothing more. A passed one goes on only if
  // its submission is a dictionary, since the id is stored in it.
  if (!passed || !PyDict_Check(submission.get())) return;
  // Set before the call to enqueue, so that the queued submission already carries the id of its
  // record.
  if (!eval_id.is_none()) submission.set_item("eval_id"_n, eval_id);
  const Object enqueue = context.attr_or("_enqueue_deferred_submission_payload"_n, None);
  if (is_callable(enqueue)) enqueue(submission);
}};

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> record_run_metrics{
    "_record_halvaric_run_metrics(ctx, *, batch_size, process_count, candidate_count, "
    "terminal_reason, failure_count, elapsed_simulation_seconds)",
    [](Ref context, Ref batch_size, Ref workers, Ref candidates, Ref terminal_reason, Ref failures,
       Ref elapsed) -> Object {
  const Object record = context.attr_or("record_search_run_metrics"_n, None);
  // A context without a recorder is no error. The conversions below are then skipped too, so the
  // values are not checked in that case.
  if (!is_callable(record)) return None;
  return record({"batch_size"_k = batch_size, "process_count"_k = to_int(workers),
                 "candidate_count"_k = to_int(candidates), "improvement_round_count"_k = 0,
                 "terminal_reason"_k = to_text(terminal_reason),
                 "failure_count"_k = to_int(failures),
                 "elapsed_simulation_seconds"_k = to_double(elapsed)});
}};

}  // namespace halvaric
