/*
 * Records which process group a worker leads and tests later whether the record still fits.
 * owned_process_group_id builds the record, on Linux with start time and session, because a pid
 * alone may come to name another process. owned_process_group_identity_is_current asks the system
 * again, through the anchor if there is one and otherwise through the leader.
 * process_worker_identity copies the record kept in the cleanup authority into a type of its own.
 */
#include "groups/owned_group.hpp"

#include "groups/process_table.hpp"
#include "outside.hpp"

namespace tarnwick {

// Frozen, so adding an anchor means building a new record. The defaults let a group without an
// anchor leave out the last fields.
Record owned_process_group{
    "_OwnedProcessGroup(process_group_id: int, leader_pid: int, "
    "leader_start_time_ticks: int | None, leader_session_id: int | None = None, "
    "anchor_pid: int | None = None, anchor_start_time_ticks: int | None = None)",
    {.frozen = true}};

// Same fields as the record above in another order: leader before group and session before start
// time, so positional arguments cannot be passed on as they stand.
Record worker_identity{
    "ProcessWorkerIdentity(leader_pid: int, process_group_id: int, leader_session_id: int | None, "
    "leader_start_time_ticks: int | None, anchor_pid: int | None, "
    "anchor_start_time_ticks: int | None)\n"
    "Stable process-group identity retained for one managed worker.",
    {.frozen = true}};

namespace {

// The errors of asking the system about a process.
Object inspection_errors() {
  return make_tuple(PyExc_OSError, PyExc_TypeError, PyExc_ValueError, PyExc_OverflowError);
}

}  // namespace

Function<Object(Ref)> owned_process_group_id{"_owned_process_group_id(process)",
                                             [](Ref process) -> Object {
  Object pid = process.attr_or("pid"_n, None);
  if (pid.is_none()) return None;
  const auto ask_group = [&] {
    // Converted inside the step, so that a pid that is no number becomes a cleanup error too. It
    // changes the outer variable, which the comparison below needs as an integer.
    pid = to_int(pid);
    return bound("os"_n).call("getpgid"_n, pid);
  };
  const Object group = established(inspection_errors(), ask_group, [&](Ref error) {
    return text({error.isinstance(PyExc_ProcessLookupError)
                     ? "leader disappeared before ownership capture: "
                     : "could not inspect process group for ",
                 process_label(process), ": ", error});
  });
  // A mere member is no error: pid 4242 in group 4000 gives None.
  if (!group.equals(pid)) return None;
  if (!on_linux()) return owned_process_group(group, pid, None);

  const Object leader = established(make_tuple(PyExc_OSError, PyExc_ValueError),
                                    [&] { return read_process_identity(pid); }, [&](Ref error) {
    return text("could not establish Linux process-group ownership for ", process_label(process),
                ": ", error);
  });
  // The process may have ended or changed its group since getpgid, so the second source has to
  // agree before anything is recorded.
  if (leader.is_none() || !leader.attr("process_group_id"_n).equals(group))
    raise_cleanup_error(
        text("malformed or mismatched Linux process-group identity for ", process_label(process)));
  return owned_process_group(
      {group, pid, leader.attr("start_time_ticks"_n), leader.attr("session_id"_n)});
}};

Function<Object(Ref, Ref)> owned_process_group_identity_is_current{
    "_owned_process_group_identity_is_current(process, owned_process_group)",
    [](Ref process, Ref owned) -> Object {
  const Object group = owned.attr("process_group_id"_n);
  const Object leader = owned.attr("leader_pid"_n);
  const bool anchored = !owned.attr("anchor_pid"_n).is_none();
  // The anchor can still be there when the leader has been collected, and then the group can still
  // be checked.
  const Object witness = anchored ? owned.attr("anchor_pid"_n) : leader;

  // False with a warning that says why the group is not signalled.
  const auto refuse = [&](const char* format, const auto&... details) -> Object {
    warn(format, process_label(process), details...);
    return to_object(false);
  };

  Object pid;
  Object current_group;
  try {
    pid = to_int(process.attr("pid"_n));
    current_group = bound("os"_n).call("getpgid"_n, witness);
  } catch (const Error&) {
    const Caught error;
    // Tested before the wider kinds, because ProcessLookupError is an OSError and would otherwise
    // count as a refusal.
    if (error.is(PyExc_ProcessLookupError)) return None;
    if (!error.is(PyExc_AttributeError) && !error.is(inspection_errors())) error.rethrow();
    return refuse("Refusing to signal process group with unvalidated ownership: %s; pgid=%s: %s",
                  group, error.value());
  }
  // Catches a process object whose pid is not the recorded leader as well as a witness that is in
  // another group.
  if (!pid.equals(leader) || !current_group.equals(group))
    return refuse(
        "Refusing to signal process group with stale ownership: "
        "%s; expected_pid=%s; expected_pgid=%s; current_pgid=%s",
        leader, group, current_group);
  // Off Linux the record holds no start time, so pid and group are all that can be compared.
  if (!on_linux()) return to_object(true);

  Object identity;
  try {
    identity = read_process_identity(witness);
  } catch (const Error&) {
    const Caught error;
    // The witness ended between getpgid and this read, so its entry is missing; that is unknown,
    // not stale.
    if (error.is(PyExc_FileNotFoundError) || error.is(PyExc_ProcessLookupError)) return None;
    if (!error.is(PyExc_OSError) && !error.is(PyExc_ValueError)) error.rethrow();
    return refuse(
        "Refusing to signal process group with unvalidated Linux identity: %s; pgid=%s: %s", group,
        error.value());
  }
  // The start time has to be the witness's own. The session needs no such choice, since capture on
  // Linux requires the anchor to share the leader's.
  const Ref start_time = anchored ? "anchor_start_time_ticks"_n : "leader_start_time_ticks"_n;
  if (identity.is_none() || !identity.attr("process_group_id"_n).equals(group) ||
      !identity.attr("session_id"_n).equals(owned.attr("leader_session_id"_n)) ||
      !identity.attr("start_time_ticks"_n).equals(owned.attr(start_time)))
    return refuse("Refusing to signal process group with stale Linux identity: %s; pgid=%s", group);
  return to_object(true);
}};

Function<Object(Ref)> process_worker_identity{
    "process_worker_identity(process)\n"
    "Return the retained identity used by canonical worker cleanup.",
    [](Ref process) {
  const Object authority = process_cleanup_authority(process);
  const Locked lock{authority.attr("lock"_n)};
  // Read once under the lock, and all fields come from this one object, so they belong together.
  const Object owned = authority.attr("owned_process_group"_n);
  if (owned.is_none())
    raise_cleanup_error(text("no retained ownership identity for ", process_label(process)));
  return worker_identity({owned.attr("leader_pid"_n), owned.attr("process_group_id"_n),
                          owned.attr("leader_session_id"_n),
                          owned.attr("leader_start_time_ticks"_n), owned.attr("anchor_pid"_n),
                          owned.attr("anchor_start_time_ticks"_n)});
}};

}  // namespace tarnwick
