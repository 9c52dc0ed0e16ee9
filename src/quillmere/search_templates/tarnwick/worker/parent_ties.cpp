/*
 * Ties a forked process to its parent through the host's os, ctypes and signal modules. A worker
 * first restores its signal actions, then asks for the parent-death signal, checks that its maker
 * still lives, and at last leads a group of its own. Errors of the kinds a step expects are logged
 * as warnings and the process goes on; others are thrown on.
 */
#include "worker/parent_ties.hpp"

#include "outside.hpp"

namespace tarnwick {

namespace {

// prctl(option, signal, 0, 0, 0)
Object prctl(Ref option, Ref signal) {
  const Object ctypes = bound("ctypes"_n);
  // None opens what the process has already loaded, so no library name is needed. With use_errno,
  // ctypes keeps its own copy of errno, which the warning about a failed call reads through
  // get_errno.
  const Object function = ctypes.call("CDLL"_n, None, "use_errno"_k = true).attr("prctl"_n);
  const Object word = ctypes.attr("c_ulong"_n);
  function.set_attr("argtypes"_n, make_list(ctypes.attr("c_int"_n), word, word, word, word));
  function.set_attr("restype"_n, ctypes.attr("c_int"_n));
  return function(option, signal, 0, 0, 0);
}

}  // namespace

Function<bool(Ref)> set_parent_death_signal{
    "_set_parent_death_signal(sig: signal.Signals | int = _SIGKILL) -> bool", [](Ref sig) {
  const Object os = bound("os"_n);
  if (!os.attr("name"_n).equals("posix"_n) || !os.find_attr("getppid"_n)) return false;
  const Object parent = os.call("getppid"_n);
  // With 1, the process has usually been handed to init already: no maker is left to be tied to.
  if (to_integer(parent) <= 1) return false;

  Object failure;
  try {
    failure = prctl(bound("_PR_SET_PDEATHSIG"_n), to_int(sig));
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_Exception)) error.rethrow();
    warn("Could not configure parent-death signal: %s", error.value());
    return false;
  }
  if (failure.truth()) {
    warn("Could not configure parent-death signal: errno=%s",
         bound("ctypes"_n).call("get_errno"_n));
    return false;
  }
  // A parent that died before the setting took effect sends nothing any more.
  if (!os.call("getppid"_n).equals(parent)) os.call("kill"_n, {os.call("getpid"_n), to_int(sig)});
  return true;
}};

void end_if_orphaned() {
  // The maker's pid is remembered from the start, so its death shows even if it came before the
  // first getppid: made by 500 and now under 1, the process kills itself. One that multiprocessing
  // did not start has no maker and goes on.
  const Object maker = bound("multiprocessing"_n).call("parent_process"_n);
  if (maker.is_none()) return;
  const Object os = bound("os"_n);
  const Object parent = os.call("getppid"_n);
  // 0 stands for a parent outside this process's pid namespace.
  if (parent.truth() && !parent.equals(maker.attr("pid"_n)))
    os.call("kill"_n, {os.call("getpid"_n), bound("_SIGKILL"_n)});
}

Function<void()> start_owned_process_group{"_start_owned_process_group() -> None", [] {
  try {
    bound("os"_n).call("setpgid"_n, 0, 0);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_OSError)) error.rethrow();
    warn("Could not isolate process-evaluation worker group: %s", error.value());
  }
}};

Function<void()> restore_worker_signal_defaults{"_restore_worker_signal_defaults()", [] {
  const Object signal = bound("signal"_n);
  const auto restore = [&](Ref number) {
    try {
      signal.call("signal"_n, number, signal.attr("SIG_DFL"_n));
    } catch (const Error&) {
      const Caught error;
      if (!error.is(PyExc_OSError) && !error.is(PyExc_RuntimeError) && !error.is(PyExc_ValueError))
        error.rethrow();
      warn("Could not restore process-evaluation worker signal %s: %s", number, error.value());
    }
  };
  const Object terminate = to_int(bound("_SIGTERM"_n));
  const Object interrupt = to_int(signal.attr("SIGINT"_n));
  restore(terminate);
  if (!interrupt.equals(terminate)) restore(interrupt);
}};

}  // namespace tarnwick
