// The end of a set of workers: asked, then forced, then proved gone with all their groups, and
// only then collected. A worker whose end is proved keeps its record and is left alone for good.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// One worker; when its end cannot be proved, once more with the second time.
Object terminate_patiently(Ref process, Ref timeout, const std::function<Object()>& second_timeout);

}  // namespace tarnwick
