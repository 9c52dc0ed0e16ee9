// How often each name is drawn, and a report that explains it.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

using namespace host;

// (names, yield rates by name): running totals, for drawing by bisection.
extern Function<Object(Ref, Ref)> cum_weights;
extern Function<Object(Ref, Ref)> feature_cum_weights_by_family;

// (names, statistics): each name's share of the draws, without and with analytics.
extern Function<Object(Ref, Ref)> normalized_weights;

// (specs, shares, statistics)
extern Function<Object(Ref, Ref, Ref)> function_weight_report;
extern Function<Object(Ref, Ref, Ref)> feature_weight_report;
// (shares, statistics, name)
extern Function<Object(Ref, Ref, Ref)> weight_entry;

extern Function<Object(Ref)> analyze_halvaric;

}  // namespace vostrahel
