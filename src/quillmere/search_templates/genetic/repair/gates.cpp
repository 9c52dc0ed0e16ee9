/*
 * Judges a recorded result again by the thresholds of its context, to fill in repairable failures
 * that the record lacks or gives without numbers. Thresholds and metrics are gathered first,
 * expanded_threshold_failures runs the gates on them, and with_expanded_reaction_failures merges
 * the outcome into the result. The Sharpe functions then draw one value and one threshold from a
 * result and tell whether turning its sign would be enough.
 */
#include "repair/gates.hpp"

#include "graph.hpp"
#include "repair/failures.hpp"
#include "repair/repair.hpp"
#include "result.hpp"
#include "values.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

const Global evaluate_threshold_gates{"_evaluate_threshold_gates"};
const Global sharpe_reasons{"_SHARPE_REACTION_FAILURE_REASONS"};

}  // namespace

Function<Object(Ref)> context_thresholds{"_context_thresholds(ctx)", [](Ref context) {
  const Object thresholds = make_dict();
  // Later sources overwrite earlier ones key by key: "thresholds", then "_thresholds", then the
  // provider. What is not a map, or is empty, changes nothing.
  const auto merge = [&](Ref more) {
    if (is_map(more) && more.size() > 0) thresholds.call("update"_n, more);
  };
  merge(context.attr_or("thresholds"_n, None));
  merge(context.attr_or("_thresholds"_n, None));
  const Object provider = context.attr_or("_search_context_thresholds"_n, None);
  // A provider that raises adds no thresholds; those merged before it still hold.
  if (is_callable(provider)) merge(if_it_works([&] { return provider(); }).value_or(None));

  Object era = context.attr_or("era_config"_n, None);
  if (era.is_none()) era = context.attr_or("_era_config"_n, None);
  return engine.get().call("_stats_gate_threshold_set"_n, thresholds, era);
}};

Function<Object(Ref)> stats_gate_metrics_for_result{"_stats_gate_metrics_for_result(result)",
                                                    [](Ref result) {
  Object stats = entry_of(result, "stats"_n);
  // A result without "stats" is taken to carry the metrics itself.
  if (stats.is_none()) stats = result;
  return engine.get().call("_stats_gate_metrics"_n, stats);
}};

namespace {

// The failure comes from the gates as an object with attributes, not as a map; an attribute it
// lacks is recorded as None.
Object recorded_failure(Ref reason, Ref failure) {
  const auto field = [&](Ref name) { return failure.attr_or(name, None); };
  const Object metric = engine.get().call("threshold_gate_failure_metric"_n, failure);
  const Object detail = engine.get().call(
      "_recorded_failure_detail"_n,
      {reason, metric, field("actual"_n), field("threshold"_n), "gate"_k = field("gate"_n),
       "operator"_k = field("operator"_n), "category"_k = field("category"_n)});
  return failure_item(reason, detail);
}

}  // namespace

Function<Object(Ref, Ref)> expanded_threshold_failures{"_expanded_threshold_failures(ctx, result)",
                                                       [](Ref context, Ref result) {
  Object expanded = make_dict();
  if (passes(result)) return expanded;
  const Object thresholds = context_thresholds(context);
  if (!thresholds.truth()) return expanded;
  // Covers the reading of the metrics as well as the gates. If either raises, nothing is added and
  // the result stays as recorded.
  const auto judged = if_it_works([&] {
    return evaluate_threshold_gates("metrics"_k = stats_gate_metrics_for_result(result),
                                    "threshold_set"_k = thresholds);
  });
  if (!judged) return expanded;
  for (const Object& failure : iterate(judged->attr_or("failures"_n, make_tuple()))) {
    const Object reason = engine.get().call("threshold_gate_failure_reason"_n, failure);
    // Other gates may have failed too, but what no repair can mend is left out.
    if (repairable_reasons.get().contains(reason))
      expanded.set_item(reason, recorded_failure(reason, failure));
  }
  return expanded;
}};

Function<Object(Ref, Ref)> with_expanded_reaction_failures{
    "_with_expanded_reaction_failures(ctx, result)", [](Ref context, Ref result) -> Object {
  // Without a context there are no thresholds to judge by.
  if (context.is_none() || !is_map(result)) return result;
  const Object expanded = expanded_threshold_failures(context, result);
  if (!expanded.truth()) return result;
  const Object recorded = result.item_or("failures"_n, None);
  const Object failures = recorded.truth() ? to_dict(recorded) : make_dict();
  bool changed = false;
  for (const auto [reason, failure] : entries(expanded)) {
    const Object known = failures.item_or(reason, None);
    const auto [value, threshold] = failure_metric_pair(known);
    // A recorded failure that tells its value or its threshold is kept. Only one that is absent,
    // is not a map or tells neither is replaced.
    if (is_map(known) && !(value.is_none() && threshold.is_none())) continue;
    failures.set_item(reason, failure);
    changed = true;
  }
  // With nothing replaced the caller gets the same result back, not a copy.
  return changed ? copy_with(result, "failures"_k = failures) : Object{result};
}};

Function<std::pair<Object, Object>(Ref)> sharpe_reaction_metric_pair{
    "_sharpe_reaction_metric_pair(result)", [](Ref result) -> std::pair<Object, Object> {
  // The result's own "sharpe" goes first, then the one among its gate metrics, and last a value
  // measured by a failure.
  Object value = number(result.item_or("sharpe"_n, None), None);
  const Object metrics = stats_gate_metrics_for_result(result);
  const Object judged = number(metrics.item_or("sharpe"_n, None), None);
  if (value.is_none()) value = judged;
  const Object failures = entry_of(result, "failures"_n);
  if (!is_map(failures)) return {value, None};
  // A set has another order in every process. Backwards, "sharpe_min" comes first.
  const Object reasons =
      import_from("builtins", "sorted")(sharpe_reasons.get(), "reverse"_k = true);
  for (const Object& reason : iterate(reasons)) {
    const auto [measured, limit] = failure_metric_pair(failures.item_or(reason, None));
    const Object found = number(measured, None);
    // The value may come from one reason and the threshold from the next: the loop goes on until
    // it finds a threshold, but does not overwrite a value it already has.
    if (value.is_none()) value = found;
    const Object threshold = number(limit, None);
    if (!threshold.is_none()) return {value, threshold};
  }
  return {value, None};
}};

Function<Object(Ref)> sharpe_reaction_value{"_sharpe_reaction_value(result)", [](Ref result) {
  return sharpe_reaction_metric_pair(result).first;
}};

Function<bool(Ref)> is_negative_sharpe_reaction_candidate{
    "_is_negative_sharpe_reaction_candidate(result)", [](Ref result) {
  // A low Sharpe is not enough: the result must have failed for it.
  if (!has_failure_reason(result, sharpe_reasons.get())) return false;
  const auto [value, limit] = sharpe_reaction_metric_pair(result);
  if (value.is_none() || limit.is_none()) return false;
  const double sharpe = to_double(value);
  const double threshold = to_double(limit);
  // True when the value with its sign turned would reach the threshold: for a threshold of 1.2, a
  // Sharpe of -1.4 does and -0.5 does not.
  return threshold >= 0.0 && sharpe < 0.0 && -sharpe >= threshold;
}};

}  // namespace genetic
