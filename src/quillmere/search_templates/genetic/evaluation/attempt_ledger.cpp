/*
 * Keeps, in the parent, the state of each attempt to evaluate a candidate in a worker process, and
 * opens and closes the matching tracker records. A state is a dictionary under (candidate index,
 * attempt number), created by pre_dispatch. A worker about to start its backtest sends that pair
 * through the shared request queue; the parent creates the record and answers through the
 * candidate's own queue. Events, returned evidence and the closing steps work on the same state,
 * and they mostly drain the requests first, so that a start already asked for is entered before
 * the state is judged.
 */
#include "evaluation/attempt_ledger.hpp"

#include "evaluation/attempt_records.hpp"
#include "graph.hpp"
#include "wake_reader.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

// Another's queue may have no more than `put` and `get`.
void replace_part(Ref queue, Ref name, Ref part) {
  if (queue.find_attr(name)) queue.set_attr(name, part);
}

Object read_end(Ref queue) { return queue.attr_or("_reader"_n, None); }

// (candidate index, attempt number)
Object key_of(Ref candidate_index, Ref attempt_number) {
  // Both parts are made integers, so that a pair from an event, a queue or a caller finds the same
  // state.
  return make_tuple({to_int(candidate_index), to_int(attempt_number)});
}

Object state_at(Ref self, Ref key) { return self.attr("_states"_n).item(key); }

// The number of the latest attempt at a candidate, or None.
Object current_attempt(Ref self, Ref candidate_index) {
  return self.attr("_current_attempt"_n).item_or(to_int(candidate_index), None);
}

// The state of the latest attempt at a candidate, or None.
Object current_state(Ref self, Ref candidate_index) {
  const Object attempt = current_attempt(self, candidate_index);
  return attempt.is_none() ? attempt : state_at(self, key_of(candidate_index, attempt));
}

void drain(Ref self) { self.call("_drain_backtest_boundaries"_n); }

Object is_cancelled(Ref self) { return self.attr("_ctx"_n).call("_submission_cancelled"_n); }

bool holds(Ref state, Ref flag) { return state.item(flag).truth(); }

// --- the queues ---------------------------------------------------------------------------

Method init{"_ProcessAttemptLedger.__init__(self, ctx, indexed_batch)",
            [](Ref self, Ref context, Ref batch) {
  self.set_attr("_ctx"_n, context);
  const Object graphs = make_dict();
  for (const Object& item : iterate(batch)) {
    const auto [index, graph] = unpacked<2>(item);
    graphs.set_item(to_int(index), graph);
  }
  self.set_attr("_graphs"_n, graphs);
  self.set_attr("_states"_n, make_dict());
  self.set_attr("_current_attempt"_n, make_dict());
  // None means that no queues have been prepared; prepare_for_processes relies on it to make them
  // only once, and draining then does nothing.
  self.set_attr("_backtest_boundary_queue"_n, None);
  self.set_attr("_backtest_acknowledgement_queues"_n, None);
}};

Method prepare_for_processes{"_ProcessAttemptLedger.prepare_for_processes(self)", [](Ref self) {
  if (!self.attr("_backtest_boundary_queue"_n).is_none()) return;
  const Uninterrupted making;  // half a queue could not be closed
  const Object processes = tarnwick.get().call("_fork_context"_n);
  const Object requests = processes.call("SimpleQueue"_n);
  // So short a message is written in one piece without a lock, which a worker that is killed
  // meanwhile would keep from all others.
  replace_part(requests, "_wlock"_n, None);
  self.set_attr("_backtest_boundary_queue"_n, requests);
  self.set_attr(search_run::wake_reader(), read_end(requests));
  const Object all_answers = make_dict();
  // Each candidate has a queue of its own, so an answer cannot be picked up by a worker that runs
  // another candidate.
  for (const Object& index : iterate(self.attr("_graphs"_n))) {
    const Object answers = processes.call("SimpleQueue"_n);
    // Only one worker at a time reads them, and none may keep a lock from the next.
    replace_part(answers, "_rlock"_n, import_from("contextlib", "nullcontext")());
    all_answers.set_item(index, answers);
  }
  self.set_attr("_backtest_acknowledgement_queues"_n, all_answers);
}};

