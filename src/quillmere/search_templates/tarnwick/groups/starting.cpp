#include "groups/starting.hpp"

#include "blocked_signals.hpp"
#include "outside.hpp"

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>
#include <csignal>

namespace tarnwick {

namespace {

// --- workers ----------------------------------------------------------------------------

constexpr double patience_seconds = 0.05;
constexpr double patience_poll_seconds = 0.0005;

bool is_program_being_started() {
  const Object start = bound("subprocess"_n).attr("Popen"_n).attr("__init__"_n);
  const Object code = start.attr_or("__code__"_n, None);
  const Object frames = bound("sys"_n).call("_current_frames"_n);
  for (Object frame : iterate(frames.call("values"_n)))
    for (; !frame.is_none(); frame = frame.attr("f_back"_n))
      if (frame.attr("f_code"_n).is(code)) return true;
  return false;
}

// A process that is forked while another thread starts a program through `subprocess` would hold
// that start up for as long as it lives.
void let_programs_start() {
  const double deadline = monotonic() + patience_seconds;
  while (is_program_being_started() && monotonic() < deadline) sleep_for(patience_poll_seconds);
}

// How the host's process objects make a process by forking.
Object fork_launcher() { return bound("Popen"_n); }

// Whether this thread ends with the main one. `is_alive` and `join` of that one would take the lock
// by which it ends, and it fails when it finds that taken.
bool ends_with_main_thread() {
  const Object threading = bound("threading"_n);
  if (!threading.call("current_thread"_n).attr("daemon"_n).truth()) return false;
  const Object main_thread = threading.call("main_thread"_n);
  for (const Object& thread : iterate(threading.call("enumerate"_n)))
    if (!thread.attr("daemon"_n).truth() && !thread.is(main_thread)) return false;
  return true;
}

// As soon as the interpreter begins to end, it refuses to fork. A thread that ends with it then
// ends at once, without a word.
Object fork_process() {
  try {
    return bound("os"_n).call("fork"_n);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_RuntimeError) ||
        !to_text(error.value()).equals("can't fork at interpreter shutdown"_n) ||
        !ends_with_main_thread())
      error.rethrow();
  }
  raise_object(Ref{PyExc_SystemExit}());
}

// What a terminal or a service manager sends to all processes of a group is meant for the program,
// not for one that it has just made: that leaves the group before any signal reaches it. A signal
// of its own ends it without a word, instead of raising an error wherever it is, until it has set
// its own actions. And that it is continued on its way is no news for the program.
Object fork_apart() {
  const BlockedSignals forking;
  const Object pid = fork_process();
  if (!pid.truth()) {
    setpgid(0, 0);
    drop_signals_to_former_group();
    for (const int own : {SIGINT, SIGTERM, SIGCONT}) std::signal(own, SIG_DFL);
  }
  return pid;
}

// The life of a forked process.
[[noreturn]] void run_process(Ref process, Ref maker_sentinel) {
  const auto status = attempt({PyExc_BaseException}, [&] {
    return from_object<int>(process.call("_bootstrap"_n, "parent_sentinel"_k = maker_sentinel));
  });
  // In a process that a thread of an executor has forked, the host tries to join that very thread.
  // It fails, and leaves out its last step: to write out what was printed. `stderr` writes each
  // line at once, and a thread that was logging during the fork may have left it locked in here.
  if (!status)
    attempt({PyExc_BaseException}, [] { return bound("sys"_n).attr("stdout"_n).call("flush"_n); });
  _exit(status.value_or(1));
}

bool has_pidfds() {
  return attempt({PyExc_OSError, PyExc_AttributeError}, [] {
    return open_pidfd(bound("os"_n).call("getpid"_n));
  }).has_value();
}

