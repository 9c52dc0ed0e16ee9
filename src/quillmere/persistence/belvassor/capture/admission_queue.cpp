// Between the producers and the writer: tickets, and the bounded queue that hands them out in
// groups. It refuses at once what it cannot hold, and never drops what it has taken.

#include "capture/parts.hpp"
#include "limits.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// --- tickets: one producer waits, the writer finishes ------------------------------------

// What tells that a ticket is finished is a lock that nobody can take before. The host's `Event`
// has a lock of its own, which an interrupt of one that waits may leave taken: then the writer
// would wait for it, and everybody for the writer.
void open(Ref done) {
  // Releasing a lock that is not taken raises RuntimeError, which is expected when a ticket is
  // finished twice or several waiters pass the lock on.
  attempt({PyExc_RuntimeError}, [&] { return done.call("release"_n); });  // it may be open
}

Method init_ticket{
    "_CaptureTicket.__init__(self, bundle: ContributorCaptureBundle, *, enqueued_at: float) "
    "-> None",
    [](Ref self, Ref bundle, Ref enqueued_at) {
  self.set_attr("bundle"_n, bundle);
  self.set_attr("enqueued_at"_n, enqueued_at);
  // A plain lock and not a re-entrant one, since the thread that releases it is not the one that
  // took it.
  const Object done = bound("threading"_n).call("Lock"_n);
  // Taken from the start: a taken lock means that the ticket is unfinished.
  done.call("acquire"_n);
  self.set_attr("_done"_n, done);
  self.set_attr("_result"_n, None);
  self.set_attr("_error"_n, None);
}};

Method finish_ticket{
    "_CaptureTicket.finish(self, *, result: ContributorCaptureResult | None = None, "
    "error: BaseException | None = None) -> None",
    [](Ref self, Ref result, Ref error) {
  self.set_attr("_result"_n, result);
  self.set_attr("_error"_n, error);
  // The lock opens last, because a waiter reads result and error as soon as it gets through.
  open(self.attr("_done"_n));
}};

Method wait_for_ticket{
    "_CaptureTicket.wait(self, timeout: float | None = None) -> ContributorCaptureResult",
    [](Ref self, Ref timeout) {
  const Object done = self.attr("_done"_n);
  // For the lock, -1 means to wait without limit, and other negative numbers are an error. A
  // negative timeout therefore becomes 0, which tries once.
  const double seconds = timeout.is_none() ? -1.0 : std::max(0.0, to_double(timeout));
  const bool is_open = done.call("acquire"_n, true, seconds).truth();
  if (is_open) open(done);  // for others who wait
  // While one of them has it, there is an answer already.
  const Object error = self.attr("_error"_n);
  if (!error.is_none()) raise_object(error);
  const Object result = self.attr("_result"_n);
  // A timeout is reported only if there is no answer, since the lock may have been missed while
  // another waiter held it. The ticket stays in the queue, so its bundle may still be committed
  // after the timeout.
  if (result.is_none() && !is_open)
    raise(PyExc_TimeoutError, "contributor capture durable commit timed out");
  // Happens when finish was called with neither a result nor an error.
  if (result.is_none()) raise(PyExc_RuntimeError, "contributor capture completed without a result");
  return result;
}};

// --- the queue; everything but its construction runs with its condition held -------------

Method init_queue{
    "BoundedCaptureAdmissionQueue.__init__(self, *, max_bundles: int = MAX_ADMISSION_BUNDLES, "
    "max_bytes: int = MAX_ADMISSION_BYTES, clock: Callable[[], float] = time.monotonic) -> None",
    [](Ref self, Ref max_bundles, Ref max_bytes, Ref clock) {
  if (!is_exact_integer(max_bundles, 1)) raise(PyExc_ValueError, "max_bundles must be positive");
  if (!is_exact_integer(max_bytes, 1)) raise(PyExc_ValueError, "max_bytes must be positive");
  if (!is_callable(clock)) raise(PyExc_TypeError, "clock must be callable");
  self.set_attr("_max_bundles"_n, max_bundles);
  self.set_attr("_max_bytes"_n, max_bytes);
  self.set_attr("_clock"_n, clock);
  // A ticket moves from _queued to _inflight when a group is cut, and leaves on completion.
  // _bytes_used covers both places and changes only in admit and complete.
  self.set_attr("_queued"_n, bound("deque"_n)());
  self.set_attr("_inflight"_n, make_set());
  self.set_attr("_bytes_used"_n, 0);
  self.set_attr("_closed"_n, false);
  self.set_attr("_condition"_n, bound("threading"_n).call("Condition"_n));
}};

