/*
 * Tries out, with short-lived children, the two things that group ownership rests on: an exit
 * sentinel that becomes readable when a child ends, and an anchor program that reports readiness.
 * verify_process_group_anchor_capability runs the probes in that order and sets its module flag
 * only after both return, so a failed host is probed again on the next call. A failed check goes
 * through refuse, which logs the message and raises an evaluation error, while errors of
 * unexpected kinds pass on unchanged. Either way the probe children are dealt with before the
 * error leaves.
 */
#include "groups/anchor_preflight.hpp"

#include "groups/exit_sentinel.hpp"
#include "groups/ownership_anchor.hpp"
#include "groups/starting.hpp"
#include "outside.hpp"
#include "records.hpp"

namespace tarnwick {

namespace {

// Holds for each wait separately: a child that never ends costs 5 s for the sentinel, 5 s for the
// first collect and up to 5 s more after the kill.
constexpr double probe_seconds = 5.0;

// "class: text" of the error that stopped a probe, without its secrets.
Object description(const Caught& error) {
  return text({error.value().attr("__class__"_n).attr("__name__"_n), ": ",
               bound("_scrub_log_detail"_n)(to_text(error.value()))});
}

const char* pidfd_state() { return bound("os"_n).find_attr("pidfd_open"_n) ? "present" : "absent"; }

// Does not return, so code after a catch block that ends in it may rely on what the try block
// assigned.
template <class... A>
[[noreturn]] void refuse(A&&... reason) {
  const Object message =
      text("process-evaluation ownership anchor preflight failed: ", std::forward<A>(reason)...);
  raise_anchor_capability_unavailable(message);
  raise(PyExc_RuntimeError, message);  // only a replacement of that function comes back
}

// False when the wait raised, as on a timeout; the child may then still be running.
bool collect(Ref probe) {
  return regardless([&] { probe.call("wait"_n, "timeout"_k = probe_seconds); });
}

// A failing kill does not prevent the wait: the child may have ended by itself and must still be
// collected.
void kill_and_collect(Ref probe) {
  regardless([&] { probe.call("kill"_n); });
  collect(probe);
}

}  // namespace

Function<void(Ref)> raise_anchor_capability_unavailable{
    "_raise_anchor_capability_unavailable(message)", [](Ref message) {
  // The message is an argument and not the format, so a percent sign in an error text does no
  // harm.
  bound("logger"_n).call("error"_n, "%s", message);
  raise_evaluation_error({.terminal_reason = bound("TERMINAL_ANCHOR_UNAVAILABLE"_n),
                          .failure_count = to_object(0),
                          .candidate_index = None,
                          .detail = message});
}};

Function<void()> probe_exit_sentinel{"_probe_process_exit_sentinel_capability()", [] {
  Object probe;
  try {
    // With -I and -S neither the user's environment nor site packages take part, and "pass" ends
    // at once.
    probe = start_program(make_list(bound("sys"_n).attr("executable"_n), "-I", "-S", "-c", "pass"),
                          None, None);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(child_errors())) error.rethrow();
    refuse(
        "the configured Python interpreter could not be spawned to probe exit-sentinel "
        "acquisition: ",
        description(error),
        ". Install or repair a working Python interpreter (sys.executable) that can spawn "
        "subprocesses before retrying; this build cannot run process-evaluation ownership "
        "anchors.");
  }

  Descriptor sentinel;
  run_both([&] {
    try {
      sentinel = Descriptor{open_process_exit_sentinel(probe).item(0)};
    } catch (const Error&) {
      const Caught error;
      if (!error.is(PyExc_OSError) && !error.is(bound("ProcessCleanupError"_n))) error.rethrow();
      refuse(
          "this interpreter build or kernel could not acquire a process exit sentinel "
          "(os.pidfd_open ",
          pidfd_state(), "): ", description(error),
          ". Upgrade or rebuild the interpreter, or run on a platform with working process exit "
          "signalling, before retrying.");
    }
    if (!wait_for_sentinels(make_list(sentinel.number()), probe_seconds).truth())
      refuse(
          "the exit sentinel for a probe child never became readable within the bounded window; "
          "this interpreter build cannot signal child exit (os.pidfd_open ",
          pidfd_state(),
          "). Upgrade or rebuild the interpreter with working pidfd or pipe-based exit signalling "
          "before retrying.");
  }, [&] {
    sentinel.close();
    // With the watcher mechanism a thread may have collected the child already; wait then returns
    // the stored status.
    if (!collect(probe)) kill_and_collect(probe);
  });
}};

Function<void()> probe_anchor_readiness{"_probe_process_group_anchor_program_readiness()", [] {
  Pipe ready = open_pipe();
  Object probe;
  run_both([&] {
    try {
      probe = spawn_anchor(ready.write_end, None);
    } catch (const Error&) {
      const Caught error;
      if (!error.is(child_errors())) error.rethrow();
      refuse(
          "the configured Python interpreter could not be spawned to probe the platform "
          "ownership-anchor helper: ",
          description(error),
          ". Install or repair a working Python interpreter (sys.executable) before retrying; this "
          "build cannot run process-evaluation ownership anchors.");
    }
    // A pipe reports its end only when every write end is closed, so this copy must go before the
    // wait, or an anchor that dies silently would go unnoticed. Releasing it keeps the destructor
    // from closing the number again.
    bound("os"_n).call("close"_n, ready.write_end.release());
    if (await_readiness(ready.read_end) != Readiness::ready)
      refuse("the platform ownership-anchor helper never reached readiness on ", platform(),
             " (mechanism: ", anchor_platform_mechanism(),
             "); this interpreter or platform cannot run the parent-death ownership anchor. "
             "Upgrade or rebuild the interpreter against a supported kernel/platform, or run on a "
             "supported platform, before retrying.");
  }, [&] {
    // The anchor gets no time to end by itself, unlike the sentinel probe. The probe is null when
    // the spawn failed.
    if (probe) kill_and_collect(probe);
  });
}};

Function<void()> verify_process_group_anchor_capability{"_verify_process_group_anchor_capability()",
                                                        [] {
  const Global verified{"_ANCHOR_CAPABILITY_VERIFIED"};
  if (verified.get().truth()) return;
  probe_exit_sentinel();
  probe_anchor_readiness();
  verified.set(true);
}};

}  // namespace tarnwick