Method launch{"_WorkerLauncher._launch(self, process_obj)", [](Ref self, Ref process) {
  const Object os = bound("os"_n);
  const Object maker_pid = os.call("getpid"_n);
  Descriptor maker = open_pidfd(maker_pid);
  let_programs_start();
  const Object pid = fork_apart();
  if (!pid.truth()) run_process(process, maker.release());
  maker.close();  // which leaves a number for the next one
  Descriptor end;
  try {
    end = open_pidfd(pid);
  } catch (const Error&) {
    const Caught error;
    os.call("kill"_n, pid, bound("_SIGKILL"_n));
    os.call("waitpid"_n, pid, 0);
    error.rethrow();
  }
  self.set_attr("pid"_n, pid);
  self.set_attr("maker_pid"_n, maker_pid);
  self.set_attr("sentinel"_n, end.number());
  const Object util = import_module("multiprocessing.util");
  self.set_attr("finalizer"_n, util.call("Finalize"_n, {self, util.attr("close_fds"_n),
                                                        make_tuple(end.number())}));
  end.release();
  // Should this process end while a batch is stuck, the host ends its workers instead of waiting
  // for them. They themselves do not know, and may have children.
  process.attr("_config"_n).set_item("daemon"_n, true);
}};

// The exit code, or None while the process runs.
Method poll_launched{"_WorkerLauncher.poll(self, flag=os.WNOHANG)",
                     [](Ref self, Ref flag) -> Object {
  const Object os = bound("os"_n);
  // At its end, the host ends and joins all processes that still run, also if it is only a copy of
  // the one that made them.
  if (!self.attr("maker_pid"_n).equals(os.call("getpid"_n))) return to_object(unknown_exit);
  if (!flag.truth()) wait_for_sentinels(make_list(self.attr("sentinel"_n)), std::nullopt);
  if (self.attr("returncode"_n).is_none()) {
    // Whoever starts a process lets the host ask for all. Its own `poll` lets other threads in
    // between collecting a status and taking note of it, and they would find neither.
    int status = 0;
    const pid_t ended = waitpid(from_object<pid_t>(self.attr("pid"_n)), &status, WNOHANG);
    if (ended == 0) return None;
    self.set_attr("returncode"_n, ended < 0 ? to_object(unknown_exit)
                                            : os.call("waitstatus_to_exitcode"_n, status));
  }
  return self.attr("returncode"_n);
}};

// --- programs ---------------------------------------------------------------------------

constexpr double end_poll_seconds = 0.005;

// Takes note of the end if it can be had, with these options for the system's wait.
void collect_program(Ref self, Ref options) {
  if (!self.attr("returncode"_n).is_none()) return;
  const Object os = bound("os"_n);
  const auto found = attempt({PyExc_ChildProcessError},
                             [&] { return os.call("waitpid"_n, self.attr("pid"_n), options); });
  const Object code = !found ? to_object(unknown_exit)
                      : to_integer(found->item(0)) == 0
                          ? Object{None}
                          : os.call("waitstatus_to_exitcode"_n, found->item(1));
  self.set_attr("returncode"_n, code);
}

Method poll_program{"_StartedProgram.poll(self)", [](Ref self) {
  collect_program(self, bound("os"_n).attr("WNOHANG"_n));
  return self.attr("returncode"_n);
}};

Method wait_for_program{"_StartedProgram.wait(self, timeout=None)", [](Ref self, Ref timeout) {
  if (timeout.is_none()) {
    collect_program(self, to_object(0));
    return self.attr("returncode"_n);
  }
  const double deadline = monotonic() + to_double(timeout);
  while (self.call("poll"_n).is_none()) {
    if (monotonic() >= deadline)
      raise_object(bound("subprocess"_n).call("TimeoutExpired"_n, self.attr("pid"_n), timeout));
    sleep_for(end_poll_seconds);
  }
  return self.attr("returncode"_n);
}};

Method kill_program{"_StartedProgram.kill(self)", [](Ref self) {
  if (self.call("poll"_n).is_none())
    bound("os"_n).call("kill"_n, {self.attr("pid"_n), bound("_SIGKILL"_n)});
}};

Object host_popen() { return bound("subprocess"_n).attr("Popen"_n); }

