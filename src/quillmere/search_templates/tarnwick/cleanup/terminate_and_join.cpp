/*
 * Ends a set of workers in passes over one shared list of targets: SIGTERM and a wait, the kill
 * signal and a wait for those still there, proof that the groups hold no live member, then
 * collection of the exit statuses and one report per worker. The passes share a set of terminal
 * group ids that only grows, so a group once proved gone is not signalled again. What must outlast
 * a run is written to the worker's authority, where the next attempt finds it. The locks of all
 * workers are held from the first look to the last report.
 */
#include "cleanup/terminate_and_join.hpp"

#include "cleanup/cleanup.hpp"
#include "cleanup/exit_observation.hpp"
#include "cleanup/group_signal.hpp"
#include "cleanup/worker_locks.hpp"
#include "cleanup_records.hpp"
#include "groups/groups.hpp"
#include "outside.hpp"

#include <algorithm>

namespace tarnwick {

namespace {

using Texts = std::vector<Object>;

void add(Texts& texts, const Texts& more) { texts.insert(texts.end(), more.begin(), more.end()); }

// An error that carries no reasons yields its own message, so a caught failure still leaves a text
// behind and cannot pass for success.
Texts reasons_of(Ref cleanup_error) {
  const Object reasons = cleanup_error.attr("reasons"_n);
  return reasons.truth() ? from_object<Texts>(reasons) : Texts{to_text(cleanup_error)};
}

// Runs `step`; the reasons of a ProcessCleanupError go to `failures`.
template <class Step>
void collect_failure(Texts& failures, Step step) {
  try {
    step();
  } catch (const Error&) {
    const Caught error;
    // Any other error goes on to the caller and breaks off the whole cleanup, not just this step.
    if (!error.is(bound("ProcessCleanupError"_n))) error.rethrow();
    add(failures, reasons_of(error.value()));
  }
}

struct Target {
  Object process;
  Object authority;
  Object group;  // the owned group, or None
  // Read before this run signals or collects anything, so the record can tell a leader collected
  // earlier from one collected here.
  bool reaped_before;
  bool seen_gone = false;  // without a group: a signal found no process
  Texts exit_failures;     // always count
  Texts signal_failures;   // count only when the end is not proved

  bool is_closed() const { return authority.attr("process_closed"_n).truth(); }
  bool has_group() const { return !group.is_none(); }
  bool has_anchor() const { return !authority.attr("anchor_process"_n).is_none(); }
  Object group_id() const { return has_group() ? group.attr("process_group_id"_n) : Object{None}; }
};

// The host's own object.
Object inner_process(Ref process) {
  return is_owned_worker(process) ? process.attr("_process"_n) : Object{process};
}

// Whether the host has collected the leader's exit status on its own.
bool is_reaped(Ref process, Ref authority) {
  if (authority.attr("leader_reaped"_n).truth()) return true;
  // Only the stored returncode is read. Asking for the exitcode would poll, and that could itself
  // collect the leader.
  const Object launcher = inner_process(process).attr_or("_popen"_n, None);
  return !launcher.attr_or("returncode"_n, None).is_none();
}

// A worker that came without a group may lead one all the same. It counts only if the worker
// still lived afterwards: otherwise the group may be another's.
void capture_late(Ref process, Ref authority, Texts& failures) {
  const auto lives = [&] { return is_process_alive_for_cleanup(process) == true; };
  if (!is_process_started(process) || !lives()) return;
  collect_failure(failures, [&] {
    const Object group = owned_process_group_id(process);
    if (!lives()) return;
    // Both fields are written only after the second look, so a worker that ended in between is
    // treated as one without a group.
    authority.set_attr("identity_capture_attempted"_n, true);
    authority.set_attr("owned_process_group"_n, group);
  });
}

// What a worker had started falls to the process that adopts orphans. The first process of a
// container is that itself, and nobody else collects them there.
void collect_orphans(Ref ended_group) {
  if (!on_linux()) return;
  const Object os = bound("os"_n);
  const auto flag = [&](Ref name) { return from_object<int>(os.attr(name)); };
  // WNOWAIT leaves the child that is found uncollected, so its pid can be compared with the group
  // id first; WNOHANG keeps the look from blocking on members that still run.
  const int look = flag("WEXITED"_n) | flag("WNOHANG"_n) | flag("WNOWAIT"_n);
  const auto collect_one = [&] {
    const Object found = os.call("waitid"_n, os.attr("P_PGID"_n), ended_group, look);
    // The worker itself was collected before: a process with its pid now is another's leader.
    if (found.is_none() || found.attr("si_pid"_n).equals(ended_group)) return false;
    os.call("waitpid"_n, {found.attr("si_pid"_n), os.attr("WNOHANG"_n)});
    return true;
  };
  // Ends when nothing is ready or when ChildProcessError says that no child of the group is left.
  // With two ended orphans the step runs three times: two are collected, and the third finds
  // nothing or raises.
  while (attempt({PyExc_ChildProcessError}, collect_one).value_or(false)) {
  }
}

// Has to be built and run under the locks of all its workers. result() needs only what run() has
// stored, so it may follow after their release.
class Cleanup {
 public:
  Cleanup(Ref processes, double timeout) : timeout_(timeout) {
    for (const Object& process : iterate(processes)) take_up(process);
  }

