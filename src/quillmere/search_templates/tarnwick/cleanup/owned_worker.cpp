#include "cleanup/owned_worker.hpp"

#include "cleanup/cleanup.hpp"
#include "cleanup/terminate_and_join.hpp"
#include "cleanup/worker_locks.hpp"
#include "cleanup_records.hpp"
#include "groups/exit_sentinel.hpp"
#include "groups/groups.hpp"
#include "groups/ownership_anchor.hpp"
#include "groups/starting.hpp"

#include <algorithm>

namespace tarnwick {

namespace {

constexpr double first_cleanup_seconds = 0.2;

// What a member works on: the host's process object and what is known about it.
struct Worker {
  explicit Worker(Ref self)
      : process(self.attr("_process"_n)), authority(self.attr("_cleanup_authority"_n)) {}

  bool knows(Ref fact) const { return authority.attr(fact).truth(); }

  Object process;
  Object authority;
};

// The same with the worker's lock held.
struct LockedWorker : Worker {
  explicit LockedWorker(Ref self) : Worker(self), lock(authority.attr("lock"_n)) {}

  Locked lock;
};

Method init{"_OwnedWorkerProcess.__init__(self, process, context)",
            [](Ref self, Ref process, Ref context) {
  self.set_attr("_process"_n, process);
  self.set_attr("_cleanup_authority"_n,
                process_cleanup_authority_record(process, context,
                                                 "process_pid"_k = process.attr_or("pid"_n, None)));
}};

Method adopt_started_for_test{"_OwnedWorkerProcess.adopt_started_for_test(cls, process, context)",
                              [](Ref type, Ref process, Ref context) {
  const Object self = type(process, context);
  const LockedWorker worker{self};
  capture_managed_process_group(self, true);
  return self;
}};

Method pid{"_OwnedWorkerProcess.pid(self)", [](Ref self) {
  const Worker worker{self};
  const Object recorded = worker.authority.attr("process_pid"_n);
  return recorded.is_none() ? worker.process.attr_or("pid"_n, None) : recorded;
}};

Method name{"_OwnedWorkerProcess.name(self)",
            [](Ref self) { return name_of(self.attr("_process"_n)); }};

Method sentinel{"_OwnedWorkerProcess.sentinel(self)",
                [](Ref self) { return self.attr("_process"_n).attr("sentinel"_n); }};

Method exitcode{"_OwnedWorkerProcess.exitcode(self)", [](Ref self) {
  const LockedWorker worker{self};
  if (worker.knows("process_closed"_n)) return worker.authority.attr("process_exitcode"_n);
  const Object exitcode = worker.process.attr("exitcode"_n);
  if (!exitcode.is_none()) record_exit(worker.authority, exitcode);
  return exitcode;
}};

// Ends a worker whose group could not be secured, and then tells why it could not.
[[noreturn]] void give_up(Ref self, const Caught& setup) {
  Object result;
  try {
    result = terminate_patiently(self, to_object(first_cleanup_seconds),
                                 [] { return bound("_TARNWICK_CLEANUP_TIMEOUT_SECONDS"_n); });
  } catch (const Error&) {
    const Caught cleanup;
    if (!cleanup.is(bound("ProcessCleanupError"_n))) cleanup.rethrow();
    cleanup.value().call("add_note"_n, text("worker ownership setup also failed: ", setup.value()));
    raise_from(setup.value(), cleanup.value());
  }
  if (!setup.is(PyExc_Exception)) setup.rethrow();

  const Object error = bound("ProcessCleanupError"_n);
  if (setup.is(error))
    raise_from(setup.value(),
               error({setup.value().attr("failures"_n),
                      "reasons"_k = setup.value().attr("reasons"_n), "cleanup_result"_k = result}));
  const Object reason =
      text({"could not complete worker ownership setup for ", self.attr("name"_n), ": ",
            Ref{setup.value().type()}.attr("__name__"_n), ": ", setup.value()});
  raise_from(setup.value(),
             error({make_tuple(), "reasons"_k = make_tuple(reason), "cleanup_result"_k = result}));
}

void fork(const Worker& worker) {
  start_forked(worker.process);
  worker.authority.set_attr("process_pid"_n, worker.process.attr_or("pid"_n, None));
}

// Takes a step of securing the group of a forked worker.
template <class Step>
void secure(Ref self, Step step) {
  try {
    step();
  } catch (const Error&) {
    give_up(self, Caught{});
  }
}

Method start{"_OwnedWorkerProcess.start(self)", [](Ref self) {
  const Uninterrupted start;
  const LockedWorker worker{self};
  fork(worker);
  secure(self, [&] { capture_managed_process_group(self, true); });
}};

Method is_alive{"_OwnedWorkerProcess.is_alive(self)", [](Ref self) {
  const LockedWorker worker{self};
  if (worker.knows("process_closed"_n) || worker.knows("cleanup_complete"_n)) return false;
  if (self.attr("pid"_n).is_none()) return false;
  // Asking the host would collect an ended leader and free its group's id.
  if (!worker.authority.attr("owned_process_group"_n).is_none()) return true;
  return worker.process.call("is_alive"_n).truth();
}};

Method join{"_OwnedWorkerProcess.join(self, timeout=None)", [](Ref self, Ref timeout) {
  const LockedWorker worker{self};
  if (worker.knows("process_closed"_n)) return;
  worker.process.call("join"_n, "timeout"_k = timeout);
  const Object exitcode = worker.process.attr("exitcode"_n);
  if (!exitcode.is_none()) record_exit(worker.authority, exitcode);
}};

Method close_process{"_OwnedWorkerProcess.close(self)", [](Ref self) {
  const LockedWorker worker{self};
  if (worker.knows("process_closed"_n)) return;
  const Object exitcode = worker.process.attr("exitcode"_n);
  if (exitcode.is_none()) raise(PyExc_ValueError, self.attr("name"_n), " is still alive");
  // Not known yet when the start was interrupted, and not to be had from a closed process.
  worker.authority.set_attr("process_pid"_n, self.attr("pid"_n));
  worker.process.call("close"_n);
  record_exit(worker.authority, exitcode);
  worker.authority.set_attr("process_closed"_n, true);
}};

Method terminate{"_OwnedWorkerProcess.terminate(self)",
                 [](Ref self) { LockedWorker{self}.process.call("terminate"_n); }};

Method kill_process{"_OwnedWorkerProcess.kill(self)",
                    [](Ref self) { LockedWorker{self}.process.call("kill"_n); }};

// Everything else is the host's process object's own.
Method getattr{"_OwnedWorkerProcess.__getattr__(self, name)", [](Ref self, Ref name) {
  // Not `self._process`: on an instance that is still being copied that would come back here.
  const Object process = Object::take(PyObject_GenericGetAttr(self.get(), "_process"_n.get()));
  return process.attr(name);
}};

PyObject* own_start = nullptr;

// Whether several workers may be started in one go. Functions that a caller has put in place of
// ours are called for one worker after the other.
bool can_start_together(const std::vector<Object>& workers) {
  const auto starts_as_ours = [](const Object& worker) {
    return Ref{worker.type()}.attr_or("start"_n, None).is(own_start);
  };
  return all_own(capture_managed_process_group, owned_process_group_id, select_anchor_program,
                 open_process_exit_sentinel, read_process_identity) &&
         std::ranges::all_of(workers, starts_as_ours);
}

// The error that a step ends in, or null. An interrupt passes.
template <class Step>
Object error_of(Step step) {
  try {
    step();
    return {};
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_Exception)) error.rethrow();
    return error.value();
  }
}

}  // namespace

