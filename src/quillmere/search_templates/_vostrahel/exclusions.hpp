// Tells in the log what was left out of a search, for whom and why.
#pragma once

#include "host/host.hpp"

#include <tuple>

namespace vostrahel {

using namespace host;

using Labels = std::tuple<Object, Object, Object>;  // template, stage, generator

// A log context with all three labels: its own, else the given ones.
extern Function<Object(Ref, Ref, Ref, Ref)> generation_log_context;

extern Function<Labels(Ref)> halvaric_log_context;
extern Function<Labels(Ref)> generation_context;
extern Function<Object(Ref)> exclusion_logger;

// (reason, name, log context)
extern Function<void(Ref, Ref, Ref)> log_exclusion;

}  // namespace vostrahel
