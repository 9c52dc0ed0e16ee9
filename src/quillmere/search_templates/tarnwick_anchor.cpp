// The ownership anchor without an interpreter: it stands for `_PROCESS_GROUP_ANCHOR_PROGRAM`,
// with the same command line, and is ready many times as fast. It leaves the worker's group no
// sooner than anybody else, so that the group stays known. Asked to end, it first ends whatever the
// worker has left behind, and when its parent dies, it takes all of the group along: also a worker
// whose candidate has changed its user, for which the kernel forgets the worker's own parent-death
// signal.

#include <dirent.h>
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>
#include <sys/prctl.h>
#include <time.h>
#include <unistd.h>
#include <algorithm>

#include "tarnwick/blocked_signals.hpp"

namespace {

enum class State { alive, ended, collected };

State state_of(pid_t pid) {
  char text[300];
  snprintf(text, sizeof text, "/proc/%d/stat", pid);
  FILE* const file = fopen(text, "r");
  if (file == nullptr) return State::collected;
  const size_t size = fread(text, 1, sizeof text - 1, file);
  fclose(file);
  text[size] = '\0';
  const char* const name_end = strrchr(text, ')');
  if (name_end == nullptr) return State::collected;
  return strchr("ZXx", name_end[2]) == nullptr ? State::alive : State::ended;
}

// Sends the signal to everybody else who lives in this process's group; whether there was anybody.
bool signal_others(int signal) {
  DIR* const processes = opendir("/proc");
  if (processes == nullptr) return false;
  bool found = false;
  while (const dirent* const entry = readdir(processes)) {
    const pid_t pid = atoi(entry->d_name);
    if (pid <= 0 || pid == getpid() || getpgid(pid) != getpgrp() || state_of(pid) != State::alive)
      continue;
    found = true;
    kill(pid, signal);
  }
  closedir(processes);
  return found;
}

// Ends what the worker has left behind, once it has ended itself; whether nothing is left.
bool end_group(int kill_signal) {
  const State worker = state_of(getpgrp());
  if (worker == State::alive) return false;
  // By a worker that is not collected yet, the group stays known without this process.
  if (worker == State::ended) kill(0, kill_signal);
  return !signal_others(kill_signal);
}

}  // namespace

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
  if (is_apart) kill(0, SIGCONT);     // the worker may have been stopped on its way into the group
  if (write(ready_end, "1", 1) != 1) return 1;
  close(ready_end);

  // Asked to end, it looks ever more rarely whether it can: the worker may go on for long.
  timespec pause{};
  do {
    const int came = sigtimedwait(&awaited, nullptr, pause.tv_nsec != 0 ? &pause : nullptr);
    if (came == parent_death_signal) kill(0, kill_signal);
    const bool is_asked = came == term_signal || came == interrupt_signal;
    pause.tv_nsec = is_asked ? 1'000'000 : std::min(pause.tv_nsec * 5 / 4, 100'000'000L);
  } while (pause.tv_nsec == 0 || (is_apart && !end_group(kill_signal)));
}
