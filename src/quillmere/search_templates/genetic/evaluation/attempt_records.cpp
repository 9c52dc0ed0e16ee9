/*
 * Turns the state of an attempt into what the search tracker stores about it: the arguments that
 * open an attempt, and the blocker, verdicts and failure fields for one that ended without stats.
 * The failure functions run their flags through the same classify(), so the evidence attached to a
 * result and the direct finalization of an attempt agree on disposition, category and source. The
 * tracker, the expected columns and the thresholds are read from the context at each call; nothing
 * is kept here between calls.
 */
#include "evaluation/attempt_records.hpp"

#include "graph.hpp"
#include "values.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

// The four labels belong together and are picked as one row by classify(), so a new kind of
// failure needs all four.
struct Classification {
  Ref blocker;
  Ref disposition;
  Ref category;
  Ref source;
};

// The order of the tests is the rule: cancellation outranks a started backtest, which outranks
// dispatch. With dispatched, backtest_started and cancelled all true, the attempt is "cancelled".
// With only dispatched true, it is "resource_blocked", and the blocker says that the state of the
// backtest is unknown.
Classification classify(const Progress& progress) {
  if (progress.cancelled)
    return {"process_search_cancelled"_n, "cancelled"_n, "operator"_n, "client_lifecycle"_n};
  if (progress.backtest_started)
    return {"process_backtest_execution_failed"_n, "backtest_failed"_n, "execution"_n,
            "tarnwick"_n};
  return {progress.dispatched ? "process_worker_failed_backtest_state_unknown"_n
                              : "process_dispatch_failed"_n,
          "resource_blocked"_n, "resource"_n, "tarnwick"_n};
}

// Depends on dispatch alone and not on classify(): a candidate cancelled before dispatch is
// "skipped", one cancelled afterwards is "blocked".
Ref threshold_verdict(bool dispatched) { return dispatched ? "blocked"_n : "skipped"_n; }

Object optional_text(Ref value) { return value.is_none() ? Object{None} : as_text(value); }

Object expected_columns(Ref context) { return context.attr("_attempt_expected_columns"_n); }

// Pairs the expected columns with an empty dict of stats, so the inventory is still built from
// what was expected although no stats were produced.
Object inventory_without_stats(Ref context) {
  return build_attempt_column_inventory({expected_columns(context), make_dict()});
}

}  // namespace

// Returns whatever the tracker's create call returns. The rotation identifier comes from the
// position in the batch, so index 3 gives "candidate-3", and the same index in another batch gives
// the same text.
Function<Object(Ref, Ref, Ref)> create_process_attempt{
    "_create_process_attempt(ctx, candidate_index, graph)", [](Ref context, Ref index, Ref graph) {
  const Object create = context.attr("_tracker"_n).attr("create_simulation_attempt"_n);
  const Object run = context.attr("_product_run_id"_n);
  const Object rotation = text("candidate-", to_int(index));
  const Object era = context.attr("_era_number"_n);
  const Object market = context.attr("_market_id"_n);
  const Object shape =
      engine.get().call("_attempt_declared_data_shape"_n, expected_columns(context));
  return create("product_run_id"_k = run, "source_path"_k = "search_signal", "graph"_k = graph,
                "algorithm"_k = "genetic", "rotation_identifier"_k = rotation, "era_number"_k = era,
                "market_id"_k = market, "data_shape"_k = shape,
                "expected_columns"_k = expected_columns(context), "eval_type"_k = "signal");
}};

Function<Object(Ref, Ref, bool, bool, bool)> process_attempt_blocker{
    "_process_attempt_blocker(reason, detail, dispatched, backtest_started, cancelled=False)",
    [](Ref reason, Ref detail, bool dispatched, bool backtest_started, bool cancelled) {
  Object blocker = make_dict("type"_k = classify({dispatched, backtest_started, cancelled}).blocker,
                             "reason"_k = as_text(reason));
  // The key is left out when there is no detail, whereas the gate and the failure fields of the
  // finalization carry an explicit None.
  if (!detail.is_none()) blocker.set_item("detail"_n, as_text(detail));
  return blocker;
}};

