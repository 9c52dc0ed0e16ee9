// The names that stand at the top of the module: its imports, its logger, and the constants that
// no single concern owns.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

void bind_constants(Module& module);

}  // namespace tarnwick