  // The order matters: collecting a leader frees its pid, and with it possibly the group id, for
  // reuse, so the signals and the proof come first. The report comes last because failures of the
  // collection count in it.
  void run() {
    ask();
    force();
    prove_groups();
    collect();
    for (const Target& target : targets_) report(target);
  }

  Object result() const {
    if (!incomplete_.empty())
      raise_object(bound("ProcessCleanupError"_n)(incomplete_, "reasons"_k = reasons_));
    return process_cleanup_result("workers"_k = to_tuple(to_object(completed_)));
  }

 private:
  void take_up(Ref process) {
    const Object authority = process_cleanup_authority(process);
    const Object known = authority.attr("cleanup_result"_n);
    // A worker proved gone earlier hands in its old record and is not looked at again, since its
    // pid may belong to another process by now.
    if (authority.attr("cleanup_complete"_n).truth() && !known.is_none()) {
      completed_.push_back(known);
      return;
    }
    // Counted before anything is tried. The field starts at 0, so a first attempt reads 1 in
    // prove_groups() and a repeated one at least 2.
    authority.set_attr("cleanup_attempts"_n, to_integer(authority.attr("cleanup_attempts"_n)) + 1);
    Target target{process, authority, None, is_reaped(process, authority)};
    // A failure here lands among the exit failures, so this run cannot call the worker complete
    // even if its leader is seen to end.
    if (authority.attr("owned_process_group"_n).is_none())
      capture_late(process, authority, target.exit_failures);
    target.group = authority.attr("owned_process_group"_n);
    if (!authority.attr("cleanup_complete"_n).truth()) targets_.push_back(std::move(target));
  }

  // To be asked only after has_group(), because a target without a group would look up None.
  bool is_terminal(const Target& target) const {
    return terminal_groups_.contains(target.group_id());
  }

  void mark_terminal(Ref group_id) { insert(terminal_groups_, group_id); }

  bool needs_signal(const Target& target) {
    if (target.is_closed() && !anchor_exit_unobserved(target.authority)) return false;
    if (target.seen_gone) return false;
    const std::optional<bool> ended = process_exit_observed_without_reaping(target.process);
    // Without a group, only a definite "still running" earns a signal. With one, an unknown state
    // goes on to the tests of the group below.
    if (!target.has_group()) return ended == false;
    if (is_terminal(target)) return false;
    // A group outlives its leader as long as anything else in it lives.
    if (ended == false || !target.has_anchor() || anchor_exit_unobserved(target.authority) ||
        !is_proved_gone(target, ended == true))
      return true;
    // Reached only when the leader is not known to run, the anchor's exit has been observed and
    // the group is proved gone.
    mark_terminal(target.group_id());
    return false;
  }

