// Signals and new processes.
#pragma once

#include <signal.h>
#include <time.h>
#include <unistd.h>

namespace tarnwick {

// While one lives, no signal reaches this thread. A process that it makes meanwhile begins like
// that.
class BlockedSignals {
 public:
  BlockedSignals() {
    sigset_t all;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before_);
  }
  ~BlockedSignals() { pthread_sigmask(SIG_SETMASK, &before_, nullptr); }
  BlockedSignals(const BlockedSignals&) = delete;
  BlockedSignals& operator=(const BlockedSignals&) = delete;

 private:
  sigset_t before_;
};

// For a process that begins like that and has left the group in which it was made: drops the
// signals that were sent to that group. What its parent has sent was meant for itself.
inline void drop_signals_to_former_group() {
  sigset_t all;
  sigfillset(&all);
  const timespec at_once{};
  siginfo_t sent;
  int own = 0;
  for (int came; (came = sigtimedwait(&all, &sent, &at_once)) > 0;)
    if (sent.si_pid == getppid()) own = came;
  if (own != 0) raise(own);
}

}  // namespace tarnwick
