/*
 * Decides whether a process group has no live member left. On Linux one pass over the process
 * table answers, backed by a probe of each group without a live member. On Darwin only the probe
 * is used, repeated until the group is gone or refuses, its leader is known to have ended, or the
 * deadline passes.
 */
#include "groups/reaped_group.hpp"

#include "groups/process_table.hpp"
#include "outside.hpp"

namespace tarnwick {

GroupProbe probe_group(long long group) {
  try {
    // Signal 0 delivers nothing and only tests whether the group can be signalled.
    bound("os"_n).call("killpg"_n, group, 0);
    return GroupProbe::answers;
  } catch (const Error&) {
    const Caught error;
    // Tested first, because ProcessLookupError is itself an OSError.
    if (error.is(PyExc_ProcessLookupError)) return GroupProbe::gone;
    if (error.is(PyExc_OSError) || error.is(PyExc_ValueError) || error.is(PyExc_OverflowError))
      return GroupProbe::refused;
    error.rethrow();
  }
}

namespace {

constexpr double probe_pause_seconds = 0.01;

// Without a process table only the group as a whole can be asked, and it answers for the dead too.
bool is_gone_before(double deadline, long long group, bool leader_has_ended) {
  for (;;) {
    const GroupProbe answer = probe_group(group);
    if (answer != GroupProbe::answers) return answer == GroupProbe::gone;
    if (leader_has_ended) return true;
    if (monotonic() >= deadline) return false;
    sleep_for(probe_pause_seconds);
  }
}

}  // namespace

std::set<long long> groups_without_live_member(const std::set<long long>& groups) {
  GroupsSeen seen;
  // An incomplete look proves nothing, so what it put in seen is dropped.
  if (!look_at_groups(seen, {}, groups, {}, std::nullopt)) return {};
  std::set<long long> proved;
  for (const long long group : groups)
    if (!seen.live.contains(group) && probe_group(group) != GroupProbe::refused)
      proved.insert(group);
  return proved;
}

Function<bool(Ref, double, Ref)> reaped_anchor_proves_group_terminal{
    "_reaped_anchor_proves_group_terminal(owned_process_group, *, deadline, "
    "leader_exit_observed=None)",
    [](Ref owned_process_group, double deadline, Ref leader_exit_observed) {
  // On Linux the deadline is tested only here; the look itself runs without one.
  if (monotonic() >= deadline) return false;
  const Object id = owned_process_group.attr("process_group_id"_n);
  const auto group = if_readable([&] { return to_integer(to_int(id)); });
  if (!group) return false;
  if (on_darwin()) return is_gone_before(deadline, *group, leader_exit_observed.is(Py_True));
  return on_linux() && !groups_without_live_member({*group}).empty();
}};

}  // namespace tarnwick
