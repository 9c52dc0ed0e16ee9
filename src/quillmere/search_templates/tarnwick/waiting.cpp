/*
 * Polls descriptors with the interpreter lock released, and reports an interrupting signal as
 * nothing ready.
 */
#include "waiting.hpp"

#include <cerrno>
#include <cmath>

#include "host/host.hpp"

using namespace host;

namespace tarnwick {

void wait_for(std::span<pollfd> descriptors, double timeout) {
  // Rounded up, so that 0.0004 seconds wait one millisecond instead of returning at once.
  const int milliseconds = static_cast<int>(std::ceil(timeout * 1000.0));
  int ready;
  Py_BEGIN_ALLOW_THREADS;
  ready = poll(descriptors.data(), descriptors.size(), milliseconds);
  Py_END_ALLOW_THREADS;
  if (ready >= 0) return;
  if (errno != EINTR) {
    PyErr_SetFromErrno(PyExc_OSError);
    throw Error{};
  }
  for (pollfd& descriptor : descriptors) descriptor.revents = 0;
}

}  // namespace tarnwick
