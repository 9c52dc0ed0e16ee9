// The random-weighted search template.
#pragma once

#include "host/host.hpp"

namespace halvaric {

using namespace host;

inline const Global engine{"_engine"};

// A function of the engine module, found by name at each call, so that a replacement made there
// takes effect.
template <class... A>
Object support(Ref function, A&&... arguments) {
  return engine.get().call(function, std::forward<A>(arguments)...);
}

// Numbers stay the host's integers: an era may hold one beyond 64 bits.
inline bool less(Ref left, long right) { return left.less(to_object(right)); }

// graphs.cpp
extern Function<Object(Ref, Ref, Ref, Ref)> graphs;

// candidate.cpp
extern Function<Object(Ref, Ref)> simulate_candidate;       // (context, candidate)
extern Function<Object(Ref, Ref)> backtest_timing_payload;  // (context, graph)
extern Function<void(Ref, Ref, Ref)> record_result;         // (context, graph, process result)
// (context, batch size, workers, candidates, terminal reason, failures, elapsed seconds)
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> record_run_metrics;

// managed_run.cpp
extern Function<Object(Ref, Ref)> process_count;  // (context, number of candidates)
extern Function<void(Ref, Ref)> run_managed;      // (context, template or None)

// template.cpp
extern Function<bool(Ref)> can_run_managed;
extern Function<Object(Ref, Ref)> positive_int;
extern Function<Object(Ref, Ref)> positive_float;
extern Function<Object(Ref, Ref)> with_config;
extern Function<Object(Ref)> default_template;
extern Function<Object(Ref)> analyze;
Object make_template_class();

}  // namespace halvaric
