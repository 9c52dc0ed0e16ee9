// Workers that have ended by themselves or were killed: each is charged to the candidate that it
// was running, and replaced.
#pragma once

#include "batch/batch.hpp"

namespace tarnwick {

using namespace host;

struct EndedWorker {
  Worker& worker;
  Object exitcode;
};

// The workers whose end was not handled yet.
std::vector<EndedWorker> ended_workers(Batch& batch);

// To be called when everything is read that these workers had said.
void handle_dead_workers(Batch& batch, const std::vector<EndedWorker>& ended);

}  // namespace tarnwick
