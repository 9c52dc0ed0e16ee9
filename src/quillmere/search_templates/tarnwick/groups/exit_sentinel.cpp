/*
 * Turns the end of a child into a readable descriptor by trying up to three mechanisms in turn:
 * os.pidfd_open, the raw system call on Linux, and a daemon thread that waits for the child and
 * then writes to a pipe. An OSError leads to the next mechanism and its errno goes into the reason
 * for the warning, while other errors leave at once. When the watcher is refused too, a cleanup
 * error is raised.
 */
#include "groups/exit_sentinel.hpp"

#include "cleanup_records.hpp"
#include "descriptor.hpp"
#include "outside.hpp"

namespace tarnwick {

namespace {

// What `open` gives, or nothing and the system's refusal.
template <class Open>
std::optional<Object> unless_refused(Object& refusal, Open open) {
  try {
    return open();
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_OSError)) error.rethrow();
    // Overwritten by the next refusal, so the caller has to read the errno before it tries again.
    refusal = error.value();
    return std::nullopt;
  }
}

// Makes the other end of a pipe readable when the scope ends. With a byte: a process that was
// forked meanwhile may keep the pipe open.
class Announcement {
 public:
  explicit Announcement(Descriptor& end) : end_(end) {}
  ~Announcement() {
    if (end_.number())
      finally([this] {
        const Object byte = Object::take(PyBytes_FromString("1"));
        // The write fails with an OSError when the reader has closed its end; then nobody is
        // waiting for the news.
        attempt({PyExc_OSError},
                [&] { return bound("os"_n).call("write"_n, end_.number(), byte); });
      });
    end_.close();
  }

 private:
  Descriptor& end_;
};

// The end of a pipe, kept by a thread's function.
struct SharedEnd {
  // Shared, because the function that creates the thread must still be able to close the end when
  // the start fails.
  std::shared_ptr<Descriptor> descriptor;
  void visit(Visit, void*) const {}  // a number refers to nothing
};

}  // namespace

Function<Object(Ref)> open_pidfd_via_syscall{"_open_pidfd_via_syscall(pid)", [](Ref pid) {
  const Object ctypes = bound("ctypes"_n);
  // With use_errno ctypes keeps its own copy of errno for each thread, so the interpreter's calls
  // in between cannot change what get_errno reads.
  const Object library = ctypes.call("CDLL"_n, None, "use_errno"_k = true);
  const Object syscall = library.attr("syscall"_n);
  const Object c_long = ctypes.attr("c_long"_n);
  syscall.set_attr("restype"_n, c_long);
  syscall.set_attr("argtypes"_n,
                   make_tuple({c_long, ctypes.attr("c_int"_n), ctypes.attr("c_uint"_n)}));
  for (;;) {
    ctypes.call("set_errno"_n, 0);
    const Object descriptor = syscall({bound("_SYS_PIDFD_OPEN"_n), to_int(pid), 0});
    if (to_integer(descriptor) >= 0) return descriptor;
    const Object failure = ctypes.call("get_errno"_n);
    // A signal interrupted the call, which says nothing about the pid, so it is made again.
    if (failure.equals(bound("errno"_n).attr("EINTR"_n))) continue;
    // Given an errno and a text, Python picks the fitting subclass, such as ProcessLookupError for
    // ESRCH, and fills the errno attribute that callers read.
    raise_object(Ref{PyExc_OSError}(failure, bound("os"_n).call("strerror"_n, failure)));
  }
}};

Function<Object(Ref)> open_watcher_exit_sentinel{"_open_watcher_exit_sentinel(popen)",
                                                 [](Ref popen) {
  Pipe pipe = open_pipe();
  const auto write_end = std::make_shared<Descriptor>(std::move(pipe.write_end));
  const Object watch =
      make_closure("_watch()", popen, SharedEnd{write_end}, [](Ref child, const SharedEnd& end) {
    // Made before the wait, so that the end of this function is announced even when wait raises.
    const Announcement announcement{*end.descriptor};
    child.call("wait"_n);
  });
  try {
    const Object name = text(popen.attr("pid"_n), "-exit-sentinel-watcher");
    bound("threading"_n)
        .call("Thread"_n, "target"_k = watch, "name"_k = name, "daemon"_k = true)
        .call("start"_n);
  } catch (const Error&) {
    pipe.read_end.close();
    write_end->close();  // also when the thread runs already: it finds the end closed
    throw;
  }
  // The caller now owns the read end; the write end lives on in the thread's function.
  return pipe.read_end.release();
}};

Function<void(Ref, Ref)> warn_degraded_sentinel_once{"_warn_degraded_sentinel_once(mode, reason)",
                                                     [](Ref mode, Ref reason) {
  const Global warned{"_DEGRADED_SENTINEL_WARNED"};
  // One flag serves all modes: after a warning about one mechanism, a later fallback to another
  // stays silent.
  if (warned.get().truth()) return;
  warned.set(true);
  warn("process exit sentinel using %s: os.pidfd_open unavailable (%s)", mode, reason);
}};

Function<Object(Ref)> open_process_exit_sentinel{"_open_process_exit_sentinel(popen)",
                                                 [](Ref popen) {
  const Object os = bound("os"_n);
  Object unavailable = to_object("os.pidfd_open is absent on this interpreter build");
  Object refusal;
  if (const Object open = os.find_attr("pidfd_open"_n)) {
    if (const auto descriptor = unless_refused(refusal, [&] { return open(popen.attr("pid"_n)); }))
      return make_tuple(to_int(*descriptor), "pidfd");
    unavailable = text("os.pidfd_open failed (errno=", refusal.attr("errno"_n), ")");
  }
  if (platform() == "linux") {
    if (const auto descriptor =
            unless_refused(refusal, [&] { return open_pidfd_via_syscall(popen.attr("pid"_n)); })) {
      warn_degraded_sentinel_once("pidfd-syscall"_n, unavailable);
      return make_tuple(*descriptor, "pidfd-syscall");
    }
    // The reasons add up. On a kernel without the call, where errno is 38, the text becomes
    // "os.pidfd_open failed (errno=38); pidfd_open syscall failed (errno=38)".
    unavailable =
        text(unavailable, "; pidfd_open syscall failed (errno=", refusal.attr("errno"_n), ")");
  }
  const auto descriptor =
      unless_refused(refusal, [&] { return open_watcher_exit_sentinel(popen); });
  if (!descriptor)
    raise_cleanup_error(text("could not open ownership-anchor exit sentinel: ", refusal), refusal);
  warn_degraded_sentinel_once("pid-watcher"_n, unavailable);
  return make_tuple(*descriptor, "pid-watcher");
}};

}  // namespace tarnwick