Object start_by_callers_popen(Ref arguments, Ref process_group, const Descriptor& end) {
  const Object null_device = bound("subprocess"_n).attr("DEVNULL"_n);
  const Object options = make_dict("stdin"_k = null_device, "stdout"_k = null_device,
                                   "stderr"_k = null_device, "close_fds"_k = true);
  if (end.number()) {
    options.set_item("pass_fds"_n, make_tuple(end.number()));
    options.set_item("preexec_fn"_n, None);
    options.set_item("restore_signals"_n, true);
    options.set_item("start_new_session"_n, process_group.is_none());
    if (!process_group.is_none()) options.set_item("process_group"_n, process_group);
  }
  return Object::take(
      PyObject_Call(host_popen().get(), make_tuple(arguments).get(), options.get()));
}

// What a new program would inherit besides its standard streams. One beyond a limit that was
// lowered later cannot be named to the system any more.
std::vector<int> inheritable_descriptors() {
  const long limit = sysconf(_SC_OPEN_MAX);
  std::vector<int> found;
  for (const Object& name : iterate(bound("os"_n).call("listdir"_n, "/dev/fd"))) {
    const int descriptor = from_object<int>(to_int(name));
    const int flags = fcntl(descriptor, F_GETFD);
    if (descriptor > 2 && descriptor < limit && flags >= 0 && (flags & FD_CLOEXEC) == 0)
      found.push_back(descriptor);
  }
  return found;
}

}  // namespace

Object make_worker_launcher_class() {
  return ClassBody{"_WorkerLauncher"}.methods(launch, poll_launched).make({fork_launcher()});
}

void start_forked(Ref process) {
  if (process.attr_or("_start_method"_n, None).equals("fork"_n) && has_pidfds())
    process.set_attr("_Popen"_n, bound("_WorkerLauncher"_n));
  process.call("start"_n);
}

Record started_program{
    "_StartedProgram(pid: int, returncode: int | None = None)", {.eq = false}, [](ClassBody& body) {
  body.methods(poll_program, wait_for_program, kill_program);
}};

bool has_own_popen() {
  const Object popen = host_popen();
  return PyType_Check(popen.get()) && popen.attr("__module__"_n).equals("subprocess"_n);
}

Object start_program(Ref arguments, Ref executable, Ref process_group, const Descriptor& end) {
  if (!has_own_popen()) return start_by_callers_popen(arguments, process_group, end);
  const Object os = bound("os"_n);
  const Object steps = make_list();
  if (end.number())
    append(steps, make_tuple(os.attr("POSIX_SPAWN_DUP2"_n), end.number(), given_end));
  for (const int stream : {0, 1, 2})
    append(steps, make_tuple({os.attr("POSIX_SPAWN_OPEN"_n), stream, os.attr("devnull"_n),
                              os.attr("O_RDWR"_n), 0}));
  for (const int descriptor : inheritable_descriptors())
    if (!end.number() || descriptor != given_end)
      append(steps, make_tuple(os.attr("POSIX_SPAWN_CLOSE"_n), descriptor));

  const Object signal = bound("signal"_n);
  const Object usual = make_list({signal.attr("SIGPIPE"_n), signal.attr("SIGXFSZ"_n)});
  // What is sent to this process's group meanwhile is not for the program, which needs no signal
  // but the one that ends it. Our own sees to that one by itself.
  const Object blocked = signal.call("valid_signals"_n);
  if (executable.is_none()) blocked.call("discard"_n, bound("_SIGTERM"_n));
  const Object file = executable.is_none() ? arguments.item(0) : Object{executable};
  const Uninterrupted start;
  const auto spawn = [&](const auto& membership) {
    return os.call("posix_spawnp"_n,
                   {file, arguments, os.attr("environ"_n), "file_actions"_k = steps,
                    "setsigmask"_k = blocked, "setsigdef"_k = usual, membership});
  };
  return started_program("pid"_k = process_group.is_none() ? spawn("setsid"_k = true)
                                                           : spawn("setpgroup"_k = process_group));
}

Object child_errors() {
  return make_tuple(PyExc_OSError, PyExc_ValueError,
                    bound("subprocess"_n).attr("SubprocessError"_n));
}

}  // namespace tarnwick
