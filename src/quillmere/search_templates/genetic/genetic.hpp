// What every file of the genetic template begins with.
#pragma once

#include "host/host.hpp"

namespace genetic {

using namespace host;

// The engine's functions are found by name at each call, so that a replacement made there takes
// effect: engine.get().call("name"_n, …)
inline const Global engine{"_engine"};
inline const Global tarnwick{"_tarnwick"};  // the batch evaluator's module

}  // namespace genetic
