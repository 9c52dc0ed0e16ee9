// What a batch tells its caller. Every callback of a configuration is optional: one that cannot be
// called is skipped. They are the caller's own code, in which signals are handled as they come.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

template <class... A>
void call_back(host::Ref config, host::Ref name, const A&... arguments) {
  const host::Object callback = config.attr(name);
  if (host::is_callable(callback)) host::interruptible([&] { callback(arguments...); });
}

bool is_stop_requested(host::Ref config);

// One attempt at one candidate.
struct Attempt {
  long long position;
  long long number;
  host::Object candidate_index;
  host::Object worker_pid;  // None when no worker is known
  host::Object candidate;   // the caller's own record
};

// Before the attempt's job is sent.
void announce_dispatch(host::Ref config, long long position, long long attempt,
                       host::Ref candidate);

struct Progress {
  std::size_t pending_count;
  long long worker_count;
};

// Hands an event to the lifecycle callback, whose errors pass, and then to the progress callback,
// whose errors are only logged.
void send_event(host::Ref config, host::Ref event);

template <class... T>
void send_event(host::Ref config, const char* name, const Progress& progress,
                const Attempt& attempt, const host::KeywordArgument<T>&... more) {
  using namespace host;
  send_event(
      config,
      make_dict("event"_k = name, "pending_count"_k = progress.pending_count,
                "worker_count"_k = progress.worker_count, "position"_k = attempt.position,
                "attempt"_k = attempt.number, "candidate_index"_k = attempt.candidate_index,
                "worker_pid"_k = attempt.worker_pid, "candidate"_k = attempt.candidate, more...));
}

}  // namespace tarnwick
