/*
 * Delivers a signal to a worker's process group or, without a group, to the process alone. For a
 * group, its identity is checked right before the signal; if that cannot be told, only proof that
 * the group is gone avoids an error. Both paths answer true for delivered and false for already
 * gone, and turn other expected failures into a ProcessCleanupError that carries a record of the
 * worker.
 */
#include "cleanup/group_signal.hpp"

#include "cleanup/exit_observation.hpp"
#include "cleanup_records.hpp"
#include "groups/groups.hpp"
#include "outside.hpp"

namespace tarnwick {

double proof_deadline() { return monotonic() + seconds("_PROCESS_GROUP_TERMINAL_PROOF_SECONDS"_n); }

bool is_proved_terminal(Ref leader, Ref owned_process_group) {
  // Taken before the leader is looked at, so that this look counts against the time of the proof.
  const double deadline = proof_deadline();
  // An exit that cannot be told is none, not true, and so is passed on as False.
  const bool ended = process_exit_observed_without_reaping(leader) == true;
  return reaped_anchor_proves_group_terminal(owned_process_group, deadline,
                                             ended ? Py_True : Py_False);
}

namespace {

template <class... A>
[[noreturn]] void fail(Ref process, Ref owned_process_group, A&&... reason) {
  const Object told = text(std::forward<A>(reason)...);
  // Looked at afresh for the record. Unknown stays unknown there, and a group's state is always
  // given as unknown, since a failure here proves nothing about it.
  const std::optional<bool> ended = process_exit_observed_without_reaping(process);
  const bool grouped = !owned_process_group.is_none();
  const Object record = process_cleanup_worker_result(
      {"process_name"_k = process_label(process), "leader_pid"_k = process.attr_or("pid"_n, None),
       "process_group_id"_k =
           grouped ? owned_process_group.attr("process_group_id"_n) : Object{None},
       "leader_reaped_before_cleanup"_k = false,
       "process_alive"_k = ended ? std::optional{!*ended} : std::nullopt,
       "process_group_alive"_k = grouped ? std::nullopt : std::optional{false},
       "complete"_k = false});
  raise_object(
      bound("ProcessCleanupError"_n)({make_tuple(record), "reasons"_k = make_tuple(told)}));
}

bool signal_group(Ref process, Ref sig, Ref owned_process_group) {
  const Object group = owned_process_group.attr("process_group_id"_n);
  const Object current = owned_process_group_identity_is_current(process, owned_process_group);
  // None means that the identity could not be told. A group proved gone needs no signal and counts
  // as already gone.
  if (current.is_none()) {
    if (is_proved_terminal(process, owned_process_group)) return false;
    fail(process, owned_process_group,
         "could not verify owned process-group identity for pgid=", group);
  }
  // The system can give a group id out again, so a signal sent now might hit processes that are
  // not the worker's.
  if (!current.truth())
    fail(process, owned_process_group,
         "stale or ambiguous owned process-group identity for pgid=", group);
  try {
    bound("os"_n).call("killpg"_n, group, sig);
    return true;
  } catch (const Error&) {
    const Caught error;
    // Tested before OSError, its base class; otherwise a group that has just gone would be
    // reported as a failure.
    if (error.is(PyExc_ProcessLookupError)) return false;
    if (!error.is(PyExc_OSError)) error.rethrow();
    fail(process, owned_process_group, "failed to signal process group pgid=", group, ": ",
         error.value());
  }
}

bool signal_alone(Ref process, Ref sig) {
  try {
    // Only SIGKILL leads to `kill`. Any other signal, or a process without a callable `kill`, ends
    // in `terminate`, whatever number was passed.
    const Object kill = sig.equals(bound("_SIGKILL"_n)) ? process.find_attr("kill"_n) : Object{};
    if (kill && is_callable(kill))
      kill();
    else
      process.call("terminate"_n);
    return true;
  } catch (const Error&) {
    const Caught error;
    if (error.is(PyExc_ProcessLookupError)) return false;
    if (!is_expected(error)) error.rethrow();
    fail(process, None, "failed to signal process ", process_label(process), ": ", error.value());
  }
}

}  // namespace

Function<Object(Ref, Ref, Ref)> signal_process_or_group{
    "_signal_process_or_group_for_cleanup(process, sig, *, process_group_id)",
    [](Ref process, Ref sig, Ref owned_process_group) {
  return to_object(owned_process_group.is_none() ? signal_alone(process, sig)
                                                 : signal_group(process, sig, owned_process_group));
}};

Function<Object(Ref, Ref)> signal_process{"_signal_process_for_cleanup(process, sig)",
                                          [](Ref process, Ref sig) {
  // The group is looked up at each call; None sends the signal to the process alone.
  return signal_process_or_group(process, sig, owned_process_group_id(process));
}};

}  // namespace tarnwick
