// Replays one family of retained rows in batches. All progress is the family's checkpoint in the
// store, written in the same transaction as what became of each record.
#pragma once

#include "host/host.hpp"

namespace doskavel {

using namespace host;

Object make_runner_class();

}  // namespace doskavel
