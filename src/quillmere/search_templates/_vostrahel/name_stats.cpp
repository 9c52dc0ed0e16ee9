#include "name_stats.hpp"

#include "analytics_rows.hpp"
#include "constants.hpp"
#include "name_places.hpp"
#include "numbers.hpp"

#include <algorithm>

using namespace host;

namespace vostrahel {

namespace {

struct Tally {
  Object name;
  double yield_total = 0.0;
  double weight_total = 0.0;
  long long evaluations = 0;

  void add(double yield_rate, long long count) {
    // A row without evaluations still says something.
    const double weight = count > 0 ? static_cast<double>(count) : 1.0;
    yield_total += yield_rate * weight;
    weight_total += weight;
    evaluations += count;
  }
  void write(Ref item) const {
    item.set_item("yield_total"_n, yield_total);
    item.set_item("weight_total"_n, weight_total);
    item.set_item("evaluation_count"_n, evaluations);
  }
};

long long clamped_count(Ref evaluations) {
  return std::clamp(saturated(read_int(evaluations, to_object(0))), 0LL, max_row_weight.value());
}

// What one row says of each of its names.
struct Score {
  Score(double rate, Ref counted)
      : yield_rate(to_object(rate)),
        evaluations(counted),
        safe_rate(safe_yield_rate(yield_rate)),
        count(clamped_count(counted)) {}

  Object yield_rate;
  Ref evaluations;
  double safe_rate;
  long long count;
};

// The statistics of one kind of name while the rows are read. Hundreds of thousands of names can
// pass through here, so they are tallied in C++ and become dictionaries at the end; from the first
// name on that is no plain text, or once a function is replaced, the functions do it one by one.
class Collector {
 public:
  explicit Collector(Ref allowed) : allowed_(allowed_name_set(allowed)) {}

  void add(Ref given_names, const Score& score) {
    const Object names =
        PyList_CheckExact(given_names.get()) ? Object{given_names} : to_list(given_names);
    if (tallying_ && !all_own(skip_analytics_name, add_stat, safe_yield_rate, read_float, read_int))
      hand_over();
    for (Py_ssize_t i = 0; i < PyList_GET_SIZE(names.get()); ++i) {
      const Ref name = PyList_GET_ITEM(names.get(), i);
      if (tallying_ && !PyUnicode_CheckExact(name.get())) hand_over();
      if (tallying_) {
        if (Tally* const tally = find(name)) tally->add(score.safe_rate, score.count);
      } else if (const Object held = name; !skip_analytics_name(held, allowed_, seen_)) {
        add_stat(stats_, held, score.yield_rate, score.evaluations);
      }
    }
  }

  Object finish() {
    if (tallying_) hand_over();
    finalize_stats(stats_);
    return stats_;
  }

 private:
  static constexpr long passed_over = -1;

  // Null for a name that does not count.
  Tally* find(Ref name) {
    long& place = places_[name];
    if (place == NamePlaces::unseen) {
      const bool counts = is_filled_text(name) && (allowed_.is_none() || allowed_.contains(name)) &&
                          std::ssize(tallies_) < max_unique_names;
      place = counts ? std::ssize(tallies_) : passed_over;
      if (counts) tallies_.push_back({Object{name}});
    }
    return place == passed_over ? nullptr : &tallies_[place];
  }

  void hand_over() {
    tallying_ = false;
    for (const Tally& tally : tallies_) {
      insert(seen_, tally.name);
      const Object item = make_dict();
      tally.write(item);
      stats_.set_item(tally.name, item);
    }
  }

  Object allowed_;
  bool tallying_ = true;
  std::vector<Tally> tallies_;  // in the order in which their names came
  NamePlaces places_;           // of the tallies by name
  Object seen_ = make_set();
  Object stats_ = make_dict();
};

Object yield_rates(Ref stats) {
  const Object rates = make_dict();
  for (const auto [name, item] : entries(stats))
    rates.set_item(name, safe_yield_rate(item.item_or("yield_rate"_n, real_zero())));
  return rates;
}

}  // namespace

Function<std::tuple<long long, Object, Object>(Ref, Ref, Ref)> analytics_stats{
    "_halvaric_analytics_stats(analytics, allowed_function_names=None, "
    "allowed_feature_names=None)",
    [](Ref analytics, Ref allowed_function_names, Ref allowed_feature_names) {
  Collector function_stats{allowed_function_names};
  Collector feature_stats{allowed_feature_names};
  long long rows_seen = 0;
  const auto take = [&](const AnalyticsEntry& entry) {
    const auto& [rows, functions, features, yield_rate, evaluations] = entry;
    rows_seen += rows;
    const Score score{yield_rate, evaluations};
    function_stats.add(functions, score);
    feature_stats.add(features, score);
  };
  if (analytics_entries.own()) {
    AnalyticsRows rows{analytics};
    while (const auto entry = rows.next()) take(*entry);
  } else {
    for (const Object& entry : iterate(analytics_entries(analytics)))
      take(from_object<AnalyticsEntry>(entry));
  }
  return std::tuple{rows_seen, function_stats.finish(), feature_stats.finish()};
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
  Object item = stats.item_or(name, None);
  Tally tally;
  if (item.is_none()) {
    item = make_dict();
    stats.set_item(name, item);
  } else {
    tally.yield_total = to_double(item.item("yield_total"_n));
    tally.weight_total = to_double(item.item("weight_total"_n));
    tally.evaluations = to_integer(item.item("evaluation_count"_n));
  }
  tally.add(safe_yield_rate(yield_rate), clamped_count(evaluations));
  tally.write(item);
}};

Function<void(Ref)> finalize_stats{"_halvaric_finalize_stats(stats)", [](Ref stats) {
  for (const auto [name, item] : entries(stats)) {
    const double weight = read_item(item, "weight_total"_n);
    const double total = read_item(item, "yield_total"_n);
    double rate = weight > 0.0 ? safe_yield_rate(to_object(total / weight)) : 0.0;
    if (!is_finite(rate)) rate = 0.0;
    item.set_item("yield_rate"_n, rate);
    item.set_item("failure_rate"_n, std::clamp(1.0 - rate, 0.0, 1.0));
  }
}};

}  // namespace vostrahel
