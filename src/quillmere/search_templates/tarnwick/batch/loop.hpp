// The course of a batch, from the start of its workers until nothing is pending.
#pragma once

#include "batch/batch.hpp"

namespace tarnwick {

void run(Batch& batch);

}  // namespace tarnwick
