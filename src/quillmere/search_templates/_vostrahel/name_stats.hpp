// How well each function and feature name did in past evaluations.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

using namespace host;

// (analytics, allowed function names or None, allowed feature names or None): usable rows, and by
// name the statistics of functions and of features.
extern Function<std::tuple<Object, Object, Object>(Ref, Ref, Ref)> analytics_stats;

// The same arguments: the yield rates of functions and of features, by name.
extern Function<std::tuple<Object, Object>(Ref, Ref, Ref)> yield_maps;

extern Function<Object(Ref)> allowed_name_set;
// (name, allowed names or None, names seen so far): also notes the name as seen.
extern Function<bool(Ref, Ref, Ref)> skip_analytics_name;
// (statistics, name, yield rate, evaluations)
extern Function<void(Ref, Ref, Ref, Ref)> add_stat;
extern Function<void(Ref)> finalize_stats;

}  // namespace vostrahel
