#include "name_stats.hpp"

#include "analytics_rows.hpp"
#include "constants.hpp"
#include "numbers.hpp"

#include <algorithm>

namespace vostrahel {

namespace {

// The statistics of one kind of name while the rows are read.
class Collector {
 public:
  explicit Collector(Ref allowed) : allowed_(allowed_name_set(allowed)) {}

  void add(Ref names, Ref yield_rate, Ref evaluations) const {
    for (const Object& name : iterate(names))
      if (!skip_analytics_name(name, allowed_, seen_))
        add_stat(stats_, name, yield_rate, evaluations);
  }
  Object finish() const {
    finalize_stats(stats_);
    return stats_;
  }

 private:
  Object allowed_;
  Object seen_ = make_set();
  Object stats_ = make_dict();
};

Object yield_rates(Ref stats) {
  const Object rates = make_dict();
  for (const auto [name, item] : entries(stats))
    rates.set_item(name, safe_yield_rate(item.item_or("yield_rate"_n, to_object(0.0))));
  return rates;
}

}  // namespace

Function<std::tuple<Object, Object, Object>(Ref, Ref, Ref)> analytics_stats{
    "_halvaric_analytics_stats(analytics, allowed_function_names=None, "
    "allowed_feature_names=None)",
    [](Ref analytics, Ref allowed_function_names, Ref allowed_feature_names) {
  Collector function_stats{allowed_function_names};
  Collector feature_stats{allowed_feature_names};
  long long rows_seen = 0;
  for (const Object& entry : iterate(analytics_entries(analytics))) {
    const auto [rows, functions, features, yield_rate, evaluations] = unpacked<5>(entry);
    rows_seen += to_integer(rows);
    function_stats.add(functions, yield_rate, evaluations);
    feature_stats.add(features, yield_rate, evaluations);
  }
  return std::tuple{to_object(rows_seen), function_stats.finish(), feature_stats.finish()};
}};

Function<std::tuple<Object, Object>(Ref, Ref, Ref)> yield_maps{
    "_halvaric_yield_maps(analytics, function_names=None, feature_names=None)",
    [](Ref analytics, Ref function_names, Ref feature_names) {
  const auto [rows, functions, features] =
      analytics_stats(analytics, function_names, feature_names);
  return std::tuple{yield_rates(functions), yield_rates(features)};
}};

Function<Object(Ref)> allowed_name_set{"_halvaric_allowed_name_set(names)",
                                       [](Ref names) -> Object {
  if (names.is_none()) return None;
  const Object allowed = make_set();
  for (const Object& name : iterate(names))
    if (is_filled_text(name)) insert(allowed, name);
  return allowed;
}};

Function<bool(Ref, Ref, Ref)> skip_analytics_name{
    "_halvaric_skip_analytics_name(name, allowed_names, seen_names)",
    [](Ref name, Ref allowed, Ref seen) {
  if (!is_filled_text(name) || (!allowed.is_none() && !allowed.contains(name))) return true;
  if (seen.contains(name)) return false;
  if (seen.size() >= max_unique_names) return true;
  seen.call("add"_n, name);
  return false;
}};

Function<void(Ref, Ref, Ref, Ref)> add_stat{
    "_halvaric_add_stat(stats, name, yield_rate, evaluation_count)",
    [](Ref stats, Ref name, Ref yield_rate, Ref evaluations) {
  if (!is_filled_text(name)) return;
  const long long count =
      std::clamp(saturated(read_int(evaluations, to_object(0))), 0LL, max_row_weight.value());
  // A row without evaluations still says something.
  const double weight = count > 0 ? static_cast<double>(count) : 1.0;
  const double total = to_double(safe_yield_rate(yield_rate)) * weight;
  Object item = stats.item_or(name, None);
  if (item.is_none()) {
    item = make_dict("yield_total"_k = 0.0, "weight_total"_k = 0.0, "evaluation_count"_k = 0);
    stats.set_item(name, item);
  }
  item.set_item("yield_total"_n, to_double(item.item("yield_total"_n)) + total);
  item.set_item("weight_total"_n, to_double(item.item("weight_total"_n)) + weight);
  item.set_item("evaluation_count"_n, to_integer(item.item("evaluation_count"_n)) + count);
}};

Function<void(Ref)> finalize_stats{"_halvaric_finalize_stats(stats)", [](Ref stats) {
  for (const auto [name, item] : entries(stats)) {
    const double weight = to_double(read_item(item, "weight_total"_n));
    const double total = to_double(read_item(item, "yield_total"_n));
    double rate = weight > 0.0 ? to_double(safe_yield_rate(to_object(total / weight))) : 0.0;
    if (!is_finite(rate)) rate = 0.0;
    item.set_item("yield_rate"_n, rate);
    item.set_item("failure_rate"_n, std::clamp(1.0 - rate, 0.0, 1.0));
  }
}};

}  // namespace vostrahel
