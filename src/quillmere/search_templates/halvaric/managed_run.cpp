// The search that runs by itself: batch after batch is drawn, evaluated in worker processes,
// recorded and reported, until it is stopped or no graph can be drawn.

#include "halvaric.hpp"
#include "search_run.hpp"

using search_run::is_set;
using search_run::requested_jobs;

namespace halvaric {

namespace {

const Global evaluator{"_tarnwick"};
const Global settings{"_search_settings"};

// The settings of one batch. The size stays a host object, as draw compares it with a host
// integer.
struct BatchSettings {
  Object size;
  Object timeout_seconds;
};

// Called anew for each batch. Without a template, the number of requested jobs also serves as the
// batch size.
BatchSettings batch_settings(Ref context, Ref given_template) {
  if (given_template.is_none())
    return {requested_jobs(context),
            evaluator.get().attr("DEFAULT_SEARCH_TEMPLATE_TIMEOUT_SECONDS"_n)};
  return {given_template.attr("batch_size"_n), given_template.attr("process_timeout_seconds"_n)};
}

// Up to so many graphs; fewer when the search is stopped meanwhile, or when there are no more.
Object draw(Ref generator, Ref count, Ref stop_event) {
  const Object next = import_from("builtins", "next");
  // A list made for this call marks the end of the generator. It is recognised by identity, so no
  // drawn value, not even None or another empty list, can be mistaken for it.
  const Object end = make_list();
  Object graphs = make_list();
  // The stop event is checked before each graph. A count of zero or less gives an empty list,
  // which ends the run in run_managed.
  while (count.greater(to_object(graphs.size())) && !is_set(stop_event)) {
    const Object graph = next(generator, end);
    if (graph.is(end)) break;
    append(graphs, graph);
  }
  return graphs;
}

Object evaluate(Ref context, Ref graphs, Ref workers, Ref timeout_seconds) {
  const Object functions = evaluator.get();
  const Object candidates = make_list();
  // The size is read before the append, so the candidates are numbered 0, 1, 2 in the order of the
  // graphs. run_managed relies on this to find the graph of a result.
  for (const Object& graph : iterate(graphs))
    append(candidates, functions.call("CandidateEvaluation"_n,
                                      "candidate_index"_k = candidates.size(), "graph"_k = graph));
  // Binds the context, so that the evaluator has to pass only the candidate.
  const Object simulate = make_closure(
      "_run_managed_halvaric.<locals>._simulate(candidate)", context,
      [](Ref context, Ref candidate) { return simulate_candidate(context, candidate); });
  const Object defaults = settings.get();
  // Attributes of the context take precedence; the priority and the memory limit fall back to the
  // defaults of the settings module, the last two entries to None.
  const Object config = functions.call(
      "ProcessEvaluationConfig"_n,
      {"n_jobs"_k = workers, "max_retries"_k = 1, "timeout_seconds"_k = timeout_seconds,
       "process_priority"_k =
           context.attr_or("_process_priority"_n, defaults.attr("DEFAULT_PROCESS_PRIORITY"_n)),
       "worker_memory_limit_bytes"_k = context.attr_or(
           "_worker_memory_limit_bytes"_n, defaults.attr("DEFAULT_PROCESS_WORKER_MEMORY_BYTES"_n)),
       "worker_processes"_k = context.attr_or("_worker_processes"_n, None),
       "stop_requested"_k = context.attr_or("_submission_cancelled"_n, None)});
  return functions.call("evaluate_candidate_batch"_n, candidates, simulate, "config"_k = config);
}

// Whether an error of the evaluator speaks of the whole search, not of one candidate.
bool ends_search(Ref error) {
  // An error that names no candidate counts as one of the whole search, whatever its terminal
  // reason.
  return error.attr_or("terminal_reason"_n, None)
             .equals(evaluator.get().attr("TERMINAL_PROCESS_PRIORITY_FAILED"_n)) ||
         error.attr_or("candidate_index"_n, None).is_none();
}

}  // namespace

Function<Object(Ref, Ref)> process_count{"_halvaric_process_count(ctx, candidate_count)",
                                         [](Ref context, Ref candidate_count) {
  const Object resolution = evaluator.get().call("resolve_process_worker_count_details"_n,
                                                 "requested"_k = requested_jobs(context),
                                                 "candidate_count"_k = candidate_count);
  search_run::log_worker_count(resolution, context, "halvaric process evaluation");
  return resolution.attr("resolved"_n);
}};

Function<void(Ref, Ref)> run_managed{"_run_managed_halvaric(ctx, template=None)",
                                     [](Ref context, Ref given_template) {
  // One generator serves the whole run, so its set-up is done once and its weights carry over
  // between batches.
  const Object generator = bound("_halvaric_graphs"_n)(context);
  const Object stop_event = context.attr_or("_stop_event"_n, None);
  long long candidates = 0;
  double elapsed = 0.0;
  while (!is_set(stop_event)) {
    const auto [batch_size, timeout_seconds] = batch_settings(context, given_template);
    const Object graphs = draw(generator, batch_size, stop_event);
    // Covers both a stop before the first graph and a generator that has ended. If the stop comes
    // after 3 of 8 graphs, those 3 still go to the evaluator, and the loop condition ends the run
    // afterwards.
    if (!graphs.truth()) return;
    const Object workers = process_count(context, to_object(graphs.size()));
    evaluator.get().call("prefetch_candidate_features"_n, context, graphs);
    // Captures by reference, so each report shows the totals at the time of the call, not those
    // from the start of the batch.
    const auto report = [&](Ref terminal_reason, Ref failures) {
      record_run_metrics({context, "batch_size"_k = batch_size, "process_count"_k = workers,
                          "candidate_count"_k = candidates, "terminal_reason"_k = terminal_reason,
                          "failure_count"_k = failures, "elapsed_simulation_seconds"_k = elapsed});
    };

    Object results;
    try {
      results = evaluate(context, graphs, workers, timeout_seconds);
    } catch (const Error&) {
      const Caught error;
      // Errors of other types and those of the whole search go on to the caller. A failure tied to
      // one candidate is reported below and ends the run with a normal return.
      if (!error.is(evaluator.get().attr("ProcessEvaluationError"_n)) || ends_search(error.value()))
        error.rethrow();
      const Object reason = error.value().attr_or("terminal_reason"_n, "worker_failed"_n);
      // The totals still cover only earlier batches here, as this one has brought no results.
      report(reason, error.value().attr_or("failure_count"_n, to_object(1)));
      return;
    }
    for (const Object& result : iterate(results)) {
      elapsed += to_double(result.attr("elapsed_simulation_seconds"_n));
      // The graph is looked up by the candidate's index, so the results may come in any order.
      record_result(context, graphs.item(result.attr("candidate_index"_n)), result);
    }
    // Added after the whole batch is recorded: batches of 8 and then 5 graphs are reported as 8
    // and 13 candidates.
    candidates += graphs.size();
    report("running"_n, to_object(0));
  }
}};

}  // namespace halvaric
