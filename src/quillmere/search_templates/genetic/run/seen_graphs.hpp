// The structures that a run has had: like a set of their keys, but made for runs of weeks. A key
// takes a kilobyte, so only a number made from it is kept.
#pragma once

#include "genetic.hpp"

namespace genetic {

Object make_seen_graphs();  // an empty one

}  // namespace genetic
