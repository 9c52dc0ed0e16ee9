// The liquidity metric: how liquid the instruments are in which a signal puts its weight, and
// whether that is enough.
#pragma once

#include "host/host.hpp"

namespace lunestrom {

using namespace host;

inline const Global numpy{"np"};

// transform.cpp
void bind_transform_names(Module& module);
extern Function<void(Ref, Ref)> validate_transform;
extern Function<Object()> load_rotation;
extern Function<Object(Ref, Ref)> apply_rotation;
extern Function<Object(Ref, Ref, Ref)> transformed_values;

// metric.cpp
void remember_numpy_sums();
extern Function<double(Ref, Ref, Ref, Ref)> compute_metric;

// gate.cpp
extern Record gate_verdict;
extern Function<Object(Ref, Ref, Ref)> field_value;
extern Function<Object(Ref, Ref)> evaluate_gate;

}  // namespace lunestrom
