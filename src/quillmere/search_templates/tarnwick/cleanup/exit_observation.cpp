/*
 * Finds out whether workers and anchors have ended, mostly by polling or awaiting their sentinels,
 * which leaves the exit status uncollected. Only when a sentinel gives no answer is the process
 * itself asked or joined. The last function is the collecting counterpart: it joins and closes
 * workers and anchors. Both waiting functions measure against one deadline for all processes and
 * gather failures as texts, so that one bad process does not keep the others from their turn.
 */
#include "cleanup/exit_observation.hpp"

#include "cleanup_records.hpp"
#include "outside.hpp"

namespace tarnwick {

namespace {

// A timeout of zero only polls.
bool is_ready(Ref sentinel) { return wait_for_sentinels(make_list(sentinel), 0.0).truth(); }

double time_until(double deadline) { return waiting_time(deadline - monotonic()); }

// The sentinel of a worker or an anchor, or null when it has none to wait for.
Object find_sentinel(Ref process) {
  return try_step([&] { return process.attr("sentinel"_n); }, [](Ref) {}).value_or(Object{});
}

}  // namespace

Function<std::optional<bool>(Ref)> is_process_alive_for_cleanup{
    "_is_process_alive_for_cleanup(process)", [](Ref process) {
  return try_step([&] { return process.call("is_alive"_n).truth(); }, [&](Ref error) {
    warn("Could not inspect process during cleanup: %s: %s", process_label(process), error);
  });
}};

Function<std::optional<bool>(Ref)> process_exit_observed_without_reaping{
    "_process_exit_observed_without_reaping(process)", [](Ref process) -> std::optional<bool> {
  // Has to come first: a closed host process raises when asked for its sentinel.
  if (process_cleanup_authority(process).attr("process_closed"_n).truth()) return true;
  if (const Object sentinel = find_sentinel(process)) {
    const auto ended = try_step([&] { return is_ready(sentinel); }, [&](Ref error) {
      warn("Could not inspect process sentinel during cleanup: %s: %s", process_label(process),
           error);
    });
    // A plain "not yet" is an answer, too; only a failed poll goes on to the question below.
    if (ended) return ended;
  }
  // Second choice, because asking a host process may collect its exit status. An owned worker that
  // still has a group answers "alive" without asking the host, until its cleanup is complete.
  const std::optional<bool> alive = is_process_alive_for_cleanup(process);
  if (!alive) return std::nullopt;
  return !*alive;
}};

Function<bool(Ref)> anchor_exit_unobserved{"_anchor_exit_unobserved(authority)", [](Ref authority) {
  const Object anchor = authority.attr("anchor_process"_n);
  if (anchor.is_none()) return false;
  const Object sentinel = find_sentinel(anchor);
  if (!sentinel) return false;  // an anchor closes it only once it has been collected
  const auto ended = try_step([&] { return is_ready(sentinel); }, [&](Ref error) {
    warn("Could not inspect ownership-anchor sentinel during cleanup: %s: %s", name_of(anchor),
         error);
  });
  // A failed poll counts as not ended, so the result is true when in doubt.
  return !ended.value_or(false);
}};

Function<Object(Ref, Ref, Ref, bool)> wait_processes_without_reaping{
    "_wait_processes_without_reaping_for_cleanup(processes, *, deadline, phase, "
    "include_anchors=True)",
    [](Ref processes, Ref deadline, Ref phase, bool include_anchors) {
  // Worked out anew for each wait, so that all of them share the one deadline.
  const auto remaining = [&] { return time_until(to_double(deadline)); };
  std::vector<Object> failures;
  std::vector<Object> without_sentinel;
  Object pending = make_set();
  const auto await = [&](Ref process) {
    if (const Object sentinel = find_sentinel(process))
      insert(pending, sentinel);
    else
      without_sentinel.push_back(process);
  };
  for (const Object& process : iterate(processes)) {
    if (!is_process_started(process)) continue;
    const Object authority = process_cleanup_authority(process);
    if (!authority.attr("process_closed"_n).truth()) await(process);
    const Object anchor = authority.attr("anchor_process"_n);
    if (include_anchors && !anchor.is_none()) await(anchor);
  }

  // One after the other: with 2 seconds left and 1.5 spent on the first, the second gets 0.5. A
  // failure is noted and the next one still has its turn.
  for (const Object& process : without_sentinel)
    try_step([&] { process.call("join"_n, "timeout"_k = remaining()); }, [&](Ref error) {
      failures.push_back(cleanup_failure("wait for", process, phase, error));
    });

  // Each round drops the sentinels that are ready: of three, two may go in the first round and the
  // last in the second. The loop ends when none is left, a wait fails, a wait brings nothing or
  // the time is up.
  while (pending.truth()) {
    const auto wait = [&] { return wait_for_sentinels(pending, remaining()); };
    const auto ready = try_step(wait, [&](Ref error) {
      failures.push_back(text("failed to wait for process sentinels during ", phase, ": ", error));
    });
    if (!ready) break;
    pending.call("difference_update"_n, *ready);
    if (!ready->truth() || remaining() == 0.0) break;
  }
  // Running out of time is no failure here: the tuple can be empty while a process still runs, so
  // a caller has to check for the exit itself.
  return to_tuple(to_object(failures));
}};

Function<Object(Ref, Ref, Ref)> join_processes_for_cleanup{
    "_join_processes_for_cleanup(processes, timeout_seconds, *, phase)",
    [](Ref processes, Ref timeout_seconds, Ref phase) {
  const double timeout = waiting_time(to_double(timeout_seconds));
  const double deadline = monotonic() + timeout;
  std::vector<Object> failures;
  const auto note = [&](const char* action, Ref process) {
    // Action and process are copied because they are parameters of `note`, which has returned by
    // the time the handler runs.
    return [&, action, process](Ref error) {
      failures.push_back(cleanup_failure(action, process, phase, error));
    };
  };
  const auto join = [&](Ref process) {
    return try_step([&] { process.call("join"_n, "timeout"_k = time_until(deadline)); },
                    note("join", process));
  };
  for (const Object& process : iterate(processes)) {
    if (!is_process_started(process)) continue;
    const Object authority = process_cleanup_authority(process);
    const Object anchor = authority.attr("anchor_process"_n);
    // A join that runs out of time raises nothing, so closing is tried even then, and what it
    // reports joins the failures.
    if (!authority.attr("process_closed"_n).truth() && join(process))
      for (const Object& failure : iterate(close_reaped_process(process, phase)))
        failures.push_back(failure);
    // The anchor has its turn even when the worker's join failed, with whatever time is left.
    if (!anchor.is_none() && join(anchor))
      try_step([&] { anchor.call("close"_n); }, note("close", anchor));
  }
  return to_tuple(to_object(failures));
}};

}  // namespace tarnwick
