// Holding the locks of several workers at once.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// A context manager over the locks of all distinct workers. They are taken in one fixed order, so
// that two cleanups never wait for each other; it hands out the authorities in that order.
extern Function<Object(Ref)> locked_process_cleanup_authorities;

}  // namespace tarnwick
