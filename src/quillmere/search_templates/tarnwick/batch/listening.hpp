// The parent's ends of the queues on which workers answer.
#pragma once

#include "batch/batch.hpp"

namespace tarnwick {

// Handles every start signal that waits.
void drain_started_queue(Batch& batch);

// The next answer that arrives within the time, or null. Start signals that come meanwhile are
// handled without ending the wait.
host::Object get_queue_message(Batch& batch, double timeout);

// A worker that was killed while it answered leaves half an answer, and holds the lock under which
// all workers answer. Clears both away.
void clear_cut_off_answer(Batch& batch);

}  // namespace tarnwick
