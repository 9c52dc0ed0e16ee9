/*
 * Drains a set of runners on one daemon thread. start launches _run, which makes passes over the
 * runners until a pass finds them all complete, the stop event is set or an error escapes; stop
 * sets the event and joins. The thread and its owner share their state through attributes of self:
 * _stop, _completed and _fatal_error, from which check_health decides whether to raise.
 */
#include "worker.hpp"

namespace doskavel {
namespace {

Method init_worker{
    "ContributorEventBackfillWorker.__init__(self, "
    "runners: Sequence[ContributorEventBackfillRunner], *, interval_seconds: float = 0.05) -> None",
    [](Ref self, Ref runners, Ref interval_seconds) {
  // An own tuple: later changes to the caller's list do not reach the thread, and what came as an
  // iterator can be walked in every pass.
  const Object own_runners = to_tuple(runners);
  const Object runner_type = bound("ContributorEventBackfillRunner"_n);
  for (const Object& runner : iterate(own_runners))
    if (!runner.isinstance(runner_type))
      raise(PyExc_TypeError, "runners must contain ContributorEventBackfillRunner values");
  // Not a number is not positive either: the thread would never wait.
  if (!interval_seconds.greater(to_object(0)))
    raise(PyExc_ValueError, "interval_seconds must be positive");

  self.set_attr("_runners"_n, own_runners);
  self.set_attr("_interval"_n, to_double(interval_seconds));
  self.set_attr("_stop"_n, bound("threading"_n).call("Event"_n));
  self.set_attr("_thread"_n, None);
  self.set_attr("_fatal_error"_n, None);
  self.set_attr("_completed"_n, false);
  self.set_attr("_shutdown_complete"_n, false);
}};

bool stopping(Ref self) { return self.attr("_stop"_n).call("is_set"_n).truth(); }

// --- the thread ---------------------------------------------------------------------------

enum class Pass { complete, unfinished, stopped };

Pass run_pass(Ref self) {
  const Object backpressure = bound("ContributorAdmissionBackpressure"_n);
  bool complete = true;
  for (const Object& runner : iterate(self.attr("_runners"_n))) {
    if (stopping(self)) return Pass::stopped;
    // Backpressure ends the pass but is no error: the runners after this one wait too, and the
    // next pass starts again with the first.
    const auto result = attempt({backpressure.get()}, [&] { return runner.call("run_batch"_n); });
    if (!result) return Pass::unfinished;
    complete = complete && result->attr("completed"_n).truth();
  }
  return complete ? Pass::complete : Pass::unfinished;
}

void run_passes(Ref self) {
  while (!stopping(self)) {
    const Pass pass = run_pass(self);
    // Set before the thread ends, since check_health looks at it only once the thread is dead.
    if (pass == Pass::complete) self.set_attr("_completed"_n, true);
    if (pass != Pass::unfinished) return;
    // Waiting on the event, and not sleeping, lets stop cut the interval short.
    self.attr("_stop"_n).call("wait"_n, self.attr("_interval"_n));
  }
}

Method run{"ContributorEventBackfillWorker._run(self) -> None", [](Ref self) {
  try {
    run_passes(self);
  } catch (const Error&) {
    const Caught error;
    // The error is kept for check_health and not raised again on the thread; no further pass
    // follows.
    self.set_attr("_fatal_error"_n, error.value());
    self.attr("_stop"_n).call("set"_n);
  }
}};

// --- its owner ----------------------------------------------------------------------------

Method start{"ContributorEventBackfillWorker.start(self) -> None", [](Ref self) {
  // _thread is never cleared, so a second start does nothing, even after the first thread has
  // ended.
  if (!self.attr("_thread"_n).is_none()) return;
  const Object thread =
      bound("threading"_n)
          .call("Thread"_n, "target"_k = self.attr("_run"_n),
                "name"_k = "quillmere-contributor-event-backfill", "daemon"_k = true);
  // Stored before it is started: if starting fails, stop finds a thread without identity and skips
  // the join.
  self.set_attr("_thread"_n, thread);
  thread.call("start"_n);
}};

Method stop{"ContributorEventBackfillWorker.stop(self, *, drain_timeout: float = 5.0) -> None",
            [](Ref self, Ref drain_timeout) {
  {
    const Uninterrupted setting;  // broken off, it would leave the event locked
    self.attr("_stop"_n).call("set"_n);
  }
  const Object thread = self.attr("_thread"_n);
  // One that could not be started has no identity, and cannot be joined.
  if (!thread.is_none() && !thread.attr_or("ident"_n, thread).is_none()) {
    thread.call("join"_n, "timeout"_k = drain_timeout);
    // On a timeout _shutdown_complete stays false, and stop can be called again.
    if (thread.call("is_alive"_n).truth())
      raise(PyExc_TimeoutError, "contributor event backfill worker did not stop");
  }
  // Set even when the check below raises a stored error, since no thread is running by then.
  self.set_attr("_shutdown_complete"_n, true);
  self.call("check_health"_n, "allow_stopped"_k = true);
}};

Method shutdown_complete{"ContributorEventBackfillWorker.shutdown_complete(self) -> bool",
                         [](Ref self) { return self.attr("_shutdown_complete"_n); }};

Method check_health{
    "ContributorEventBackfillWorker.check_health(self, *, allow_stopped: bool = False) -> None",
    [](Ref self, Ref allow_stopped) {
  const Object error = self.attr("_fatal_error"_n);
  // Comes before allow_stopped, so stop reports it too.
  if (!error.is_none())
    raise_from(error,
               Ref{PyExc_RuntimeError}("contributor event backfill has a fatal background error"));
  if (allow_stopped.truth()) return;
  const Object thread = self.attr("_thread"_n);
  if (thread.is_none() || thread.call("is_alive"_n).truth()) return;
  // A thread that has ended is in order if it completed every family or was told to stop.
  if (!self.attr("_completed"_n).truth() && !stopping(self))
    raise(PyExc_RuntimeError, "contributor event backfill stopped unexpectedly");
}};

}  // namespace

Object make_worker_class() {
  return ClassBody{"ContributorEventBackfillWorker",
                   "Stoppable lifecycle owner that drains bounded backfill batches."}
      .methods(init_worker, start, stop)
      .property(shutdown_complete)
      .methods(check_health, run)
      .make();
}

}  // namespace doskavel
