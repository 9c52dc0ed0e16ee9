// The one writer of a data directory: a thread that has whole groups of bundles committed and
// tells every producer what became of its own.

#include "capture/parts.hpp"
#include "limits.hpp"

namespace belvassor {
namespace {

Method init_coordinator{
    "ContributorPersistenceCoordinator.__init__(self, *, transaction_owner: object, "
    "admission_queue: BoundedCaptureAdmissionQueue | None = None) -> None",
    [](Ref self, Ref transaction_owner, Ref admission_queue) {
  require_transaction_owner(transaction_owner);
  const Object threading = bound("threading"_n);
  self.set_attr("_owner"_n, transaction_owner);
  self.set_attr("_queue"_n, admission_queue.is_none() ? bound("BoundedCaptureAdmissionQueue"_n)()
                                                      : Object{admission_queue});
  self.set_attr("_stop_event"_n, threading.call("Event"_n));
  self.set_attr("_thread"_n, None);
  self.set_attr("_lifecycle_lock"_n, threading.call("Lock"_n));
}};

Method queue_depth{"ContributorPersistenceCoordinator.depth(self) -> int",
                   [](Ref self) { return self.attr("_queue"_n).attr("depth"_n); }};

Method queue_bytes_used{"ContributorPersistenceCoordinator.bytes_used(self) -> int",
                        [](Ref self) { return self.attr("_queue"_n).attr("bytes_used"_n); }};

bool is_set(Ref event) { return event.call("is_set"_n).truth(); }

bool is_alive(Ref thread) { return !thread.is_none() && thread.call("is_alive"_n).truth(); }

Method start{"ContributorPersistenceCoordinator.start(self) -> None", [](Ref self) {
  const Locked locked{self.attr("_lifecycle_lock"_n)};
  if (is_alive(self.attr("_thread"_n))) return;
  const Uninterrupted starting;  // a thread waits until its start has been seen to the end
  if (is_set(self.attr("_stop_event"_n)))
    fail("ContributorPersistenceClosed"_n, "contributor persistence coordinator cannot restart");
  const Object thread =
      bound("threading"_n)
          .call("Thread"_n, "target"_k = self.attr("_run"_n),
                "name"_k = "quillmere-contributor-persistence", "daemon"_k = true);
  self.set_attr("_thread"_n, thread);
  thread.call("start"_n);
}};

Method submit{
    "ContributorPersistenceCoordinator.submit(self, bundle: ContributorCaptureBundle, *, "
    "timeout: float | None = None) -> ContributorCaptureResult",
    [](Ref self, Ref bundle, Ref timeout) {
  self.call("start"_n);
  return self.attr("_queue"_n).call("admit"_n, bundle).call("wait"_n, timeout);
}};

Method stop{"ContributorPersistenceCoordinator.stop(self, *, drain_timeout: float = 5.0) -> None",
            [](Ref self, Ref drain_timeout) {
  if (drain_timeout.less(to_object(0)))
    raise(PyExc_ValueError, "drain_timeout must be non-negative");
  {
    const Uninterrupted closing;  // broken off, it would leave the event locked
    self.attr("_stop_event"_n).call("set"_n);
    self.attr("_queue"_n).call("close"_n);
  }
  const Object thread = self.attr("_thread"_n);
  if (thread.is_none()) return;
  const auto join = [&] { return thread.call("join"_n, "timeout"_k = drain_timeout); };
  if (!is_alive(thread)) {
    // One that is only about to start, or never could, has nothing to drain and cannot be joined.
    attempt({PyExc_RuntimeError}, join);
    return;
  }
  join();
  if (is_alive(thread))
    raise(PyExc_TimeoutError, "contributor persistence coordinator did not drain");
}};

// --- the writer's thread ----------------------------------------------------------------

// One outcome a ticket. Whatever the owner raises, an exit request too, fails them all.
Object commit(Ref owner, Ref tickets) {
  try {
    const Object bundles = make_list();
    for (const Object& ticket : iterate(tickets)) append(bundles, ticket.attr("bundle"_n));
    const Object outcomes = owner.call("_commit_contributor_capture_group"_n, to_tuple(bundles));
    if (outcomes.size() != tickets.size())
      raise(PyExc_RuntimeError, "capture owner returned the wrong outcome count");
    return outcomes;
  } catch (const Error&) {
    const Caught error;
    return to_object(std::vector<Object>(tickets.size(), error.value()));
  }
}

void deliver(Ref queue, Ref ticket, Ref outcome) {
  if (outcome.isinstance(PyExc_BaseException))
    ticket.call("finish"_n, "error"_k = outcome);
  else
    ticket.call("finish"_n, "result"_k = outcome);
  queue.call("complete"_n, ticket);
}

void deliver_group(Ref queue, Ref tickets, Ref outcomes) {
  Py_ssize_t next = 0;
  try {
    for (const Object& outcome : iterate(outcomes)) deliver(queue, tickets.item(next++), outcome);
  } catch (const Error&) {
    // Nobody may wait for ever because another one's ticket could not be finished.
    const Caught error;
    while (next < tickets.size())
      attempt({PyExc_BaseException}, [&] {
        deliver(queue, tickets.item(next++), error.value());
        return true;
      });
    error.rethrow();
  }
}

// Ends only once the queue has nothing left to give, so that stopping drains it.
Method run{"ContributorPersistenceCoordinator._run(self) -> None", [](Ref self) {
  const Object queue = self.attr("_queue"_n);
  const Object stop_event = self.attr("_stop_event"_n);
  for (;;) {
    const Object tickets = queue.call("take_group"_n, "stop_event"_k = stop_event);
    if (tickets.size() > 0)
      deliver_group(queue, tickets, commit(self.attr("_owner"_n), tickets));
    else if (is_set(stop_event))
      return;
  }
}};

}  // namespace

void require_transaction_owner(Ref owner) {
  if (!is_callable(owner.attr_or("_commit_contributor_capture_group"_n, None)))
    raise(PyExc_TypeError, "transaction_owner must own _commit_contributor_capture_group");
}

void bind_coordinator(Module& module) {
  module.set("ContributorPersistenceCoordinator",
             ClassBody{"ContributorPersistenceCoordinator",
                       "One group-commit writer for one active library runtime."}
                 .methods(init_coordinator)
                 .property(queue_depth)
                 .property(queue_bytes_used)
                 .methods(start, submit, stop, run)
                 .make());
}

}  // namespace belvassor
