// What follows from what a worker says, given as it came from the worker.
#pragma once

#include "batch/batch.hpp"

namespace tarnwick {

void handle_message(Batch& batch, Worker& worker, host::Ref message);

}  // namespace tarnwick