// A worker that was killed while it waited for its answer has left the answer, or a part of it, to
// the one that takes its place. How another's queue is emptied, only its owner knows.
void forget_unread_answer(Ref self, Ref index) {
  const Object all_answers = self.attr("_backtest_acknowledgement_queues"_n);
  if (!PyDict_Check(all_answers.get())) return;
  const Object answers = all_answers.item_or(index, None);
  if (!import_from("multiprocessing.queues", "SimpleQueue").is(answers.type())) return;
  // Raw bytes are read, because `get` would wait for the rest of an answer of which only a part is
  // left.
  const Object end = read_end(answers);
  while (end.call("poll"_n).truth()) import_from("os", "read")(end.call("fileno"_n), 4096);
}

// --- the beginning of an attempt -----------------------------------------------------------

Method new_state{"_ProcessAttemptLedger._new_state()", [] {
  // The flags only ever go from false to true, and the attempt id and failure reason are set once.
  // Only marker_attempt_id goes back to None, when its marker is cleared. An attempt id of None
  // means that there is no tracker record to close.
  return make_dict("attempt_id"_k = None, "dispatched"_k = false, "worker_started"_k = false,
                   "backtest_started"_k = false, "finalized"_k = false, "failure_reason"_k = None,
                   "failure_detail"_k = None, "marker_attempt_id"_k = None);
}};

Method state_for_event{"_ProcessAttemptLedger._state_for_event(self, event)",
                       [](Ref self, Ref event) {
  const Object index = event.item("candidate_index"_n);
  const Object key = key_of(index, event.item("attempt"_n));
  return make_tuple(key, state_at(self, key));
}};

Method start_backtest_attempt{
    "_ProcessAttemptLedger._start_backtest_attempt(self, candidate_index, attempt_number)",
    [](Ref self, Ref candidate_index, Ref attempt_number) {
  const Object key = key_of(candidate_index, attempt_number);
  const Object state = state_at(self, key);
  // A worker's request and the evidence in its result both lead here, so a second call returns the
  // same id and creates no second record. This test comes before the one for finality, so an
  // attempt that is closed by now still gives its id.
  if (holds(state, "backtest_started"_n)) return state.item("attempt_id"_n);
  if (holds(state, "finalized"_n))
    raise(PyExc_RuntimeError, "finalized process state crossed the backtest boundary");
  // One that is on record and not here would stay open.
  const Uninterrupted creating{patience};
  const Object context = self.attr("_ctx"_n);
  const Object index = key.item(0);
  const Object attempt_id =
      create_process_attempt(context, index, self.attr("_graphs"_n).item(index));
  // Stored before the tracker is told more: if one of the next two calls fails, the closing steps
  // can still find the record. The started flag follows only when both have succeeded.
  state.set_item("attempt_id"_n, attempt_id);
  context.attr("_tracker"_n).call("mark_simulation_attempt_dispatched"_n, attempt_id);
  context.attr("_tracker"_n).call("mark_simulation_attempt_backtest_started"_n, attempt_id);
  state.set_item("backtest_started"_n, true);
  return attempt_id;
}};

void answer_request(Ref self, Ref request) {
  const auto [candidate_index, attempt_number] = unpacked<2>(request);
  const Object index = to_int(candidate_index);
  const Object number = to_int(attempt_number);
  const Object answers = self.attr("_backtest_acknowledgement_queues"_n).item(index);
  Object attempt_id;
  try {
    attempt_id = self.call("_start_backtest_attempt"_n, candidate_index, attempt_number);
  } catch (const Error&) {
    const Caught error;
    const Ref type = error.value().type();
    const Object detail = text(type.attr("__name__"_n), ": ", error.value());
    // The worker waits for an answer, so a failure is sent to it before the error goes on in the
    // parent. An answer holds index, number, success, error detail and attempt id; the last two
    // are never both filled.
    answers.call("put"_n, make_tuple(index, number, false, detail, None));
    error.rethrow();
  }
  answers.call("put"_n, make_tuple(index, number, true, None, attempt_id));
}

