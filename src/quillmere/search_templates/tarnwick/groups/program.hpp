// Starting programs beside a caller's threads. The host's `subprocess` learns through a pipe that a
// start went well, and waits as long as any process keeps that pipe open that was forked meanwhile.
// Here the kernel itself says so.
#pragma once

#include "descriptor.hpp"
#include "host/host.hpp"

namespace tarnwick {

// A started program, with those members of the host's `Popen` that are used here:
// pid, returncode, poll(), wait(timeout=None), kill().
extern host::Record started_program;

// The number under which a program finds the descriptor that it was given.
constexpr int given_end = 3;

// Starts `arguments` by the file `executable`, or else by the one that they name first. The program
// gets `end`, if there is one, the null device for its standard streams, and nothing else that is
// open here. It joins a process group, or leads a session of its own when that is None.
host::Object start_program(host::Ref arguments, host::Ref executable, host::Ref process_group,
                           const Descriptor& end = {});

// The kinds of error that starting or ending a program may raise.
host::Object child_errors();

// Runs a step of ending a program that may have ended by itself. False when it raised one of these.
template <class Step>
bool regardless(Step step) {
  try {
    step();
    return true;
  } catch (const host::Error&) {
    const host::Caught error;
    if (!error.is(child_errors())) error.rethrow();
    return false;
  }
}

}  // namespace tarnwick