std::vector<Object> start_together(const std::vector<Object>& workers) {
  std::vector<Object> errors(workers.size());
  const auto each = [&](auto step) {
    for (std::size_t i = 0; i < workers.size(); ++i)
      if (!errors[i]) errors[i] = error_of([&] { step(i); });
  };
  if (!can_start_together(workers)) {
    each([&](std::size_t i) { workers[i].call("start"_n); });
    return errors;
  }
  const Uninterrupted start;
  const Entered locks{locked_process_cleanup_authorities(to_object(workers))};
  std::vector<StartedAnchor> anchors(workers.size());
  // Each fork lets the host collect processes that have ended: by then they have an anchor.
  each([&](std::size_t i) {
    fork(Worker{workers[i]});
    secure(workers[i], [&] { anchors[i] = begin_capture(workers[i]); });
  });
  each([&](std::size_t i) { secure(workers[i], [&] { finish_capture(workers[i], anchors[i]); }); });
  return errors;
}

Object make_owned_worker_class() {
  const Object made =
      ClassBody{"_OwnedWorkerProcess",
                "Process facade that serializes observation, cleanup, and reaping."}
          .methods(init)
          .class_method(adopt_started_for_test)
          .property(pid)
          .property(name)
          .property(sentinel)
          .property(exitcode)
          .methods(start, is_alive, join, close_process, terminate, kill_process, getattr)
          .make();
  own_start = made.attr("start"_n).release();
  return made;
}

}  // namespace tarnwick
