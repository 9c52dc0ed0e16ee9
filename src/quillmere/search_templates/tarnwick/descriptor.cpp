/*
 * Opens pipes and pidfds through Python's os module and closes them, passing over an OSError.
 */
#include "descriptor.hpp"

namespace tarnwick {

void Descriptor::close() {
  if (!number_) return;
  // Emptied first, so that a second close does nothing.
  const Object number = release();
  finally([&number] {
    attempt({PyExc_OSError}, [&] { return bound("os"_n).call("close"_n, number); });
  });
}

Pipe open_pipe() {
  const Object ends = bound("os"_n).call("pipe"_n);
  return {.write_end = Descriptor{ends.item(1)}, .read_end = Descriptor{ends.item(0)}};
}

Descriptor open_pidfd(Ref pid) { return Descriptor{bound("os"_n).call("pidfd_open"_n, pid)}; }

}  // namespace tarnwick
