/*
 * Works out which process groups have ended. ended_process_groups looks again and again until its
 * deadline: each look first checks that the recorded anchors are still the same processes, then
 * scans the groups, and both add to one GroupsSeen. Evidence that cannot be read or contradicts
 * the records gives an empty set, which means no proof. is_owned_process_group_alive turns such a
 * set into False or None and never answers True.
 */
#include "groups/group_proof.hpp"

#include <algorithm>
#include <cmath>

#include "cleanup_records.hpp"
#include "groups/process_table.hpp"
#include "groups/reaped_group.hpp"
#include "outside.hpp"

namespace tarnwick {

namespace {

// The process that keeps a group's id taken, as it was when the group was captured.
struct Anchor {
  long long pid;
  long long group;
  long long session;
  long long start_time;

  // The start time counts too, so a later process with the same pid does not compare equal.
  bool operator==(const Anchor&) const = default;
};

long long number(Ref record, Ref field) { return to_integer(to_int(record.attr(field))); }

Object as_set(const std::set<long long>& numbers) {
  Object set = make_set();
  for (const long long number : numbers) insert(set, number);
  return set;
}

// Ids of zero or less name no group and are dropped, and duplicates collapse: 70, 70, 0 gives
// {70}.
std::set<long long> requested(Ref process_group_ids) {
  std::set<long long> groups;
  for (const Object& id : iterate(process_group_ids))
    if (const long long group = to_integer(to_int(id)); group > 0) groups.insert(group);
  return groups;
}

// The anchors of the requested groups, or nothing when a record cannot be trusted.
std::optional<std::vector<Anchor>> retained_anchors(Ref owned_process_groups,
                                                    const std::set<long long>& groups) {
  std::vector<Anchor> anchors;
  for (const Object& owned : iterate(owned_process_groups)) {
    const long long group = number(owned, "process_group_id"_n);
    // Skipped before the anchor fields are read, so a bad anchor of a group that nobody asked
    // about does not spoil the answer.
    if (!groups.contains(group)) continue;
    // Both missing means a group captured without an anchor, which is allowed. A record with only
    // one of them does not pass here.
    if (owned.attr("anchor_pid"_n).is_none() && owned.attr("anchor_start_time_ticks"_n).is_none())
      continue;
    const long long pid = number(owned, "anchor_pid"_n);
    const long long start_time = number(owned, "anchor_start_time_ticks"_n);
    const Anchor anchor{pid, group, number(owned, "leader_session_id"_n), start_time};
    if (anchor.pid <= 0 || anchor.start_time < 0 || anchor.session < 0) return std::nullopt;
    // The same anchor may be listed twice, but two records that give one pid different groups,
    // sessions or start times void the whole list.
    const auto same_pid = std::ranges::find(anchors, anchor.pid, &Anchor::pid);
    if (same_pid == anchors.end())
      anchors.push_back(anchor);
    else if (*same_pid != anchor)
      return std::nullopt;
  }
  return anchors;
}

// Adds what the anchors show. False when one cannot be inspected or its pid is another's now.
bool look_at_anchors(GroupsSeen& seen, const std::vector<Anchor>& anchors, Ref proc_root,
                     double deadline) {
  for (const Anchor& anchor : anchors) {
    if (monotonic() >= deadline) return false;
    const auto identity =
        unless_gone([&] { return read_process_identity(to_object(anchor.pid), proc_root); });
    // An anchor that is gone contradicts nothing; it just adds no evidence.
    if (!identity) continue;
    if (identity->is_none()) return false;
    const Anchor now{anchor.pid, number(*identity, "process_group_id"_n),
                     number(*identity, "session_id"_n), number(*identity, "start_time_ticks"_n)};
    // An anchor recorded with pid 900 and start time 5000 that now shows 7000 is another process,
    // and the look fails.
    if (now != anchor) return false;
    seen.add(anchor.group, *identity);
  }
  return true;
}

}  // namespace

Function<Object(Ref, double, Ref, Ref)> ended_process_groups{
    "_linux_proc_terminal_process_groups("
    "process_group_ids, *, deadline, proc_root='/proc', owned_process_groups=())",
    [](Ref process_group_ids, double deadline, Ref proc_root, Ref owned_process_groups) {
  const std::set<long long> groups = requested(process_group_ids);
  if (groups.empty() || monotonic() >= deadline) return make_set();

  // Two kinds of nothing are folded into one: if_readable gives it when reading failed,
  // retained_anchors when the records contradict each other.
  const auto anchors = if_readable([&] {
    return retained_anchors(owned_process_groups, groups);
  }).value_or(std::nullopt);
  if (!anchors) return make_set();
  std::set<long long> anchor_pids;
  for (const Anchor& anchor : *anchors) anchor_pids.insert(anchor.pid);

  // What was seen to end stays known: a member may be collected before the last one ends.
  std::set<long long> ended;
  while (monotonic() < deadline) {
    GroupsSeen seen;
    const auto look = [&] { return look_at_anchors(seen, *anchors, proc_root, deadline); };
    // One doubtful look drops the findings of earlier rounds as well.
    if (!attempt({PyExc_OSError, PyExc_ValueError}, look).value_or(false) ||
        !look_at_groups(seen, proc_root, groups, anchor_pids, deadline))
      return make_set();
    // Merged first and then reduced, so a group with both an ended and a live member does not
    // count. With {70} known, 80 newly ended and 70 seen live, {80} remains.
    ended.merge(seen.ended);
    for (const long long group : seen.live) ended.erase(group);
    // With nothing seen at all, neither live nor ended, the loop goes on to the deadline; an
    // infinite one has to stop here, or it would never return.
    if (seen.live.empty() && (!ended.empty() || !std::isfinite(deadline))) break;

    const double remaining = deadline - monotonic();
    if (remaining > 0.0)
      sleep_for(std::min(remaining, seconds("_WORKER_WATCHDOG_STOP_POLL_SECONDS"_n)));
  }
  // Also reached at the deadline with some groups still alive; those that ended are reported all
  // the same.
  return as_set(ended);
}};

Function<Object(Ref, Ref)> terminal_owned_process_groups{
    "_terminal_owned_process_groups_for_warning(owned_process_groups, *, deadline)",
    [](Ref owned_process_groups, Ref deadline) {
  if (!on_linux()) return make_set();
  // Walked twice, here and in ended_process_groups, and an iterator would be empty the second
  // time.
  const Object owned = to_tuple(owned_process_groups);
  Object ids = make_set();
  for (const Object& group : iterate(owned)) insert(ids, group.attr("process_group_id"_n));
  return ended_process_groups(ids, "deadline"_k = deadline, "owned_process_groups"_k = owned);
}};

Function<Object(Ref, Ref, Ref)> is_owned_process_group_alive{
    "_is_owned_process_group_alive(process, process_group_id, *, terminal_process_groups)",
    [](Ref process, Ref owned, Ref terminal_process_groups) -> Object {
  const Ref gone = Py_False;
  if (owned.is_none()) return gone;
  long long group = 0;
  long long leader = 0;
  try {
    group = number(owned, "process_group_id"_n);
    leader = number(owned, "leader_pid"_n);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(make_tuple(PyExc_TypeError, PyExc_ValueError, PyExc_OverflowError)))
      error.rethrow();
    warn("Could not inspect process group with non-numeric retained identity: %s: %s",
         process_label(process), error.value());
    // None and not False: an unreadable record proves nothing about the group.
    return None;
  }
  // A group that a worker leads has the worker's pid as its id, so differing numbers cannot
  // describe one.
  if (group <= 0 || group != leader) {
    warn(
        "Could not inspect process group with invalid retained identity: %s; leader_pid=%s; "
        "pgid=%s",
        process_label(process), leader, group);
    return None;
  }
  if (terminal_process_groups.contains(group)) return gone;
  // Elsewhere the given set is the only proof; on macOS the group itself is probed too.
  if (!on_darwin()) return None;
  return probe_group(group) == GroupProbe::gone ? gone : None;
}};

}  // namespace tarnwick
