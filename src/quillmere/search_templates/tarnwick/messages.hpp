// What follows from what a worker says.
#pragma once

#include "batch.hpp"

void handle_result_message(Batch& batch, host::Ref message);

// Progress of any kind gives the batch a new budget of idleness.
void note_progress(Batch& batch);
