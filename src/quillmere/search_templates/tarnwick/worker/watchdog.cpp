#include "worker/watchdog.hpp"

#include <signal.h>
#include <unistd.h>

#include "outside.hpp"
#include "worker/kill_timers.hpp"
#include "worker/parent_ties.hpp"

namespace tarnwick {

namespace {

// --- the watchdog's own process ---------------------------------------------------------

// Ends a process that was forked meanwhile, however that leaves the scope: it would go on with the
// worker's next job. A caller's own `fork` may have made none.
class EndOfCopies {
 public:
  ~EndOfCopies() {
    if (is_copy()) _exit(0);
  }
  bool is_copy() const { return getpid() != owner_; }
  bool is_orphan() const { return is_copy() && getppid() != owner_; }

 private:
  const pid_t owner_ = getpid();
};

void watch(Ref worker, double budget, const EndOfCopies& maker) {
  const Object os = bound("os"_n);
  set_parent_death_signal(bound("_SIGKILL"_n));
  // A worker that ended before this point sends nothing: without this look the watchdog would
  // sleep out the whole budget, and hold open whatever it inherited.
  if (maker.is_orphan()) return;
  sleep_for(budget);

  const Object kill = bound("_SIGKILL"_n);
  if (!attempt({PyExc_ProcessLookupError}, [&] { return os.call("kill"_n, worker, 0); })) return;
  const auto group = attempt({PyExc_OSError}, [&] { return os.call("getpgid"_n, worker); });
  if (group && group->equals(worker))
    attempt({PyExc_ProcessLookupError}, [&] { return os.call("killpg"_n, *group, kill); });
  else
    os.call("kill"_n, worker, kill);
}

// --- ending it from the worker ----------------------------------------------------------

// Whether there is nothing left to wait for; a wait that fails is logged and is the last one.
bool collected(Ref pid, int options, const char* failure) {
  try {
    return bound("os"_n).call("waitpid"_n, pid, options).item(0).equals(pid);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_OSError)) error.rethrow();
    if (!error.is(PyExc_ChildProcessError)) warn(failure, error.value());
    return true;
  }
}

enum class Signalled { yes, already_gone, refused };

Signalled send(Ref pid, Ref signal, const char* failure) {
  try {
    bound("os"_n).call("kill"_n, pid, signal);
    return Signalled::yes;
  } catch (const Error&) {
    const Caught error;
    if (error.is(PyExc_ProcessLookupError)) return Signalled::already_gone;
    if (!error.is(PyExc_OSError)) error.rethrow();
    warn(failure, error.value());
    return Signalled::refused;
  }
}

// The sleep of a watchdog, or nothing when the candidate has to run without one.
std::optional<double> usable_budget(Ref timeout) {
  const auto budget = if_readable([&] { return to_double(timeout); });
  if (!budget) return std::nullopt;
  return *budget > 0.001 ? *budget : 0.001;
}

// Whether timers may do by themselves what the two functions do through the host.
bool timers_will_do() {
  return all_own(start_worker_watchdog, stop_worker_watchdog, set_parent_death_signal) &&
         unreplaced(bound("time"_n), {"sleep"}) &&
         unreplaced(bound("os"_n),
                    {"fork", "getppid", "kill", "killpg", "getpgid", "waitpid", "_exit"}) &&
         bound("_SIGKILL"_n).equals(to_object(SIGKILL));
}

}  // namespace

Function<Object(Ref)> start_worker_watchdog{
    "_start_worker_watchdog(timeout_seconds: float) -> int | None", [](Ref timeout) -> Object {
  const auto budget = usable_budget(timeout);
  if (!budget) return None;
  const Object os = bound("os"_n);
  const Object worker = os.call("getpid"_n);
  const EndOfCopies maker;
  Object pid;
  try {
    pid = os.call("fork"_n);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_OSError)) error.rethrow();
    warn("Could not start process-evaluation watchdog: %s", error.value());
    return None;
  }
  if (pid.truth()) return to_int(pid);
  run_both([&] { watch(worker, *budget, maker); }, [&] { os.call("_exit"_n, 0); });
  return None;
}};

Function<void(Ref)> stop_worker_watchdog{"_stop_worker_watchdog(watchdog_pid: int | None) -> None",
                                         [](Ref watchdog) {
  if (watchdog.is_none()) return;
  const Object pid = to_int(watchdog);
  const int at_once = from_object<int>(bound("os"_n).attr("WNOHANG"_n));
  if (collected(pid, at_once, "Could not inspect process-evaluation watchdog: %s")) return;
  if (send(pid, bound("signal"_n).attr("SIGTERM"_n),
           "Could not stop process-evaluation watchdog: %s") != Signalled::yes)
    return;

  const char* const failure = "Could not reap process-evaluation watchdog: %s";
  const double deadline = monotonic() + seconds("_WORKER_WATCHDOG_STOP_GRACE_SECONDS"_n);
  for (;;) {
    if (collected(pid, at_once, failure)) return;
    if (monotonic() >= deadline) break;
    sleep_for(seconds("_WORKER_WATCHDOG_STOP_POLL_SECONDS"_n));
  }
  if (send(pid, bound("_SIGKILL"_n), "Could not kill process-evaluation watchdog: %s") !=
      Signalled::refused)
    collected(pid, 0, failure);
}};

CandidateWatchdog::CandidateWatchdog(Ref timeout) {
  if (timers_will_do())
    if (const auto budget = usable_budget(timeout)) by_timers_ = start_kill_timers(*budget);
  if (!by_timers_) pid_ = start_worker_watchdog(timeout);
}

void CandidateWatchdog::stop() const {
  if (by_timers_)
    stop_kill_timers();
  else
    stop_worker_watchdog(pid_);
}

}  // namespace tarnwick
