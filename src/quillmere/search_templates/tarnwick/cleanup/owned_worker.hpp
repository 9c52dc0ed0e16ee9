// The process object that the batch driver works with: it looks like the host's, but every
// operation that observes or ends the worker holds the worker's lock, and a started worker leads
// a process group of its own that an anchor keeps from being mistaken for another.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

Object make_owned_worker_class();  // _OwnedWorkerProcess

}  // namespace tarnwick
