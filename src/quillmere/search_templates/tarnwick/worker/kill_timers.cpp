#include "worker/kill_timers.hpp"

#include <signal.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>

namespace tarnwick {

namespace {

// The kernel sends a timer's signal to one process only. So the first timer calls a handler that
// ends the group. The second ends the process itself, if the candidate has blocked all signals, put
// another handler in place, or stopped its own process.
timer_t group_timer;
timer_t process_timer;
constexpr double time_for_handler = 0.1;

void end_group(int) { kill(getpgrp() == getpid() ? 0 : getpid(), SIGKILL); }

bool create_timer(int signal, timer_t& timer) {
  sigevent event{};
  event.sigev_notify = SIGEV_SIGNAL;
  event.sigev_signo = signal;
  return timer_create(CLOCK_MONOTONIC, &event, &timer) == 0;
}

// A forked process has none of its parent's.
pid_t owner = 0;
bool are_created = false;

bool own_timers() {
  if (owner != getpid()) {
    owner = getpid();
    are_created = create_timer(SIGRTMAX, group_timer) && create_timer(SIGKILL, process_timer);
  }
  return are_created;
}

// Whether the timer was still running. No time stops it.
bool set_timer(timer_t timer, double seconds) {
  const auto whole = static_cast<time_t>(seconds);
  const itimerspec next{{}, {whole, static_cast<long>((seconds - whole) * 1e9)}};
  itimerspec before{};
  timer_settime(timer, 0, &next, &before);
  return before.it_value.tv_sec != 0 || before.it_value.tv_nsec != 0;
}

}  // namespace

bool start_kill_timers(double seconds) {
  if (!own_timers()) return false;
  struct sigaction action {};
  action.sa_handler = end_group;
  action.sa_flags = SA_ONSTACK;
  sigaction(SIGRTMAX, &action, nullptr);
  seconds = std::min(seconds, 1e9);  // decades are for ever
  set_timer(process_timer, seconds + time_for_handler);
  set_timer(group_timer, seconds);
  return true;
}

void stop_kill_timers() {
  if (owner != getpid()) return;
  while (!set_timer(group_timer, 0)) pause();  // for the end, which would hit the next candidate
  set_timer(process_timer, 0);
}

}  // namespace tarnwick
