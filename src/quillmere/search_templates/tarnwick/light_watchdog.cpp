#include "light_watchdog.hpp"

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
#include <iterator>
#include <span>

namespace {

struct Watch {
  pid_t worker;
  int signal;
  timespec end;  // on the monotonic clock

  pid_t watchdog;  // 0 when the place is free
  bool dismissed;
};

// One is at work; the others, dismissed, may still be ending. Each has the stack of its place until
// it is collected.
constexpr std::size_t places = 32;
Watch watches[places];
alignas(16) char stacks[places][8 * 1024];

// The watchdogs of this process. A forked copy of a worker starts without any.
std::span<Watch> own_watches() {
  if (watches[0].worker != getpid())
    for (Watch& watch : watches) watch = {.worker = getpid()};
  return watches;
}

Watch* find(pid_t watchdog) {
  for (Watch& watch : own_watches())
    if (watch.watchdog == watchdog) return &watch;
  return nullptr;
}

// A place for the next watchdog, if there is one; looks whether dismissed ones have ended.
Watch* free_place() {
  for (Watch& watch : own_watches()) {
    if (watch.dismissed && waitpid(watch.watchdog, nullptr, WNOHANG | __WALL) != 0)
      watchdog_collected(watch.watchdog);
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

// The watchdog's whole life. It starts with all signals blocked.
int keep_watch(void* argument) {
  const Watch& watch = *static_cast<const Watch*>(argument);
  // A handler that the candidate has installed would run here, in the worker's memory. So only
  // SIGTERM comes through, and it ends the watchdog.
  constexpr long set_size = 8;
  const unsigned long default_action[4] = {};
  const unsigned long all_but_terminate = ~(1UL << (SIGTERM - 1));
  system_call(SYS_rt_sigaction, SIGTERM, default_action, nullptr, set_size);
  system_call(SYS_rt_sigprocmask, SIG_SETMASK, &all_but_terminate, nullptr, set_size);

  system_call(SYS_prctl, PR_SET_PDEATHSIG, SIGKILL);
  if (system_call(SYS_getppid) != watch.worker) return 0;
  while (system_call(SYS_clock_nanosleep, CLOCK_MONOTONIC, TIMER_ABSTIME, &watch.end, nullptr) ==
         -EINTR) {
  }
  const bool leads_group = system_call(SYS_getpgid, watch.worker) == watch.worker;
  system_call(SYS_kill, leads_group ? -watch.worker : watch.worker, watch.signal);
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

pid_t start_light_watchdog(double seconds, int signal) {
  Watch* const watch = free_place();
  if (watch == nullptr) return 0;
  watch->signal = signal;
  watch->end = from_now(seconds);

  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  // No signal tells of its end, so waiting for "any child" passes it over.
  const pid_t watchdog = clone(keep_watch, std::end(stacks[watch - watches]), CLONE_VM, watch);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  watch->watchdog = std::max(watchdog, 0);
  return watch->watchdog;
}

bool dismiss_light_watchdog(pid_t watchdog) {
  Watch* const watch = find(watchdog);
  if (watch == nullptr || free_place() == nullptr) return false;
  kill(watchdog, SIGKILL);
  watch->dismissed = true;
  return true;
}

int options_to_collect(pid_t watchdog) { return find(watchdog) != nullptr ? __WALL : 0; }

void watchdog_collected(pid_t watchdog) {
  if (Watch* const watch = find(watchdog)) {
    watch->watchdog = 0;
    watch->dismissed = false;
  }
}

std::vector<pid_t> dismissed_watchdogs() {
  std::vector<pid_t> found;
  for (const Watch& watch : own_watches())
    if (watch.dismissed) found.push_back(watch.watchdog);
  return found;
}

#else

pid_t start_light_watchdog(double, int) { return 0; }

bool dismiss_light_watchdog(pid_t) { return false; }

int options_to_collect(pid_t) { return 0; }

void watchdog_collected(pid_t) {}

std::vector<pid_t> dismissed_watchdogs() { return {}; }

#endif
