/*
 * Gives a started worker a process group of its own and adds an anchor process to it.
 * begin_capture makes the worker the leader, records the group and spawns the anchor;
 * finish_capture waits for readiness, checks the anchor's identity and replaces the record with
 * one that names the anchor. The first record is stored before the anchor starts, so the group
 * stays known when the anchor fails.
 */
#include "groups/group_capture.hpp"

#include "cleanup_records.hpp"
#include "groups/exit_sentinel.hpp"
#include "groups/owned_group.hpp"
#include "groups/ownership_anchor.hpp"
#include "groups/process_table.hpp"
#include "groups/starting.hpp"
#include "outside.hpp"

namespace tarnwick {

namespace {

// The start time that tells the anchor from a later process with its pid; None off Linux.
Object verified_start_time(Ref anchor_pid, Ref owned) {
  if (!on_linux()) return None;
  const Object identity = read_process_identity(anchor_pid);
  // An anchor outside the worker's group would not keep the group's id taken, so a mismatch is an
  // error.
  if (identity.is_none() ||
      !identity.attr("process_group_id"_n).equals(owned.attr("process_group_id"_n)) ||
      !identity.attr("session_id"_n).equals(owned.attr("leader_session_id"_n)))
    raise_cleanup_error(text("ownership anchor identity was malformed or mismatched"));
  return identity.attr("start_time_ticks"_n);
}

// Makes a worker the leader of a group of its own, and records that.
Object lead_group(Ref worker, Ref authority) {
  const Object pid = worker.attr("pid"_n);
  if (pid.is_none()) raise_cleanup_error(text("worker start returned no pid"));
  established(PyExc_OSError, [&] {
    // A group id equal to the pid makes the process a leader: worker 4242 comes to lead group
    // 4242.
    return bound("os"_n).call("setpgid"_n, {to_int(pid), to_int(pid)});
  }, [&](Ref error) {
    return text("could not establish worker process group pid=", pid, ": ", error);
  });
  const Object owned = owned_process_group_id(worker);
  if (owned.is_none())
    raise_cleanup_error(text("worker pid=", pid, " did not become its owned group leader"));
  // Both fields are set only after the system has confirmed the group, so an error above leaves
  // the authority as it was.
  authority.set_attr("identity_capture_attempted"_n, true);
  authority.set_attr("owned_process_group"_n, owned);
  return owned;
}

}  // namespace

StartedAnchor begin_capture(Ref worker) {
  const Object owned = lead_group(worker, worker.attr("_cleanup_authority"_n));
  const Object group = owned.attr("process_group_id"_n);
  Pipe ready = open_pipe();
  const Object process = established(
      child_errors(), [&] { return spawn_quick_anchor(ready.write_end, group); }, [&](Ref error) {
    return text("could not exec-spawn ownership anchor for pgid=", group, ": ", error);
  });
  // Only the anchor's copy may stay open, or the read end could not show that the anchor died
  // before it was ready.
  bound("os"_n).call("close"_n, ready.write_end.release());
  return {owned, process, std::move(ready.read_end)};
}

Object finish_capture(Ref worker, const StartedAnchor& started) {
  const auto& [owned, process, ready_end] = started;
  const Object group = owned.attr("process_group_id"_n);
  Object anchor;
  try {
    // The two failing cases leave by raising, so neither runs into the next.
    switch (await_readiness(ready_end)) {
      case Readiness::silent:
        raise_cleanup_error(text("ownership anchor did not become ready for pgid=", group));
      case Readiness::failed:
        raise_cleanup_error(text("ownership anchor failed before readiness"));
      case Readiness::ready:
        break;
    }
    Descriptor sentinel{open_process_exit_sentinel(process).item(0)};
    const Object name = text(worker.attr("name"_n), "-ownership-anchor");
    anchor = spawned_anchor(process, sentinel.number(), name);
    // Given up only after spawned_anchor has returned; if that raises, the descriptor is still
    // closed here.
    sentinel.release();

    const Object pid = to_int(process.attr("pid"_n));
    const Object start_time = verified_start_time(pid, owned);
    const Object anchored = owned_process_group(
        {"process_group_id"_k = group, "leader_pid"_k = owned.attr("leader_pid"_n),
         "leader_start_time_ticks"_k = owned.attr("leader_start_time_ticks"_n),
         "leader_session_id"_k = owned.attr("leader_session_id"_n), "anchor_pid"_k = pid,
         "anchor_start_time_ticks"_k = start_time});
    const Object authority = worker.attr("_cleanup_authority"_n);
    // Written after the checks, so a failed one leaves the record without an anchor from
    // lead_group in place.
    authority.set_attr("anchor_process"_n, anchor);
    authority.set_attr("owned_process_group"_n, anchored);
    return anchored;
  } catch (const Error&) {
    const Caught error;
    // Until the wrapper exists the plain process is all there is to kill. The two name their wait
    // differently, join and wait.
    const Ref last_known = anchor ? anchor : process;
    // Each step stands alone: a failed kill does not skip the wait, and neither replaces the error
    // that is rethrown.
    regardless([&] { last_known.call("kill"_n); });
    regardless([&] { last_known.call(anchor ? "join"_n : "wait"_n); });
    error.rethrow();
  }
}

Function<Object(Ref, bool)> capture_managed_process_group{
    "_capture_managed_process_group(process, *, start_anchor)", [](Ref process, bool start_anchor) {
  const Object authority = process.attr("_cleanup_authority"_n);
  // start_anchor is not looked at here, so a group recorded without an anchor does not gain one
  // through a second call.
  if (const Object known = authority.attr("owned_process_group"_n); !known.is_none()) return known;
  if (!start_anchor) return lead_group(process, authority);
  return finish_capture(process, begin_capture(process));
}};

}  // namespace tarnwick