bool is_closed(Ref queue) { return queue.attr("_closed"_n).truth(); }

// The size is read again on completion, so it must not change while the ticket is held, or the
// count of bytes would drift.
long long size_of(Ref ticket) {
  return saturated(ticket.attr("bundle"_n).attr("admission_size_bytes"_n));
}

long long bytes_in_use(Ref queue) { return saturated(queue.attr("_bytes_used"_n)); }

// Tickets in flight count as well: taking a group frees no room, completing its tickets does.
Py_ssize_t tickets_held(Ref queue) {
  return queue.attr("_queued"_n).size() + queue.attr("_inflight"_n).size();
}

Method admit{
    "BoundedCaptureAdmissionQueue.admit(self, bundle: ContributorCaptureBundle) -> _CaptureTicket",
    [](Ref self, Ref bundle) {
  if (!bundle.isinstance(capture_bundle.type()))
    raise(PyExc_TypeError, "bundle must be ContributorCaptureBundle");
  const Uninterrupted admitting;  // what is admitted has to wake the writer
  const Object condition = self.attr("_condition"_n);
  const Locked locked{condition};
  if (is_closed(self))
    fail("ContributorPersistenceClosed"_n, "contributor persistence admission is closed");
  const long long size = saturated(bundle.attr("admission_size_bytes"_n));
  // Refused however empty the queue is, so trying again cannot help. The test also bounds the size
  // before it is added below, where a saturated value could overflow.
  if (size > max_group_bytes)
    fail("ContributorAdmissionBackpressure"_n,
         "contributor capture bundle exceeds the 4 MiB group limit");
  const long long bytes = bytes_in_use(self) + size;
  // Filling the queue exactly is allowed: with a limit of 100 bytes and 60 in use, a bundle of 40
  // enters and one of 41 does not.
  if (tickets_held(self) >= saturated(self.attr("_max_bundles"_n)) ||
      bytes > saturated(self.attr("_max_bytes"_n)))
    fail("ContributorAdmissionBackpressure"_n, "contributor capture admission queue is full");

  // The time is taken with the condition held, so with a clock that never runs backward the front
  // of the queue is its oldest ticket. Clock and constructor both run before the queue is changed;
  // if either raises, nothing has been admitted.
  const Object now = self.attr("_clock"_n)();
  const Object ticket = bound("_CaptureTicket"_n)(bundle, "enqueued_at"_k = now);
  self.attr("_queued"_n).call("append"_n, ticket);
  self.set_attr("_bytes_used"_n, bytes);
  condition.call("notify_all"_n);
  return ticket;
}};

// Waits until the group is full or its oldest ticket has waited for so many seconds.
void wait_for_more(Ref self, Ref condition, long long max_bundles, long long max_bytes,
                   double max_wait) {
  const Object queued = self.attr("_queued"_n);
  const Object clock = self.attr("_clock"_n);
  // Needs a queue that is not empty. The wait counts from admission, not from this call: a ticket
  // admitted at 10.0 with a wait of 0.5 is due at 10.5, so a writer that comes at 10.4 waits 0.1
  // at most.
  const double deadline = to_double(queued.item(0).attr("enqueued_at"_n)) + max_wait;
  // Closing ends the wait, as no further ticket can join the group.
  while (queued.size() < max_bundles && !is_closed(self)) {
    long long bytes = 0;
    // Added up afresh in each round, because producers may admit more while the wait below lets go
    // of the condition.
    for (const Object& ticket : iterate(queued)) bytes += size_of(ticket);
    if (bytes >= max_bytes) return;
    const double remaining = deadline - to_double(clock());
    if (remaining <= 0) return;
    // Waking proves nothing, since completions notify too; the loop therefore tests everything
    // again.
    condition.call("wait"_n, remaining);
  }
}

Object cut_group(Ref self, long long max_bundles, long long max_bytes) {
  const Object queued = self.attr("_queued"_n);
  const Object inflight = self.attr("_inflight"_n);
  const Object group = make_list();
  long long bytes = 0;
  while (queued.size() > 0 && group.size() < max_bundles && bytes < max_bytes) {
    const long long size = size_of(queued.item(0));
    // The first ticket is taken even if it exceeds the limit alone, or it would block the queue
    // for good. With a limit of 100 and sizes 60, 30 and 20, the group takes 60 and 30 and leaves
    // 20 for the next, as 110 would be too much.
    if (group.size() > 0 && bytes + size > max_bytes) break;
    const Object ticket = queued.call("popleft"_n);
    insert(inflight, ticket);
    append(group, ticket);
    bytes += size;
  }
  return to_tuple(group);
}

