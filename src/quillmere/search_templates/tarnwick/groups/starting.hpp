// The one place that starts processes. Other threads of the caller start some, too, and whatever is
// forked keeps everything open that was open at that moment. So nothing here is told by a pipe that
// closes, as the host's own ways are: neither that a program has started nor that a worker has
// ended. And a worker is forked when no other thread waits for such a pipe of its own.
#pragma once

#include "descriptor.hpp"
#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// The exit code of a process whose status somebody else has collected: a caller's handler for ended
// children, or the system when the caller ignores them.
constexpr int unknown_exit = 255;

// Starts the host's process object `process`. Where the system has pidfds, its sentinel is one.
void start_forked(Ref process);

Object make_worker_launcher_class();  // how such an object then makes its process

// A started program, with those members of the host's `Popen` that are used here:
// pid, returncode, poll(), wait(timeout=None), kill().
extern Record started_program;

// The number under which a program finds the descriptor that it was given. (From a caller's `Popen`
// it gets the descriptor under its own.)
constexpr int given_end = 3;

// Whether `subprocess.Popen` is the host's own. Another one is what starts all programs.
bool has_own_popen();

// Starts `arguments` by the file `executable`, or else by the one that they name first. The program
// gets `end`, if there is one, the null device for its standard streams, and nothing else that is
// open here. It joins a process group, or leads a session of its own when that is None.
Object start_program(Ref arguments, Ref executable, Ref process_group, const Descriptor& end = {});

// The kinds of error that starting or ending a program may raise.
Object child_errors();

// Runs a step of ending a program that may have ended by itself. False when it raised one of these.
template <class Step>
bool regardless(Step step) {
  try {
    step();
    return true;
  } catch (const Error&) {
    const Caught error;
    if (!error.is(child_errors())) error.rethrow();
    return false;
  }
}

}  // namespace tarnwick
