// The host's services, each through the name that the module binds for it: read at each use, so
// that rebinding a name takes effect.
#pragma once

#include <initializer_list>
#include <optional>

#include "host/host.hpp"

namespace tarnwick {

double seconds(host::Ref name);  // a constant that is a time

double monotonic();
void sleep_for(double seconds);

// A number of seconds to wait: what is not above zero, or not a number, is none.
inline double waiting_time(double seconds) { return seconds > 0.0 ? seconds : 0.0; }

// A warning of the module's logger, in the host's own notation: warn("Could not …: %s", error).
template <class... A>
void warn(const char* format, const A&... arguments) {
  using namespace host;
  bound("logger"_n).call("warning"_n, format, arguments...);
}

// Whether the host's own functions still stand under these names of one of its modules. Code that
// does their work by system calls of its own may do so only then.
bool unreplaced(host::Ref module, std::initializer_list<const char*> functions);

// A message as it crosses between processes, and back.
host::Object pickled(host::Ref message);
host::Object unpickled(host::Ref message);

std::string platform();  // the host's name for it
bool on_linux();
bool on_darwin();

// Those of the descriptors or process sentinels that are ready within the time; no time, no limit.
host::Object wait_for_sentinels(host::Ref sentinels, std::optional<double> timeout);

}  // namespace tarnwick
