// Tells in the log what was left out of a search, for whom and why.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

using Labels = std::tuple<host::Object, host::Object, host::Object>;  // template, stage, generator

// A log context with all three labels: its own, else the given ones.
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref, host::Ref)>
    generation_log_context;

extern host::Function<Labels(host::Ref)> halvaric_log_context;
extern host::Function<Labels(host::Ref)> generation_context;
extern host::Function<host::Object(host::Ref)> exclusion_logger;

// (reason, name, log context)
extern host::Function<void(host::Ref, host::Ref, host::Ref)> log_exclusion;

}  // namespace vostrahel
