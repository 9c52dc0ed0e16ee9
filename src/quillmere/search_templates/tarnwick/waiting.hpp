#pragma once

#include <poll.h>

#include <optional>
#include <span>

namespace tarnwick {

// Waits until one of the descriptors is ready, a signal comes or the time in seconds is over;
// without a time there is no limit. `revents` tells which are ready.
void wait_for(std::span<pollfd> descriptors, std::optional<double> timeout);

// Whether a read would return at once; never so for -1, which is no descriptor.
bool can_be_read(int descriptor);

}  // namespace tarnwick