Method drain_backtest_boundaries{"_ProcessAttemptLedger._drain_backtest_boundaries(self)",
                                 [](Ref self) {
  const Object requests = self.attr("_backtest_boundary_queue"_n);
  const Object reader = read_end(requests);
  // Without a read end there is no way to ask whether a request waits, and a bare `get` could
  // block the parent.
  if (reader.is_none()) return;
  while (reader.call("poll"_n).truth()) {
    // Half a request, or a lock that stays taken, would stop it all.
    const Uninterrupted answering{patience};
    answer_request(self, requests.call("get"_n));
  }
}};

Method poll_backtest_boundaries{"_ProcessAttemptLedger.poll_backtest_boundaries(self)",
                                [](Ref self) { drain(self); }};

// --- its end -------------------------------------------------------------------------------

Method finalize_state{"_ProcessAttemptLedger._finalize_state(self, state, reason, detail=None)",
                      [](Ref self, Ref state, Ref reason, Ref detail) {
  // A state that is already final writes no second outcome, but its marker is still cleared below.
  if (!holds(state, "finalized"_n)) {
    const Object attempt_id = state.item("attempt_id"_n);
    // An attempt without an id never had a record created, so there is nothing to close in the
    // tracker and only the state becomes final.
    if (!attempt_id.is_none())
      finalize_process_failure_attempt({self.attr("_ctx"_n), attempt_id, reason, detail,
                                        "dispatched"_k = holds(state, "dispatched"_n),
                                        "backtest_started"_k = holds(state, "backtest_started"_n),
                                        "cancelled"_k = is_cancelled(self)});
    // Set after the record is closed: if closing raises, the state stays open and a later call can
    // try again.
    state.set_item("finalized"_n, true);
  }
  self.call("_clear_marker"_n, state);
}};

Method clear_marker{"_ProcessAttemptLedger._clear_marker(self, state)", [](Ref self, Ref state) {
  const Object marker = state.item_or("marker_attempt_id"_n, None);
  if (marker.is_none()) return;
  engine.get().call("_clear_evaluation_attempt_marker"_n, self.attr("_ctx"_n).attr("_tracker"_n),
                    marker);
  // Forgotten only after the marker has been cleared, so that a failed clearing can be repeated.
  state.set_item("marker_attempt_id"_n, None);
}};

// --- what the batch evaluator tells --------------------------------------------------------

void finalize_predecessor(Ref self, Ref index, Ref number) {
  // Attempts count from 0, so the dispatch of attempt 2 closes attempt 1. If no failure was noted
  // for it, the reason is that it was retried.
  const Object before = minus(number, 1);
  const Object state = state_at(self, make_tuple(index, before));
  const Object reason = state.item("failure_reason"_n);
  self.call("_finalize_state"_n, {state, reason.truth() ? Ref{reason} : "process_attempt_retried"_n,
                                  state.item("failure_detail"_n)});
}

Method pre_dispatch{"_ProcessAttemptLedger.pre_dispatch(self, event)", [](Ref self, Ref event) {
  // This has to come before the predecessor is closed: a request it still has in the queue would
  // otherwise be met by a final state and raise.
  drain(self);
  const Object index = to_int(event.item("candidate_index"_n));
  const Object number = to_int(event.item("attempt"_n));
  if (number.greater(to_object(0))) {
    finalize_predecessor(self, index, number);
    // Done after the drain, which may itself have just answered the dead worker, and before the
    // new attempt is released to read from the same queue.
    forget_unread_answer(self, index);
  }
  const Object key = make_tuple(index, number);
  const Object states = self.attr("_states"_n);
  // An existing state is kept and not replaced, so a second dispatch of the same attempt is
  // noticed by its flag.
  if (!states.contains(key)) states.set_item(key, self.call("_new_state"_n));
  const Object state = states.item(key);
  if (holds(state, "dispatched"_n))
    raise(PyExc_RuntimeError, "process attempt was dispatched more than once");
  // The worker has to name its attempt when it asks to start its backtest.
  event.item("candidate"_n).attr("metadata"_n).set_item("process_attempt"_n, number);
  state.set_item("dispatched"_n, true);
  // From here on, lookups by candidate alone find this attempt; earlier ones are reached only by
  // their full key.
  self.attr("_current_attempt"_n).set_item(index, number);
}};

