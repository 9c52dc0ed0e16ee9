// The identity of the process group that a worker leads: taken when the worker has started, and
// checked again before the group is signalled, because ids are given out anew.
#pragma once

#include "cleanup_records.hpp"
#include "host/host.hpp"

namespace tarnwick {

using namespace host;

extern Record owned_process_group;
extern Record worker_identity;

// What a step of taking ownership gives. An error of these kinds becomes the cause of a
// ProcessCleanupError; `reason` tells it.
template <class Step, class Reason>
Object established(Ref kinds, Step step, Reason reason) {
  try {
    return step();
  } catch (const Error&) {
    const Caught error;
    if (!error.is(kinds)) error.rethrow();
    raise_cleanup_error(reason(error.value()), error.value());
  }
}

// The group that a process leads, without an anchor; None when it leads none.
extern Function<Object(Ref)> owned_process_group_id;

// True while the group is the recorded one, False when it must not be signalled, None when the
// process that would tell is gone.
extern Function<Object(Ref, Ref)> owned_process_group_identity_is_current;

extern Function<Object(Ref)> process_worker_identity;

}  // namespace tarnwick
