// Reads the analytics of past evaluations, row by row.
#pragma once

#include "host/host.hpp"

#include <optional>
#include <tuple>

namespace vostrahel {

// How often this row counts (always once), the lists of its function names and of its feature
// names (which may be the row's own), its yield rate, its number of evaluations.
using AnalyticsEntry = std::tuple<long long, host::Object, host::Object, double, host::Object>;

// The usable rows, one at a time; rows of another shape are passed over.
class AnalyticsRows {
 public:
  explicit AnalyticsRows(host::Ref analytics);

  std::optional<AnalyticsEntry> next();
  host::Ref iterator() const { return iterator_; }

 private:
  host::Object iterator_;  // null when there are no rows
  long long fetched_ = 0;
};

// The context's analytics, refreshed if they can be.
extern host::Function<host::Object(host::Ref)> current_analytics;

// A generator of entries.
extern host::Function<host::Object(host::Ref)> analytics_entries;

// The texts among the first names of a group, as a new list.
extern host::Function<host::Object(host::Ref)> valid_names;

}  // namespace vostrahel