bool is_known_failure(Ref reason) {
  if (is_text(reason, "process_child_exception")) return true;
  for (const Ref known : {"TERMINAL_WORKER_TIMEOUT"_n, "TERMINAL_MEMORY_BUDGET_EXCEEDED"_n})
    if (reason.equals(tarnwick.get().attr(known))) return true;
  return false;
}

void note_failure(Ref state, Ref event) {
  // An error event that names no reason counts as an exception in the child.
  const Object reason = event.item_or("failure_reason"_n, "process_child_exception"_n);
  if (!is_known_failure(reason))
    raise(PyExc_RuntimeError,
          "unknown process attempt lifecycle failure reason: ", to_repr(reason));
  const Object known = state.item("failure_reason"_n);
  // The first reason and its detail stay. The same reason may arrive again without effect, while a
  // different one is an error, since an attempt can have only one cause of failure.
  if (known.is_none()) {
    state.set_item("failure_reason"_n, reason);
    state.set_item("failure_detail"_n, event.item_or("error"_n, None));
  } else if (!known.equals(reason)) {
    raise(PyExc_RuntimeError, {"process attempt received conflicting lifecycle failure reasons: ",
                               to_repr(known), " then ", to_repr(reason)});
  }
}

Method lifecycle{"_ProcessAttemptLedger.lifecycle(self, event)", [](Ref self, Ref event) {
  drain(self);
  const Object name = event.item_or("event"_n, None);
  // Success changes nothing here and returns before a state is looked up; the evidence in the
  // result and the parent's final step deal with it.
  if (is_text(name, "ok")) return;
  const bool has_started = is_text(name, "started");
  if (!has_started && !is_text(name, "error"))
    raise(PyExc_RuntimeError, "unknown process attempt lifecycle event: ", to_repr(name));
  const Object state = self.call("_state_for_event"_n, event).item(1);
  if (has_started) {
    state.set_item("worker_started"_n, true);
    return;
  }
  note_failure(state, event);
  // Only a failure that will be retried is closed now. After a last failure the state stays open,
  // with its reason noted, until mark_parent_finalized or finalize_all_open closes it.
  if (event.item_or("retrying"_n, Py_False).truth())
    self.call("_finalize_state"_n,
              {state, state.item("failure_reason"_n), state.item("failure_detail"_n)});
}};

Method progress{"_ProcessAttemptLedger.progress(self, event)", [](Ref self, Ref event) {
  drain(self);
  const Object name = event.item_or("event"_n, None);
  const bool has_started = is_text(name, "started");
  // Other events are passed over here, whereas lifecycle raises for a name it does not know.
  if (!has_started && !is_text(name, "error") && !is_text(name, "ok")) return;
  const Object state = self.call("_state_for_event"_n, event).item(1);
  if (!has_started) {
    // The marker stands only while the worker runs: it is written on "started" and cleared on "ok"
    // or "error".
    self.call("_clear_marker"_n, state);
    return;
  }
  const Object marker = write_parent_tarnwick_attempt_marker(self.attr("_ctx"_n), event);
  // Kept in the state, because _clear_marker finds the marker only by this id.
  if (!marker.is_none()) state.set_item("marker_attempt_id"_n, marker);
}};

// --- what becomes of its results -----------------------------------------------------------

Method apply_child_evidence{
    "_ProcessAttemptLedger.apply_child_evidence(self, candidate_index, evidence)",
    [](Ref self, Ref candidate_index, Ref evidence) -> Object {
  drain(self);
  if (!is_map(evidence)) raise(PyExc_RuntimeError, "process result is missing attempt evidence");
  const bool started = evidence.item_or("backtest_started"_n, Py_False).truth();
  const bool completed = evidence.item_or("backtest_completed"_n, Py_False).truth();
  // Contradictory evidence is refused before a state is touched.
  if (completed && !started)
    raise(PyExc_RuntimeError, "completed child backtest is missing backtest-start evidence");
  const Object index = to_int(candidate_index);
  const Object number = self.attr("_current_attempt"_n).item(index);
  const Object state = state_at(self, make_tuple(index, number));
  // If the request has been answered already, this returns the existing id; if none arrived, the
  // record is created now, so a backtest that ran does not go without one.
  if (started) return self.call("_start_backtest_attempt"_n, index, number);
  // The parent has a record of the start, so a result that denies it cannot belong to a sound run
  // of this attempt.
  if (holds(state, "backtest_started"_n))
    raise(PyExc_RuntimeError,
          "child result lost backtest-start evidence after crossing the boundary");
  return None;
}};

