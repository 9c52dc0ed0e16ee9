// The host's services, each through the name that the module binds for it: read at each use, so
// that rebinding a name takes effect.
#pragma once

#include <initializer_list>
#include <optional>

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

double seconds(Ref name);  // a constant that is a time

double monotonic();
void sleep_for(double seconds);

// A number of seconds to wait: what is not above zero, or not a number, is none.
inline double waiting_time(double seconds) { return seconds > 0.0 ? seconds : 0.0; }

// A warning of the module's logger, in the host's own notation: warn("Could not …: %s", error).
template <class... A>
void warn(const char* format, A&&... arguments) {
  bound("logger"_n).call("warning"_n, format, std::forward<A>(arguments)...);
}

// Whether the host's own functions still stand under these names of one of its modules. Code that
// does their work by system calls of its own may do so only then.
bool unreplaced(Ref module, std::initializer_list<const char*> functions);

// The host's own context for forked processes, whatever context a caller makes them with, and a
// semaphore of it that lets nobody through yet.
Object own_context();
Object closed_semaphore();

// A message as it crosses between processes, and back.
Object pickled(Ref message);
Object unpickled(Ref message);

std::string platform();  // the host's name for it
bool on_linux();
bool on_darwin();

// Those of the descriptors or process sentinels that are ready within the time; no time, no limit.
Object wait_for_sentinels(Ref sentinels, std::optional<double> timeout);

}  // namespace tarnwick
