// Reduces a function vocabulary to the rotations that random signal graphs may be built from.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

// (functions, window limit, node limit, registry, log context, template, stage, generator)
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref, host::Ref, host::Ref, host::Ref,
                                   host::Ref, host::Ref)>
    safe_rotations;

// (functions, whether to log, window limit, node limit, registry, log context): the specs of the
// safe rotations, and the reason against each other function by its name.
extern host::Function<std::tuple<host::Object, host::Object>(host::Ref, bool, host::Ref, host::Ref,
                                                             host::Ref, host::Ref)>
    function_safety;

extern host::Function<bool(host::Ref, host::Ref)> is_runtime_transform;
// (function type, reason against its schema or None, log context)
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> unsafe_function_reason;

}  // namespace vostrahel
