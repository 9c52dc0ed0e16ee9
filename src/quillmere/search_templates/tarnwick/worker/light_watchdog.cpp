#include "worker/light_watchdog.hpp"

// The sanitizers keep books about a thread's stack that a second process would upset.
#if defined(__linux__) && defined(__x86_64__) && !defined(QUILLMERE_SANITIZE)

#include <errno.h>
#include <sched.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <iterator>
#include <utility>

#include "blocked_signals.hpp"

namespace tarnwick {

namespace {

struct Watch {
  int signal;
  timespec end;  // on the monotonic clock
  // Set by the first of the two: the watchdog that is about to strike, or the worker that is done.
  std::atomic<bool> over;
  pid_t watchdog;  // 0 when the place is free
};

// One is at work; the others may still be ending. Each has the stack of its place until it is
// collected.
constexpr std::size_t places = 32;
Watch watches[places];
alignas(16) char stacks[places][8 * 1024];
Watch* at_work = nullptr;
pid_t worker = 0;

// A forked copy of a worker starts without any.
void forget_those_of_another_process() {
  if (worker == getpid()) return;
  worker = getpid();
  at_work = nullptr;
  for (Watch& watch : watches) watch.watchdog = 0;
}

void collect(Watch& watch) {
  // One that may not be killed, because the worker has changed its user, ends by itself in time.
  if (watch.watchdog == 0 || kill(watch.watchdog, SIGKILL) != 0) return;
  while (waitpid(watch.watchdog, nullptr, __WALL) < 0 && errno == EINTR) {
  }
  watch.watchdog = 0;
}

Watch* free_place() {
  for (Watch& watch : watches) {
    if (watch.watchdog != 0 && waitpid(watch.watchdog, nullptr, WNOHANG | __WALL) != 0)
      watch.watchdog = 0;
    if (watch.watchdog == 0) return &watch;
  }
  return nullptr;
}

// Straight to the kernel: what libc touches on the way, errno first of all, is the worker's.
template <class... A>
inline long system_call(long number, A... arguments) {
  const long values[4] = {(long)arguments...};
  register long fourth asm("r10") = values[3];
  long result;
  asm volatile("syscall"
               : "=a"(result)
               : "a"(number), "D"(values[0]), "S"(values[1]), "d"(values[2]), "r"(fourth)
               : "rcx", "r11", "memory");
  return result;
}

// The watchdog's whole life. All signals stay blocked: a handler that the candidate has installed
// would run here, in the worker's memory, and what the candidate sends to its group must not end
// the watch.
int keep_watch(void* argument) {
  Watch& watch = *static_cast<Watch*>(argument);
  system_call(SYS_prctl, PR_SET_PDEATHSIG, SIGKILL);
  if (system_call(SYS_getppid) != worker) return 0;
  while (system_call(SYS_clock_nanosleep, CLOCK_MONOTONIC, TIMER_ABSTIME, &watch.end, nullptr) ==
         -EINTR) {
  }
  if (watch.over.exchange(true)) return 0;
  const bool leads_group = system_call(SYS_getpgid, worker) == worker;
  system_call(SYS_kill, leads_group ? -worker : worker, watch.signal);
  return 0;
}

timespec from_now(double seconds) {
  constexpr long long nanoseconds = 1'000'000'000;
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  // Decades are for ever.
  const long long end = now.tv_sec * nanoseconds + now.tv_nsec +
                        static_cast<long long>(std::min(seconds, 1e9) * nanoseconds);
  return {end / nanoseconds, end % nanoseconds};
}

}  // namespace

bool start_light_watchdog(double seconds, int signal) {
  forget_those_of_another_process();
  Watch* const watch = free_place();
  if (watch == nullptr) return false;
  watch->signal = signal;
  watch->end = from_now(seconds);
  watch->over = false;

  const BlockedSignals starting;
  // No signal tells of its end, so waiting for "any child" passes it over.
  const pid_t watchdog = clone(keep_watch, std::end(stacks[watch - watches]), CLONE_VM, watch);
  if (watchdog < 0) return false;
  watch->watchdog = watchdog;
  at_work = watch;
  return true;
}

void end_light_watchdog() {
  forget_those_of_another_process();
  Watch* const watch = std::exchange(at_work, nullptr);
  if (watch == nullptr) return;
  const bool in_time = !watch->over.exchange(true);
  kill(watch->watchdog, SIGKILL);
  // Its signal may be on the way, and would hit the next candidate.
  if (!in_time) collect(*watch);
}

void collect_light_watchdogs() {
  forget_those_of_another_process();
  for (Watch& watch : watches) collect(watch);
}

}  // namespace tarnwick

#else

namespace tarnwick {

bool start_light_watchdog(double, int) { return false; }

void end_light_watchdog() {}

void collect_light_watchdogs() {}

}  // namespace tarnwick

#endif