Method take_group{
    "BoundedCaptureAdmissionQueue.take_group(self, *, stop_event: threading.Event, "
    "max_bundles: int = MAX_GROUP_BUNDLES, max_bytes: int = MAX_GROUP_BYTES, "
    "max_wait_seconds: float = MAX_GROUP_WAIT_SECONDS) -> tuple[_CaptureTicket, ...]",
    [](Ref self, Ref stop_event, long long max_bundles, long long max_bytes, double max_wait) {
  const Object condition = self.attr("_condition"_n);
  const Locked locked{condition};
  while (self.attr("_queued"_n).size() == 0) {
    // Looked at only when nothing is queued, so whatever was admitted before closing is still
    // handed out. An empty group is the writer's cue to check whether it should end.
    if (is_closed(self) || stop_event.call("is_set"_n).truth()) return make_tuple();
    // Setting the stop event does not notify this condition, so the wait is limited and the event
    // is looked at again after max_wait seconds.
    condition.call("wait"_n, max_wait);
  }
  wait_for_more(self, condition, max_bundles, max_bytes, max_wait);
  return cut_group(self, max_bundles, max_bytes);
}};

Method complete{"BoundedCaptureAdmissionQueue.complete(self, ticket: _CaptureTicket) -> None",
                [](Ref self, Ref ticket) {
  const Object condition = self.attr("_condition"_n);
  const Locked locked{condition};
  const Object inflight = self.attr("_inflight"_n);
  // Checked before anything is subtracted, so completing a ticket twice cannot free its bytes
  // twice.
  if (!inflight.contains(ticket)) raise(PyExc_RuntimeError, "capture ticket is not in flight");
  inflight.call("remove"_n, ticket);
  self.set_attr("_bytes_used"_n, bytes_in_use(self) - size_of(ticket));
  condition.call("notify_all"_n);
}};

Method close_queue{"BoundedCaptureAdmissionQueue.close(self) -> None", [](Ref self) {
  const Object condition = self.attr("_condition"_n);
  const Locked locked{condition};
  // Queued tickets stay where they are; closing only turns away new ones and wakes a writer that
  // waits.
  self.set_attr("_closed"_n, true);
  condition.call("notify_all"_n);
}};

Method depth{"BoundedCaptureAdmissionQueue.depth(self) -> int", [](Ref self) {
  const Locked locked{self.attr("_condition"_n)};
  return tickets_held(self);
}};

Method bytes_used{"BoundedCaptureAdmissionQueue.bytes_used(self) -> int", [](Ref self) {
  const Locked locked{self.attr("_condition"_n)};
  return self.attr("_bytes_used"_n);
}};

Method items{"BoundedCaptureAdmissionQueue.items(self) -> tuple[_CaptureTicket, ...]",
             [](Ref self) {
  const Locked locked{self.attr("_condition"_n)};
  const Object all = to_list(self.attr("_queued"_n));
  // Those in flight come from a set and so in no order of age, which is why oldest compares times
  // instead of taking the first.
  all.call("extend"_n, self.attr("_inflight"_n));
  return to_tuple(all);
}};

Method oldest{"BoundedCaptureAdmissionQueue.oldest(self) -> _CaptureTicket | None", [](Ref self) {
  Object oldest = None;
  Object its_time;
  // Works on the copy that items returns, without the condition, so the ticket found may be
  // completed by the time the caller has it.
  for (const Object& ticket : iterate(self.call("items"_n))) {
    const Object time = ticket.attr("enqueued_at"_n);
    // The empty its_time lets the first ticket through; of two with equal times the earlier in the
    // list is kept.
    if (its_time && !time.less(its_time)) continue;
    oldest = ticket;
    its_time = time;
  }
  return oldest;
}};

}  // namespace

void bind_admission_queue(Module& module) {
  // With slots and no instance dictionary, a ticket can hold these five attributes and no others;
  // a new one set in init_ticket must be listed here too.
  module.set("_CaptureTicket", ClassBody{"_CaptureTicket"}
                                   .set("__slots__", make_tuple("bundle", "enqueued_at", "_done",
                                                                "_result", "_error"))
                                   .methods(init_ticket, finish_ticket, wait_for_ticket)
                                   .make());
  module.set("BoundedCaptureAdmissionQueue",
             ClassBody{"BoundedCaptureAdmissionQueue",
                       "Allocation-accounted queue that never evicts or samples source work."}
                 .methods(init_queue, admit, take_group, complete, close_queue)
                 .property(depth)
                 .property(bytes_used)
                 .methods(items, oldest)
                 .make());
}

}  // namespace belvassor