  // One look at the process table answers for all groups until they are signalled again. One that
  // ends after the look is signalled once more: harmless.
  bool is_proved_gone(const Target& target, bool leader_has_ended) {
    if (!on_linux() ||
        !all_own(reaped_anchor_proves_group_terminal, read_process_identity, parse_stat) ||
        !unreplaced(bound("os"_n), {"scandir", "getpgid"}))
      return reaped_anchor_proves_group_terminal(target.group, proof_deadline(),
                                                 leader_has_ended ? Py_True : Py_False);
    // The first question fills this for the groups of all targets, so ten groups cost one look and
    // not ten.
    if (!gone_at_last_look_) {
      std::set<long long> groups;
      for (const Target& each : targets_)
        if (each.has_group()) groups.insert(to_integer(each.group_id()));
      gone_at_last_look_ = groups_without_live_member(groups);
    }
    return gone_at_last_look_->contains(to_integer(target.group_id()));
  }

  void send(Target& target, Ref sig) {
    collect_failure(target.signal_failures, [&] {
      // Only False means that nobody was there to take the signal. That settles the group, or the
      // worker itself if it has no group.
      if (!signal_process_or_group(target.process, sig, target.group).is(Py_False)) return;
      if (target.has_group())
        mark_terminal(target.group_id());
      else
        target.seen_gone = true;
    });
  }

  void wait(const std::vector<Target*>& targets, Ref phase) {
    std::vector<Object> processes;
    for (const Target* target : targets) processes.push_back(target->process);
    const Texts failures = from_object<Texts>(wait_processes_without_reaping(
        to_object(processes), "deadline"_k = monotonic() + timeout_, "phase"_k = phase));
    // The wait answers for all its targets together, so each gets every failure; report() drops
    // them again for a target whose end is proved.
    for (Target* target : targets) add(target->signal_failures, failures);
  }

  void ask() {
    const Object sigterm = bound("signal"_n).attr("SIGTERM"_n);
    std::vector<Target*> all;
    for (Target& target : targets_) {
      // Signalled or not, every target is waited for. The pointers stay valid because targets_
      // grows only in the constructor.
      all.push_back(&target);
      if (needs_signal(target)) send(target, sigterm);
    }
    wait(all, "graceful"_n);
  }

  void force() {
    // The earlier look dates from before the wait. Without the reset, a group that ended on
    // SIGTERM would still count as living and be killed for nothing.
    gone_at_last_look_.reset();
    std::vector<Target*> survivors;
    for (Target& target : targets_)
      if (needs_signal(target)) survivors.push_back(&target);
    for (Target* target : survivors) send(*target, bound("_SIGKILL"_n));
    wait(survivors, "escalated"_n);
  }

  void prove_groups() {
    std::vector<Object> groups;
    bool all_proved = true;
    for (const Target& target : targets_) {
      if (!target.has_group()) continue;
      groups.push_back(target.group);
      all_proved = all_proved && is_terminal(target);
    }
    // With every group already marked the proof can be skipped, but only while both functions are
    // the module's own.
    if (!all_proved || !all_own(terminal_owned_process_groups, ended_process_groups)) {
      const auto prove = [&] {
        const double deadline = proof_deadline();
        for (const Object& group : iterate(terminal_owned_process_groups({groups, deadline})))
          mark_terminal(group);
        const auto is_settled = [&](const Target& target) {
          return !target.has_group() || is_terminal(target);
        };
        // An answer before the deadline is final even if a group is still unsettled; only a proof
        // that ran out of time is worth repeating, and then just once.
        return std::ranges::all_of(targets_, is_settled) || monotonic() < deadline;
      };
      if (!prove()) prove();  // this process may have been stopped meanwhile
    }

    // After an earlier attempt has collected everything, nothing of a group is left to be seen.
    for (const Target& target : targets_) {
      if (to_integer(target.authority.attr("cleanup_attempts"_n)) <= 1 || !target.has_group() ||
          is_terminal(target))
        continue;
      const Object anchor = target.authority.attr("anchor_process"_n);
      // An anchored group needs an anchor that was seen to end; one without an anchor needs a
      // leader collected before this run.
      const bool collected = target.has_anchor()
                                 ? anchor.attr_or("terminal_observed"_n, Py_False).truth()
                                 : target.reaped_before;  // it never got one
      if (collected && is_proved_terminal(target.process, target.group))
        mark_terminal(target.group_id());
    }
  }

