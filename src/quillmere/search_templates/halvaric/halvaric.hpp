// The random-weighted search template.
#pragma once

#include "host/host.hpp"

namespace halvaric {

using host::Function;
using host::Object;
using host::Ref;

inline const host::Global engine{"_engine"};

// A function of the engine module, found by name at each call, so that a replacement made there
// takes effect.
template <class... A>
Object support(Ref function, const A&... arguments) {
  return engine.get().call(function, arguments...);
}

// Numbers stay the host's integers: an era may hold one beyond 64 bits.
inline bool less(Ref left, long right) { return left.less(host::to_object(right)); }

// graphs.cpp
extern Function<Object(Ref, Ref, Ref, Ref)> graphs;

// template.cpp
extern Function<Object(Ref, Ref)> run_managed;
extern Function<bool(Ref)> can_run_managed;
extern Function<Object(Ref, Ref)> positive_int;
extern Function<double(Ref, Ref)> positive_float;
extern Function<Object(Ref, Ref)> with_config;
extern Function<Object(Ref)> default_template;
extern Function<Object(Ref)> analyze;
Object make_template_class();

}  // namespace halvaric
