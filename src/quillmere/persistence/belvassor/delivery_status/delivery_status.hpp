// Delivery status: what the service says of uploaded events becomes durable, each event once. A
// rejection is believed only with a signature that the stored lists of keys vouch for.
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

void bind_delivery_status(Module& module);

}  // namespace belvassor
