// Makes a started worker the leader of its own process group and pins that group with an anchor.
#pragma once

#include "descriptor.hpp"
#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// (worker facade, start_anchor): the group as recorded in the worker's cleanup authority, from
// now on or already. The caller holds the worker's cleanup lock, and cleans the worker up when
// this fails.
extern Function<Object(Ref, bool)> capture_managed_process_group;

// The same in two steps, so that the anchors of several workers can get ready at once. An anchor
// that nobody waits for ends with its group.
struct StartedAnchor {
  Object group;  // as recorded so far
  Object process;
  Descriptor ready_end;
};
StartedAnchor begin_capture(Ref worker);
Object finish_capture(Ref worker, const StartedAnchor& anchor);

}  // namespace tarnwick
