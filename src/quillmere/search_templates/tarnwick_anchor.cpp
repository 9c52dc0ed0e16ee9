// The ownership anchor without an interpreter: it stands for `_PROCESS_GROUP_ANCHOR_PROGRAM`,
// with the same command line, and is ready many times as fast. When its parent dies, it also takes
// the worker's group along: programs that a candidate has started, and a worker whose candidate has
// changed its user, for which the kernel forgets the worker's own parent-death signal.

#include <signal.h>
#include <stdlib.h>
#include <sys/prctl.h>
#include <time.h>
#include <unistd.h>

#include "tarnwick/blocked_signals.hpp"

int main(int count, char** arguments) {
  if (count != 11) return 1;
  // In front of these stand the interpreter, its options and the program's text.
  const int ready_end = atoi(arguments[5]);
  const pid_t parent = atoi(arguments[6]);
  const int parent_death_operation = atoi(arguments[7]);
  const int kill_signal = atoi(arguments[8]);
  const int term_signal = atoi(arguments[9]);
  const int interrupt_signal = atoi(arguments[10]);

  const tarnwick::BlockedSignals for_ever;
  tarnwick::drop_signals_to_former_group();
  sigset_t awaited;
  sigfillset(&awaited);

  if (getppid() != parent) return 1;
  const bool is_apart = getpgrp() != getpgid(parent);
  const int parent_death_signal = is_apart ? SIGRTMAX : kill_signal;
  if (prctl(parent_death_operation, parent_death_signal, 0, 0, 0) != 0) return 1;
  if (getppid() != parent) return 1;  // it died before the kernel was asked to tell
  if (write(ready_end, "1", 1) != 1) return 1;
  close(ready_end);

  for (;;) {
    const int came = sigwaitinfo(&awaited, nullptr);
    if (came == parent_death_signal) kill(0, kill_signal);
    if (came == term_signal || came == interrupt_signal) return 0;
  }
}
