// What a batch tells its caller. Every callback of a configuration is optional: one that cannot be
// called is skipped. They are the caller's own code, in which signals are handled as they come.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

template <class... A>
void call_back(Ref config, Ref name, A&&... arguments) {
  const Object callback = config.attr(name);
  if (is_callable(callback)) interruptible([&] { callback(std::forward<A>(arguments)...); });
}

bool is_stop_requested(Ref config);

// One attempt at one candidate.
struct Attempt {
  long long position;
  long long number;
  Object candidate_index;
  Object worker_pid;  // None when no worker is known
  Object candidate;   // the caller's own record
};

Object evaluation_result(const Attempt& attempt, Ref payload, double elapsed);

// Before the attempt's job is sent.
void announce_dispatch(Ref config, long long position, long long attempt, Ref candidate);

struct Progress {
  std::size_t pending_count;
  long long worker_count;
};

// Hands an event to the lifecycle callback, whose errors pass, and then to the progress callback,
// whose errors are only logged.
void send_event(Ref config, Ref event);

template <class... T>
void send_event(Ref config, const char* name, const Progress& progress, const Attempt& attempt,
                const KeywordArgument<T>&... more) {
  send_event(
      config,
      make_dict("event"_k = name, "pending_count"_k = progress.pending_count,
                "worker_count"_k = progress.worker_count, "position"_k = attempt.position,
                "attempt"_k = attempt.number, "candidate_index"_k = attempt.candidate_index,
                "worker_pid"_k = attempt.worker_pid, "candidate"_k = attempt.candidate, more...));
}

}  // namespace tarnwick
