// What a loader makes of a retained row, and what a runner reports of a batch.
#pragma once

#include "host/host.hpp"

namespace doskavel {

using namespace host;

extern const Record backfill_record;  // refuses events that are not those of its row
extern const Record batch_result;

}  // namespace doskavel
