// The end of a set of workers: asked, then forced, then proved gone with all their groups, and
// only then collected. A worker whose end is proved keeps its record and is left alone for good.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// One worker; when its end cannot be proved, once more with the second time.
host::Object terminate_patiently(host::Ref process, host::Ref timeout, host::Ref second_timeout);

}  // namespace tarnwick
