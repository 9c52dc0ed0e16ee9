#include "light_watchdog.hpp"

// The sanitizers keep books about a thread's stack that a second process would upset.
#if defined(__linux__) && (defined(__x86_64__) || defined(__aarch64__)) && \
    !defined(QUILLMERE_SANITIZE)

#include <errno.h>
#include <sched.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

#include <algorithm>

namespace {

struct Watch {
  pid_t worker;
  int signal;
  timespec end;  // on the monotonic clock

  pid_t watchdog;  // 0 when there is none; a forked copy of the worker has none either
  alignas(16) char stack[16 * 1024];
};

Watch watch;

// Straight to the kernel: what libc touches on the way, errno first of all, is the worker's.
template <class... A>
inline long system_call(long number, A... arguments) {
  const long values[4] = {(long)arguments...};
#ifdef __x86_64__
  long result;
  register long fourth asm("r10") = values[3];
  asm volatile("syscall"
               : "=a"(result)
               : "a"(number), "D"(values[0]), "S"(values[1]), "d"(values[2]), "r"(fourth)
               : "rcx", "r11", "memory");
  return result;
#else
  register long code asm("x8") = number;
  register long first asm("x0") = values[0];
  register long second asm("x1") = values[1];
  register long third asm("x2") = values[2];
  register long fourth asm("x3") = values[3];
  asm volatile("svc 0" : "+r"(first) : "r"(code), "r"(second), "r"(third), "r"(fourth) : "memory");
  return first;
#endif
}

// The watchdog's whole life. It starts with all signals blocked.
int keep_watch(void*) {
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
  timespec time;
  clock_gettime(CLOCK_MONOTONIC, &time);
  const double whole = std::min(seconds, 1e9);  // decades are for ever
  time.tv_sec += static_cast<time_t>(whole);
  time.tv_nsec += static_cast<long>((whole - static_cast<time_t>(whole)) * 1e9);
  if (time.tv_nsec >= 1'000'000'000) {
    time.tv_nsec -= 1'000'000'000;
    ++time.tv_sec;
  }
  return time;
}

}  // namespace

pid_t start_light_watchdog(double seconds, int signal) {
  const pid_t worker = getpid();
  if (watch.watchdog != 0 && watch.worker == worker) return 0;
  watch.worker = worker;
  watch.signal = signal;
  watch.end = from_now(seconds);

  sigset_t all, before;
  sigfillset(&all);
  pthread_sigmask(SIG_SETMASK, &all, &before);
  const pid_t watchdog =
      clone(keep_watch, watch.stack + sizeof watch.stack, CLONE_VM | SIGCHLD, nullptr);
  pthread_sigmask(SIG_SETMASK, &before, nullptr);
  watch.watchdog = std::max(watchdog, 0);
  return watch.watchdog;
}

void watchdog_collected(pid_t watchdog) {
  if (watch.watchdog == watchdog) watch.watchdog = 0;
}

#else

pid_t start_light_watchdog(double, int) { return 0; }

void watchdog_collected(pid_t) {}

#endif
