// What follows from what a worker says, given as it came from the worker.
#pragma once

#include "batch/batch.hpp"

namespace tarnwick {

using namespace host;

void handle_message(Batch& batch, Worker& worker, Ref message);

}  // namespace tarnwick
