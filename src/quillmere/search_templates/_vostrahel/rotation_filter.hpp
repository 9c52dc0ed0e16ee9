// Reduces a function vocabulary to the rotations that random signal graphs may be built from.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

using namespace host;

// (functions, window limit, node limit, registry, log context, template, stage, generator)
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> safe_rotations;

// (functions, whether to log, window limit, node limit, registry, log context): the specs of the
// safe rotations, and the reason against each other function by its name.
extern Function<std::tuple<Object, Object>(Ref, bool, Ref, Ref, Ref, Ref)> function_safety;

extern Function<bool(Ref, Ref)> is_runtime_transform;
// (function type, reason against its schema or None, log context)
extern Function<Object(Ref, Ref, Ref)> unsafe_function_reason;

}  // namespace vostrahel
