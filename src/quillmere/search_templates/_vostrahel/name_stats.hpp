// How well each function and feature name did in past evaluations.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

// (analytics, allowed function names or None, allowed feature names or None): usable rows, and by
// name the statistics of functions and of features.
extern host::Function<std::tuple<long long, host::Object, host::Object>(host::Ref, host::Ref,
                                                                        host::Ref)>
    analytics_stats;

// The same arguments: the yield rates of functions and of features, by name.
extern host::Function<std::tuple<host::Object, host::Object>(host::Ref, host::Ref, host::Ref)>
    yield_maps;

extern host::Function<host::Object(host::Ref)> allowed_name_set;
// (name, allowed names or None, names seen so far): also notes the name as seen.
extern host::Function<bool(host::Ref, host::Ref, host::Ref)> skip_analytics_name;
// (statistics, name, yield rate, evaluations)
extern host::Function<void(host::Ref, host::Ref, host::Ref, host::Ref)> add_stat;
extern host::Function<void(host::Ref)> finalize_stats;

}  // namespace vostrahel
