#pragma once

#include <poll.h>

#include <span>

namespace tarnwick {

// Waits until one of the descriptors is ready, a signal comes or the time in seconds is over.
// `revents` tells which are ready.
void wait_for(std::span<pollfd> descriptors, double timeout);

}  // namespace tarnwick
