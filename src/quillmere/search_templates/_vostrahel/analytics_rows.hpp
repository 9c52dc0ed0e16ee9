// Reads the analytics of past evaluations, row by row.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

using namespace host;

// The context's analytics, refreshed if they can be.
extern Function<Object(Ref)> current_analytics;

// The usable rows, one at a time: how often it counts (always once), its function names, its
// feature names, its yield rate, its number of evaluations.
extern Function<Object(Ref)> analytics_entries;

// The texts among the first names of a group, as a new list.
extern Function<Object(Ref)> valid_names;

}  // namespace vostrahel
