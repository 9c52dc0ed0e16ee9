/*
 * Turns what the batch evaluator hands back into candidate result dicts. A finished process result
 * becomes its payload plus facts about the worker that ran it. An error becomes one failed result
 * per graph, under keys such as passes, failures and tracking_metric_kwargs that recording also
 * reads. A separate test tells an error that belongs to one candidate from one that ends the
 * search.
 */
#include "evaluation/process_results.hpp"

#include "evaluation/evaluation.hpp"
#include "graph.hpp"
#include "graphs.hpp"
#include "result.hpp"
#include "values.hpp"

using graph_data::is_map;

namespace genetic {

Function<Object(Ref)> candidate_result_from_process_result{
    "_candidate_result_from_process_result(process_result)", [](Ref process_result) {
  Object result = to_dict(process_result.attr("payload"_n));
  // An index that the payload already carries wins here, whereas the pid, elapsed time and attempt
  // below overwrite what the payload says.
  result.call("setdefault"_n, "candidate_index"_n, process_result.attr("candidate_index"_n));
  result.set_item("worker_pid"_n, process_result.attr("worker_pid"_n));
  result.set_item("elapsed_simulation_seconds"_n,
                  process_result.attr("elapsed_simulation_seconds"_n));
  result.set_item("process_attempt"_n, process_result.attr("attempt"_n));
  // The nested submission payload is changed in place and keeps a pid it already has; a payload
  // that is None, as for a failed candidate, is left alone.
  const Object payload = result.item_or("submission_payload"_n, None);
  if (is_map(payload))
    payload.call("setdefault"_n, "worker_pid"_n, process_result.attr("worker_pid"_n));
  return result;
}};

Function<Object(Ref, Ref)> candidate_tarnwick_error_result{
    "_candidate_tarnwick_error_result(graph, exc)", [](Ref graph, Ref error) {
  const Object terminal_reason = error.attr_or("terminal_reason"_n, None);
  // A missing or empty reason becomes worker_failed, and a missing or empty detail becomes the
  // error's own text. An error that has neither and reads "boom" gives failures of worker_failed
  // with detail "boom".
  const Object reason = terminal_reason.truth() ? as_text(terminal_reason) : "worker_failed"_n;
  const Object given_detail = error.attr_or("detail"_n, None);
  const Object detail = given_detail.truth() ? as_text(given_detail) : to_text(error);

  const Object plain_graph = plain_graph_data(graph);
  const Object failures = make_dict();
  failures.set_item(reason, failure_item(reason, detail));
  const Object tracking = make_dict({"failure_reason"_k = reason, "failure_detail"_k = detail,
                                     "stats_verdict"_k = not_evaluated_verdict(),
                                     "correlation_verdict"_k = not_evaluated_verdict(),
                                     "mi_verdict"_k = not_evaluated_verdict()});
  return make_dict("graph"_k = plain_graph, "stats"_k = None, "passes"_k = false,
                   "failures"_k = failures, "eval_id"_k = None, "submission_payload"_k = None,
                   "per_column_stats"_k = None, "tracking_metric_kwargs"_k = tracking,
                   "sharpe"_k = 0.0, "quality_score"_k = 0.0, "correlation"_k = None);
}};

Function<Object(Ref, Ref)> tarnwick_error_results{"_tarnwick_error_results(batch, exc)",
                                                  [](Ref graphs, Ref error) {
  Object results = make_list();
  for (const Object& graph : iterate(graphs))
    append(results, candidate_tarnwick_error_result(graph, error));
  return results;
}};

Function<bool(Ref)> tarnwick_error_is_search_fatal{"_tarnwick_error_is_search_fatal(exc)",
                                                   [](Ref error) {
  const Object reason = error.attr_or("terminal_reason"_n, None);
  // Besides the two named reasons, an error without a candidate index is fatal too, since it
  // cannot be charged to one candidate.
  return reason.equals(tarnwick.get().attr("TERMINAL_PROCESS_PRIORITY_FAILED"_n)) ||
         reason.equals(tarnwick.get().attr("TERMINAL_MEMORY_BUDGET_EXCEEDED"_n)) ||
         error.attr_or("candidate_index"_n, None).is_none();
}};

}  // namespace genetic
