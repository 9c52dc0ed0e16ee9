/*
 * Starts a small child process inside a process group, learns whether it came up, and gives the
 * parent a handle to stop and collect it. spawn_quick_anchor tries a native program and falls back
 * to spawn_anchor with a Python text, which on Darwin differs from the one used elsewhere. The
 * child ties itself to its parent and then writes one byte, which await_readiness reads. The
 * handle keeps the process object, a pidfd and two flags; join and close both record the end
 * through note_end and then close the pidfd.
 */
#include "groups/ownership_anchor.hpp"

#include "groups/starting.hpp"
#include "outside.hpp"

namespace tarnwick {

// The parent's pid is compared twice: prctl acts only on a death that comes after it, so a parent
// lost before the call shows up just as a changed getppid. The byte goes out last, hence a reader
// that sees it knows the tie is in place. The signal set by prctl reaches this process alone, not
// its group.
Constant<std::string_view> anchor_program{"_PROCESS_GROUP_ANCHOR_PROGRAM", R"(import ctypes
import os
import signal
import sys
ready_fd = int(sys.argv[1])
expected_parent_pid = int(sys.argv[2])
parent_death_operation = int(sys.argv[3])
kill_signal = int(sys.argv[4])
term_signal = int(sys.argv[5])
interrupt_signal = int(sys.argv[6])
try:
    for signum in {term_signal, interrupt_signal}:
        signal.signal(signum, signal.SIG_DFL)
    if os.getppid() != expected_parent_pid:
        os._exit(1)
    libc = ctypes.CDLL(None, use_errno=True)
    prctl = libc.prctl
    prctl.argtypes = [ctypes.c_int, ctypes.c_ulong, ctypes.c_ulong, ctypes.c_ulong, ctypes.c_ulong]
    prctl.restype = ctypes.c_int
    if prctl(parent_death_operation, kill_signal, 0, 0, 0) != 0:
        os._exit(1)
    if os.getppid() != expected_parent_pid:
        os._exit(1)
    os.write(ready_fd, b"1")
    os.close(ready_fd)
except BaseException:
    os._exit(1)
while True:
    signal.pause()
)"};

// Takes the same arguments in the same order as the other program. The second getppid check covers
// a parent that exits before its exit event is registered. Unlike prctl, the event only wakes this
// process, which then kills its whole group, itself included.
Constant<std::string_view> darwin_anchor_program{"_PROCESS_GROUP_ANCHOR_PROGRAM_DARWIN",
                                                 R"(import os
import select
import signal
import sys
ready_fd = int(sys.argv[1])
expected_parent_pid = int(sys.argv[2])
parent_death_operation = int(sys.argv[3])
kill_signal = int(sys.argv[4])
term_signal = int(sys.argv[5])
interrupt_signal = int(sys.argv[6])
kq = None
try:
    for signum in {term_signal, interrupt_signal}:
        signal.signal(signum, signal.SIG_DFL)
    if os.getppid() != expected_parent_pid:
        os._exit(1)
    kq = select.kqueue()
    event = select.kevent(
        expected_parent_pid,
        select.KQ_FILTER_PROC,
        select.KQ_EV_ADD | select.KQ_EV_ENABLE,
        select.KQ_NOTE_EXIT,
    )
    try:
        kq.control([event], 0, 0)
    except OSError:
        if os.getppid() != expected_parent_pid:
            os.killpg(0, kill_signal)
        os._exit(1)
    if os.getppid() != expected_parent_pid:
        os.killpg(0, kill_signal)
        os._exit(1)
    os.write(ready_fd, b"1")
    os.close(ready_fd)
except BaseException:
    os._exit(1)
while True:
    events = kq.control(None, 1, None)
    if events:
        os.killpg(0, kill_signal)
)"};

Function<Object()> select_anchor_program{"_select_process_group_anchor_program()", [] {
  return on_darwin() ? darwin_anchor_program.get() : anchor_program.get();
}};

Function<Object()> anchor_platform_mechanism{"_anchor_platform_mechanism()", [] {
  return to_object(on_darwin()  ? "select.kqueue NOTE_EXIT"
                   : on_linux() ? "prctl PR_SET_PDEATHSIG"
                                : "the platform parent-death primitive");
}};

namespace {

// The native program that stands for the text, or null where the text has to be run: by the
// caller's own `Popen`, or by another interpreter than this one.
Object native_anchor() {
  // A caller's Popen would ignore the executable, and a replaced selector or text must really be
  // run, so each of these rules the native program out.
  if (!on_linux() || !has_own_popen() || !select_anchor_program.own() ||
      !anchor_program.get().equals(to_object(anchor_program.initial())))
    return {};
  const Object path = bound("os"_n).attr("path"_n);
  const auto is_this_interpreter = attempt({PyExc_OSError, PyExc_TypeError}, [&] {
    return path.call("samefile"_n, bound("sys"_n).attr("executable"_n), "/proc/self/exe").truth();
  });
  if (!is_this_interpreter.value_or(false)) return {};
  return path.call("join"_n, path.call("dirname"_n, bound("__file__"_n)), "tarnwick_anchor");
}

}  // namespace

Object spawn_anchor(const Descriptor& ready_end, Ref process_group, Ref executable) {
  const auto decimal = [](Ref number) { return to_text(to_int(number)); };
  // The items after the program become sys.argv[1] to sys.argv[6], so their order must match what
  // both texts unpack. The descriptor is 3 when start_program duplicates it there, but a caller's
  // Popen keeps its number, say 7, and then "7" is passed.
  const Object command =
      make_list({bound("sys"_n).attr("executable"_n), "-I", "-S", "-c", select_anchor_program(),
                 has_own_popen() ? to_text(to_object(given_end)) : decimal(ready_end.number()),
                 decimal(bound("os"_n).call("getpid"_n)), decimal(bound("_PR_SET_PDEATHSIG"_n)),
                 decimal(bound("_SIGKILL"_n)), decimal(bound("_SIGTERM"_n)),
                 decimal(bound("signal"_n).attr("SIGINT"_n))});
  return start_program(command, executable, process_group, ready_end);
}

Object spawn_quick_anchor(const Descriptor& ready_end, Ref process_group) {
  if (const Object native = native_anchor())
    // Programs may not be run from where the package is installed.
    if (const auto process = attempt(
            {PyExc_OSError}, [&] { return spawn_anchor(ready_end, process_group, native); }))
      return *process;
  return spawn_anchor(ready_end, process_group);
}

Readiness await_readiness(const Descriptor& ready_end) {
  const Object ready = wait_for_sentinels(make_list(ready_end.number()),
                                          seconds("_PROCESS_GROUP_ANCHOR_READY_SECONDS"_n));
  if (!ready.truth()) return Readiness::silent;
  // A child that exits early writes nothing, so once all write ends are closed this reads empty
  // bytes and the result is failed, not silent.
  const Object byte = bound("os"_n).call("read"_n, ready_end.number(), 1);
  return byte.equals(Object::take(PyBytes_FromString("1"))) ? Readiness::ready : Readiness::failed;
}

namespace {

// Waits without a limit, so callers first make sure that the process has ended. The flags follow
// the wait: if it raises, both stay false.
void note_end(Ref self) {
  self.attr("_process"_n).call("wait"_n);
  self.set_attr("_terminal_observed"_n, true);
  self.set_attr("_reaped"_n, true);
}

Method anchor_init{"_SpawnedProcessGroupAnchor.__init__(self, process, pidfd, name)",
                   [](Ref self, Ref process, Ref pidfd, Ref name) {
  self.set_attr("_process"_n, process);
  self.set_attr("pid"_n, to_int(process.attr("pid"_n)));
  self.set_attr("_pidfd"_n, to_int(pidfd));
  self.set_attr("name"_n, to_text(name));
  self.set_attr("_reaped"_n, false);
  self.set_attr("_terminal_observed"_n, false);
}};

Method anchor_sentinel{"_SpawnedProcessGroupAnchor.sentinel(self)", [](Ref self) {
  const Object pidfd = self.attr("_pidfd"_n);
  if (to_integer(pidfd) < 0) raise(PyExc_ValueError, "ownership-anchor pidfd is closed");
  return pidfd;
}};

Method anchor_kill{"_SpawnedProcessGroupAnchor.kill(self)",
                   [](Ref self) { self.attr("_process"_n).call("kill"_n); }};

Method anchor_join{"_SpawnedProcessGroupAnchor.join(self, timeout=None)",
                   [](Ref self, Ref timeout) {
  // After the end is noted the pidfd is -1 and could not be waited on.
  if (self.attr("_reaped"_n).truth()) return;
  std::optional<double> bound_seconds;
  if (!timeout.is_none()) bound_seconds = waiting_time(to_double(timeout));
  const Object ready = wait_for_sentinels(make_list(self.attr("_pidfd"_n)), bound_seconds);
  // A timeout changes nothing and returns just as an end does, so callers tell the two apart by
  // terminal_observed.
  if (!ready.truth()) return;
  note_end(self);
  self.call("_close_pidfd"_n);
}};

Method anchor_terminal_observed{"_SpawnedProcessGroupAnchor.terminal_observed(self)",
                                [](Ref self) { return self.attr("_terminal_observed"_n).truth(); }};

Method anchor_close_pidfd{"_SpawnedProcessGroupAnchor._close_pidfd(self)", [](Ref self) {
  const Object pidfd = self.attr("_pidfd"_n);
  // Marked closed before the call, so a close that raises is not tried again on a number that may
  // by then belong to another file.
  self.set_attr("_pidfd"_n, -1);
  if (to_integer(pidfd) >= 0) bound("os"_n).call("close"_n, pidfd);
}};

Method anchor_close{"_SpawnedProcessGroupAnchor.close(self)", [](Ref self) {
  if (!self.attr("_reaped"_n).truth()) {
    // Raising here leaves the pidfd open, so join or a later close can still finish.
    if (self.attr("_process"_n).call("poll"_n).is_none())
      raise(PyExc_ValueError, "ownership anchor is still alive");
    note_end(self);
  }
  self.call("_close_pidfd"_n);
}};

}  // namespace

Global spawned_anchor{"_SpawnedProcessGroupAnchor"};

Object make_anchor_class() {
  return ClassBody{spawned_anchor.name(),
                   "Exec-spawned child excluded from multiprocessing's global reaper."}
      .methods(anchor_init)
      .property(anchor_sentinel)
      .methods(anchor_kill, anchor_join)
      .property(anchor_terminal_observed)
      .methods(anchor_close_pidfd, anchor_close)
      .make();
}

}  // namespace tarnwick
