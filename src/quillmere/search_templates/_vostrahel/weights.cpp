/*
 * Turns yield rates into weights for drawing functions and features, and reports them beside the
 * statistics they come from. A name weighs 1 plus its rate; the weights are given as running
 * totals for drawing and as shares of their sum for explaining. A name without statistics is given
 * a rate of 0, so it can still be drawn. analyze_halvaric runs the whole path: it filters
 * functions and features, fetches statistics for the names that are left, normalizes their weights
 * and builds both reports.
 */
#include "weights.hpp"

#include "era_limits.hpp"
#include "features.hpp"
#include "name_stats.hpp"
#include "numbers.hpp"
#include "registry.hpp"
#include "rotation_filter.hpp"

#include <algorithm>

namespace vostrahel {

namespace {

double raw_weight(Ref yield_rate) {
  // The floor at 0 keeps running totals from falling. The order of the arguments matters: if the
  // sum is NaN, std::max returns its first argument, which makes the weight 0.
  return std::max(0.0, 1.0 + to_double(safe_yield_rate(yield_rate)));
}

// Whether weights can be told apart at all; if not, every name is as good as any other.
bool is_usable_total(double total) { return total > 0.0 && is_finite(total); }

Object report(Ref specs, Ref weights, Ref stats, Ref family, Ref subfamily) {
  const Object by_name = make_dict();
  for (const Object& spec : iterate(specs)) {
    const Object name = spec.item("name"_n);
    // The entry is a new dictionary each time, so adding the family fields changes neither the
    // weights nor the statistics. If a name occurs twice, the later spec wins.
    const Object entry = weight_entry(weights, stats, name);
    entry.set_item(family, spec.item_or(family, ""_n));
    entry.set_item(subfamily, spec.item_or(subfamily, ""_n));
    by_name.set_item(name, entry);
  }
  return by_name;
}

Object names_of(Ref specs) {
  std::vector<Object> names;
  for (const Object& spec : iterate(specs)) names.push_back(spec.item("name"_n));
  return to_object(names);
}

}  // namespace

Function<Object(Ref, Ref)> cum_weights{"_halvaric_cum_weights(names, yield_map)",
                                       [](Ref names, Ref yield_map) {
  std::vector<double> totals;
  double total = 0.0;
  for (const Object& name : iterate(names))
    totals.push_back(total += raw_weight(yield_map.item_or(name, to_object(0.0))));
  // Rates of 0.5 and 0 give the totals 1.5 and 2.5. If the sum is 0 or not finite, the totals
  // become 1, 2, 3 and so on, equal steps that favour no name. An empty list stays empty.
  if (!is_usable_total(total))
    for (std::size_t i = 0; i < totals.size(); ++i) totals[i] = static_cast<double>(i + 1);
  return to_object(totals);
}};

Function<Object(Ref, Ref)> feature_cum_weights_by_family{
    "_halvaric_feature_cum_weights_by_family(feature_names_by_family, yield_map)",
    [](Ref feature_names_by_family, Ref yield_map) {
  const Object weights = make_dict();
  // The totals keep the order of the names, so a position in one list belongs to the same position
  // in the other.
  for (const auto [family, names] : entries(feature_names_by_family))
    weights.set_item(family, cum_weights(names, yield_map));
  return weights;
}};

Function<Object(Ref, Ref)> normalized_weights{"_halvaric_normalized_weights(names, stats)",
                                              [](Ref names, Ref stats) {
  const Object shares = make_dict();
  const Py_ssize_t count = names.size();
  // Leaving here avoids the division by zero below.
  if (count == 0) return shares;

  const double cold = 1.0 / static_cast<double>(count);
  const Object nothing = make_dict();
  std::vector<std::pair<Object, double>> raw;
  double total = 0.0;
  // The shares need the full sum, so the weights are collected first and divided in a second pass.
  for (const Object& name : iterate(names)) {
    const Object rate = stats.item_or(name, nothing).item_or("yield_rate"_n, to_object(0.0));
    raw.emplace_back(name, raw_weight(rate));
    total += raw.back().second;
  }
  const bool usable = is_usable_total(total);
  for (const auto& [name, weight] : raw) {
    // Weights of 1.5 and 1 give warm shares of 0.6 and 0.4 against a cold 0.5, so the deltas are
    // 0.1 and -0.1. Without a usable total, warm equals cold and the delta is 0.
    const double warm = usable ? weight / total : cold;
    shares.set_item(name, make_dict("cold_weight"_k = cold, "warm_weight"_k = warm,
                                    "warm_delta"_k = warm - cold));
  }
  return shares;
}};

Function<Object(Ref, Ref, Ref)> function_weight_report{
    "_halvaric_function_weight_report(safe_rotations, normalized_weights, stats)",
    [](Ref safe_rotations, Ref weights, Ref stats) {
  return report(safe_rotations, weights, stats, "function_family"_n, "function_subfamily"_n);
}};

Function<Object(Ref, Ref, Ref)> feature_weight_report{
    "_halvaric_feature_weight_report(feature_specs, normalized_weights, stats)",
    [](Ref feature_specs, Ref weights, Ref stats) {
  return report(feature_specs, weights, stats, "feature_family"_n, "feature_subfamily"_n);
}};

Function<Object(Ref, Ref, Ref)> weight_entry{
    "_halvaric_weight_entry(normalized_weights, stats, name)",
    [](Ref weights, Ref stats, Ref name) {
  const Object nothing = make_dict();
  // The failure rate falls back to 1, the worst case, so a name without statistics does not look
  // reliable.
  const Object one = to_object(1.0);
  const Object item = stats.item_or(name, nothing);
  const Object share = weights.item_or(name, nothing);
  // The yield rate passes through safe_yield_rate just as in raw_weight, so the report shows the
  // rate that the weight was computed from.
  return make_dict({"yield_rate"_k = safe_yield_rate(item.item_or("yield_rate"_n, to_object(0.0))),
                    "failure_rate"_k = read_float(item.item_or("failure_rate"_n, one), one),
                    "evaluation_count"_k = to_int(item.item_or("evaluation_count"_n, to_object(0))),
                    "cold_weight"_k = read_item(share, "cold_weight"_n),
                    "warm_weight"_k = read_item(share, "warm_weight"_n),
                    "warm_delta"_k = read_item(share, "warm_delta"_n)});
}};

Function<Object(Ref)> analyze_halvaric{
    "analyze_halvaric(ctx)\n"
    "Explain how often each function and feature of a search context would be drawn.",
    [](Ref ctx) {
  const Object functions =
      bound("_function_entries_for_kind"_n)(ctx.attr("vocabulary"_n), "rotation");
  const Object features = bound("_feature_entries"_n)(ctx.attr("vocabulary"_n));

  // The depth is read first because the window limit depends on it. A value that cannot be read is
  // turned into one error that names the field.
  const auto max_depth =
      if_readable([ctx] { return to_int(required_era_value(ctx, "max_depth"_n)); });
  if (!max_depth)
    raise(bound("SdkRuntimeNotReadyError"_n).get(), "invalid required era config field: max_depth");
  const Object window = window_limit(ctx, *max_depth);
  const Object nodes = node_limit(ctx);
  const Object registry = runtime_registry(ctx);

  const auto [safe, refused] = function_safety(functions, false, window, nodes, registry);
  const Object labels = make_dict("template"_k = "halvaric", "stage"_k = "analyze");
  const Object rotations = rotations_within_node_budget(safe, nodes, labels);
  const Object specs = feature_specs(features, labels);

  // Names are taken after both filters, so the shares are spread over the rotations that are left.
  // A refused function has no part in the total and appears only with its reason.
  const Object function_names = names_of(rotations);
  const Object feature_names = names_of(specs);
  const auto [rows_seen, function_stats, feature_stats] =
      analytics_stats(ctx.attr_or("analytics"_n, None), function_names, feature_names);
  return make_dict(
      {"analytics_rows_seen"_k = rows_seen,
       "function_weights"_k = function_weight_report(
           rotations, normalized_weights(function_names, function_stats), function_stats),
       "feature_weights"_k = feature_weight_report(
           specs, normalized_weights(feature_names, feature_stats), feature_stats),
       "unsafe_functions"_k = refused});
}};

}  // namespace vostrahel