  void collect() {
    std::vector<Object> processes;
    for (const Target& target : targets_) processes.push_back(target.process);
    const Texts failures =
        from_object<Texts>(join_processes_for_cleanup({processes, timeout_, "final reap"_n}));
    for (Target& target : targets_) {
      // The join also answers for all together, and these failures always count: one worker that
      // cannot be joined keeps every target of this run from being complete.
      add(target.exit_failures, failures);
      // Has to follow the join: collect_orphans() stops at the leader's own pid, so an uncollected
      // leader would hide the orphans behind it.
      if (target.has_group() && is_terminal(target) &&
          is_host_process(inner_process(target.process)))
        collect_orphans(target.group_id());
    }
  }

  void report(const Target& target) {
    std::optional<bool> ended = true;
    if (!target.seen_gone) ended = process_exit_observed_without_reaping(target.process);
    // The leader belongs to its group, so a terminal group settles an exit that could not be
    // observed. The test is for an unknown state only; a definite "still running" is not
    // overruled.
    if (!ended && target.has_group() && is_terminal(target)) ended = true;
    const Object alive = ended ? to_object(!*ended) : Object{None};
    const Object group_alive =
        is_owned_process_group_alive(target.process, target.group, terminal_groups_);
    const bool proved = ended == true && group_alive.is(Py_False);

    const Object label = process_label(target.process);
    Texts reasons = target.exit_failures;
    if (!proved) add(reasons, target.signal_failures);
    if (!ended) reasons.push_back(text("could not verify process exit for ", label));

    // Proof alone is not enough: a worker seen to end, with its group gone but one failed join, is
    // recorded as not alive and still incomplete.
    const bool complete = proved && reasons.empty();
    const Object record = process_cleanup_worker_result(
        {"process_name"_k = label, "leader_pid"_k = target.process.attr_or("pid"_n, None),
         "process_group_id"_k = target.group_id(),
         "leader_reaped_before_cleanup"_k = target.reaped_before, "process_alive"_k = alive,
         "process_group_alive"_k = group_alive, "complete"_k = complete});
    if (complete) {
      // Both are set together because take_up() skips a worker only when it finds the mark and the
      // record.
      target.authority.set_attr("cleanup_complete"_n, true);
      target.authority.set_attr("cleanup_result"_n, record);
      completed_.push_back(record);
      return;
    }
    incomplete_.push_back(record);
    add(reasons_, reasons);
    const bool survived = ended == false;
    if (survived || group_alive.is_none())
      reasons_.push_back(text(survived ? "survivor " : "could not verify process-group exit for ",
                              label, ": process_alive=", alive,
                              "; process_group_alive=", group_alive));
  }

  double timeout_;
  std::optional<std::set<long long>> gone_at_last_look_;
  std::vector<Target> targets_;
  Object terminal_groups_ = make_set();  // ids proved to have no live member
  std::vector<Object> completed_;
  std::vector<Object> incomplete_;
  Texts reasons_;
};

}  // namespace

Function<Object(Ref, Ref)> terminate_and_join{"_terminate_and_join(processes, timeout_seconds)",
                                              [](Ref processes, Ref timeout_seconds) {
  const Object workers = to_list(processes);
  // Without workers the result is empty and complete at once; the timeout is not even converted
  // and no lock is taken.
  if (!workers.truth()) return process_cleanup_result(make_tuple());
  const double timeout = waiting_time(to_double(timeout_seconds));
  const Uninterrupted whole;
  // Declared outside the lock scope so that result() can raise after the locks are released.
  std::optional<Cleanup> cleanup;
  {
    const Entered locks{locked_process_cleanup_authorities(workers)};
    // Built only under the locks, since the constructor already reads and changes the authorities.
    cleanup.emplace(workers, timeout);
    cleanup->run();
  }
  return cleanup->result();
}};

Object terminate_patiently(Ref process, Ref timeout,
                           const std::function<Object()>& second_timeout) {
  try {
    return terminate_and_join(make_list(process), timeout);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(bound("ProcessCleanupError"_n))) error.rethrow();
  }
  // The second time is asked for only now, after the first attempt has failed, and a
  // ProcessCleanupError from this attempt reaches the caller.
  return terminate_and_join({make_list(process), second_timeout()});
}

}  // namespace tarnwick
