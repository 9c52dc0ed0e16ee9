// How often each name is drawn, and a report that explains it.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

// (names, yield rates by name): running totals, for drawing by bisection.
extern host::Function<host::Object(host::Ref, host::Ref)> cum_weights;
extern host::Function<host::Object(host::Ref, host::Ref)> feature_cum_weights_by_family;

// (names, statistics): each name's share of the draws, without and with analytics.
extern host::Function<host::Object(host::Ref, host::Ref)> normalized_weights;

// (specs, shares, statistics)
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> function_weight_report;
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> feature_weight_report;
// (shares, statistics, name)
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> weight_entry;

extern host::Function<host::Object(host::Ref)> analyze_halvaric;

}  // namespace vostrahel
