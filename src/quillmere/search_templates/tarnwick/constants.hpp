// The names that stand at the top of the module: its imports, its logger, and the constants that
// no single concern owns.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

void bind_constants(host::Module& module);

}  // namespace tarnwick