Method source_attempt_id{"_ProcessAttemptLedger.source_attempt_id(self, candidate_index)",
                         [](Ref self, Ref candidate_index) {
  drain(self);
  const Object state = current_state(self, candidate_index);
  // None has two causes: the candidate was never dispatched, or its latest attempt has not reached
  // the backtest.
  return state.is_none() ? state : state.item("attempt_id"_n);
}};

Method failure_evidence{
    "_ProcessAttemptLedger.failure_evidence(self, candidate_index, reason, detail=None)",
    [](Ref self, Ref candidate_index, Ref reason, Ref detail) {
  drain(self);
  Object state = current_state(self, candidate_index);
  // A candidate that was never dispatched can fail too. It gets a blank state with both flags
  // false, which is used for this answer only and not stored.
  if (state.is_none()) state = self.call("_new_state"_n);
  return process_attempt_evidence({self.attr("_ctx"_n), reason, detail,
                                   holds(state, "dispatched"_n), holds(state, "backtest_started"_n),
                                   is_cancelled(self)});
}};

Method mark_parent_finalized{"_ProcessAttemptLedger.mark_parent_finalized(self, candidate_index)",
                             [](Ref self, Ref candidate_index) {
  const Object state = current_state(self, candidate_index);
  if (state.is_none()) return;
  // The outcome is taken as already written by the parent, so no record is closed here. The flag
  // keeps finalize_all_open from writing a second outcome over it.
  state.set_item("finalized"_n, true);
  self.call("_clear_marker"_n, state);
}};

Method acknowledge_parent_persistence_failure{
    "_ProcessAttemptLedger.acknowledge_parent_persistence_failure(self, candidate_index)\n"
    "Acknowledge the resource-blocked finality already written by the parent.",
    [](Ref self, Ref candidate_index) { self.call("mark_parent_finalized"_n, candidate_index); }};

Method finalize_all_open{"_ProcessAttemptLedger.finalize_all_open(self, reason, detail=None)",
                         [](Ref self, Ref reason, Ref detail) {
  const Uninterrupted closing{patience};
  Object first_error;  // which keeps no other attempt open
  const auto try_to = [&](auto act) {
    tolerate(act, [&](Ref error) {
      if (!first_error) first_error = error;
    });
  };
  // Waiting requests are entered first, so that the attempts they start are closed below with
  // their records and not left open.
  try_to([&] { drain(self); });
  // Each state is tried on its own: if the second of three fails, the third is still closed, and
  // the second's error is raised at the end. States that are final already only have their markers
  // cleared.
  for (const Object& state : iterate(self.attr("_states"_n).call("values"_n)))
    try_to([&] { self.call("_finalize_state"_n, state, reason, detail); });
  if (first_error) raise_object(first_error);
}};

}  // namespace

Object make_attempt_ledger_class() {
  // The methods call one another through `self` by their host names, so leaving one out of these
  // lists breaks its callers only when they run. _new_state is static because it takes no ledger.
  return ClassBody{"_ProcessAttemptLedger",
                   "Parent-owned lifecycle state for real process backtest attempts."}
      .methods(init, prepare_for_processes)
      .static_method(new_state)
      .methods(state_for_event, start_backtest_attempt, drain_backtest_boundaries,
               poll_backtest_boundaries, finalize_state, clear_marker, pre_dispatch, lifecycle,
               progress, apply_child_evidence, source_attempt_id, failure_evidence,
               mark_parent_finalized, acknowledge_parent_persistence_failure, finalize_all_open)
      .make();
}

}  // namespace genetic
