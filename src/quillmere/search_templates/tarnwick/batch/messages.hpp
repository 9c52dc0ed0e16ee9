// What follows from what a worker says.
#pragma once

#include "batch/batch.hpp"

namespace tarnwick {

void handle_result_message(Batch& batch, host::Ref message);

}  // namespace tarnwick