// Only builds the dict and tells the tracker nothing. The override keys carry the labels from
// classify(), and backtest_completed is false even when the backtest had started.
Function<Object(Ref, Ref, Ref, bool, bool, Ref)> process_attempt_evidence{
    "_process_attempt_evidence(ctx, reason, detail, dispatched, backtest_started, cancelled)",
    [](Ref context, Ref reason, Ref detail, bool dispatched, bool backtest_started,
       Ref given_cancelled) {
  const bool cancelled = given_cancelled.truth();
  const Classification end = classify({dispatched, backtest_started, cancelled});
  const Object blocker =
      process_attempt_blocker(reason, detail, dispatched, backtest_started, cancelled);
  return make_dict({"backtest_started"_k = backtest_started, "backtest_completed"_k = false,
                    "generated_stats"_k = None, "candidate_stats"_k = None,
                    "stats_construction_blocker"_k = blocker,
                    "per_column_inventory"_k = inventory_without_stats(context),
                    "terminal_disposition_override"_k = end.disposition,
                    "threshold_verdict_override"_k = threshold_verdict(dispatched),
                    "failure_category_override"_k = end.category,
                    "classification_source_override"_k = end.source});
}};

// Tells the tracker directly, in contrast to process_attempt_evidence, which returns its dict to
// the caller. Every argument is built before the tracker is called, so an error while building
// them leaves the attempt as it was.
Function<void(Ref, Ref, Ref, Ref, bool, bool, Ref)> finalize_process_failure_attempt{
    "_finalize_process_failure_attempt(ctx, attempt_id, reason, detail=None, *, dispatched, "
    "backtest_started, cancelled=False)\n"
    "Finalize an attempt that cannot reach the parent result recorder.",
    [](Ref context, Ref attempt_id, Ref reason, Ref detail, bool dispatched, bool backtest_started,
       Ref given_cancelled) {
  const bool cancelled = given_cancelled.truth();
  const Classification end = classify({dispatched, backtest_started, cancelled});
  const Object not_evaluated = not_evaluated_verdict();
  const Object finalize = context.attr("_tracker"_n).attr("finalize_simulation_attempt"_n);
  const Object blocker =
      process_attempt_blocker(reason, detail, dispatched, backtest_started, cancelled);
  const Object columns = expected_columns(context);
  const Object inventory = inventory_without_stats(context);
  // Called once for each of the three verdict keys of the gate, since none of those checks was
  // reached without stats.
  const auto own_copy = [&] { return to_dict(not_evaluated); };
  const Object gate =
      make_dict({"verdict"_k = threshold_verdict(dispatched), "reason"_k = as_text(reason),
                 "detail"_k = optional_text(detail),
                 "threshold_set"_k = attempt_json_ready(context.attr("_thresholds"_n)),
                 "stats_verdict"_k = own_copy(), "correlation_verdict"_k = own_copy(),
                 "mi_verdict"_k = own_copy()});
  // On cancellation the failure reason becomes "search_stopped", while the blocker and the gate
  // keep the reason that the caller gave, so that is still on record.
  finalize({attempt_id, "terminal_disposition"_k = end.disposition, "backtest_completed"_k = false,
            "generated_stats"_k = None, "candidate_stats"_k = None,
            "stats_construction_blocker"_k = blocker, "expected_columns"_k = columns,
            "per_column_inventory"_k = inventory, "threshold_gate"_k = gate,
            "failure_category"_k = end.category,
            "failure_reason"_k = cancelled ? Object{"search_stopped"_n} : as_text(reason),
            "failure_detail"_k = optional_text(detail), "classification_source"_k = end.source});
}};

Function<Object(Ref, Ref)> write_parent_tarnwick_attempt_marker{
    "_write_parent_tarnwick_attempt_marker(ctx, event)", [](Ref context, Ref event) -> Object {
  // Events that are no map, or whose "event" is not "started", yield None. The candidate is read
  // from the event as an item, but its graph as an attribute, and a missing graph also ends in
  // None.
  if (!is_map(event) || !is_text(event.item_or("event"_n, None), "started")) return None;
  const Object graph = event.item_or("candidate"_n, None).attr_or("graph"_n, None);
  if (graph.is_none()) return None;
  const Object tracker = context.attr_or("_tracker"_n, None);
  const Object universe = context.attr_or("_named_universe"_n, None);
  const Object usual = context.attr_or("_metaparameters"_n, make_dict());
  // The metaparameters prepared for the database come first, then the plain ones, then an empty
  // dict, so a context with neither still gets its marker.
  const Object metaparameters = context.attr_or("_metaparams_for_db"_n, usual);
  return engine.get().call("_write_evaluation_attempt_marker"_n, tracker, graph, universe,
                           metaparameters, "evaluate_expression");
}};

}  // namespace genetic
