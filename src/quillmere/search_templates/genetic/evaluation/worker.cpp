#include "evaluation/worker.hpp"

#include "evaluation/candidate.hpp"
#include "graph.hpp"

using graph_data::is_map;

namespace genetic {

// Keeps the record on the context as the last evaluation record instead of writing it. Further
// keywords are accepted, so that callers of the real operation need no change, and are dropped.
Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> child_safe_record{
    "_child_safe_record(ctx, graph, passed_thresholds, rejection_reason=None, stats=None, "
    "per_column_stats=None, expression_elapsed_seconds=None, tracking_metric_kwargs=None, "
    "**_kwargs)",
    [](Ref context, Ref graph, Ref passed, Ref rejection_reason, Ref stats, Ref per_column_stats,
       Ref elapsed_seconds, Ref tracking, Ref) {
  // The attempt ends with its record; without this, a later record could be tied to an id that has
  // been used.
  context.attr("_template_evaluation_state"_n).set_attr("attempt_id"_n, None);
  const Object record =
      make_dict({"graph"_k = graph, "passed"_k = passed.truth(), "stats"_k = stats,
                 "rejection_reason"_k = rejection_reason, "per_column_stats"_k = per_column_stats,
                 "expression_elapsed_seconds"_k = elapsed_seconds,
                 "tracking_metric_kwargs"_k = tracking.truth() ? to_dict(tracking) : make_dict()});
  // The context's own setter is preferred; a context without one gets the plain attribute.
  const Object keep = context.attr_or("_set_last_evaluation_record"_n, None);
  if (is_callable(keep))
    keep(record);
  else
    context.set_attr("_last_evaluation_record"_n, record);
}};

// Returns a function that takes whatever arguments the real operation would and raises when it is
// called, so installing it does no harm to a worker that does not use the operation.
Function<Object(Ref)> forbid_child_parent_operation{
    "_forbid_child_parent_operation(operation_name)", [](Ref name) {
  return make_closure("_forbid_child_parent_operation.<locals>._forbidden(*_args, **_kwargs)", name,
                      [](Ref name, Ref, Ref) {
    raise(PyExc_RuntimeError, "child process cannot call parent-only operation ", name);
  });
}};

namespace {

// The phase that a marker is written for.
Object marked_phase(Ref arguments, Ref keywords) {
  // The phase comes by keyword or else as the last positional argument, so a call that ends in
  // "run_backtest" is recognised whatever stands before it. With neither, the result is None and
  // the marker is ignored.
  const Object named = keywords.item_or("phase"_n, None);
  const Py_ssize_t count = arguments.size();
  return named.is_none() && count > 0 ? arguments.item(count - 1) : named;
}

}  // namespace

// Holds the worker at the start of a backtest until the parent has answered. Returning normally
// means that the parent accepted this very attempt and that its id is in the evaluation state; in
// other cases an error keeps the backtest from starting. Markers for other phases return at once,
// without touching the queues.
Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> signal_child_backtest_boundary{
    "_signal_child_backtest_boundary(boundary_queue, acknowledgement_queues, candidate_index, "
    "process_attempt, evaluation_state, *args, **kwargs)",
    [](Ref requests, Ref answers, Ref candidate_index, Ref process_attempt, Ref evaluation_state,
       Ref arguments, Ref keywords) {
  if (!is_text(marked_phase(arguments, keywords), "run_backtest")) return;
  const Object index = to_int(candidate_index);
  const Object number = to_int(process_attempt);
  if (requests.is_none() || answers.is_none())
    raise(PyExc_RuntimeError,
          "genetic child backtest boundary requires a parent acknowledgement channel");
  // Answers come on a queue that belongs to this candidate index, so workers that wait at the same
  // time do not take one another's.
  const Object own_answers = answers.item_or(index, None);
  if (own_answers.is_none())
    raise(PyExc_RuntimeError,
          "genetic child backtest boundary is missing its candidate acknowledgement queue");

  requests.call("put"_n, make_tuple(index, number));
  const auto [answered_index, answered_number, accepted, detail, attempt_id] =
      unpacked<5>(own_answers.call("get"_n));
  // The answer must repeat the pair that was sent. If candidate 3 asks for its attempt 2 and reads
  // (3, 1), that answer belongs to an earlier attempt and its id must not be used.
  const Object answered = make_tuple({to_int(answered_index), to_int(answered_number)});
  if (!answered.equals(make_tuple(index, number)))
    raise(PyExc_RuntimeError,
          "genetic child received a mismatched parent backtest acknowledgement");
  if (!accepted.truth())
    raise(PyExc_RuntimeError, "genetic parent failed to persist the backtest attempt",
          detail.truth() ? text(": ", detail) : Object{""_n});
  if (attempt_id.is_none())
    raise(PyExc_RuntimeError,
          "genetic parent acknowledgement is missing the backtest attempt identity");
  // Set after the checks above, so a refused or mismatched answer leaves no id behind.
  evaluation_state.set_attr("attempt_id"_n, attempt_id);
}};

// Swaps one member and returns its name, whether the object itself held it, and the former value.
// The second part decides how it is put back: a method found on the type must not end up as an
// attribute of the instance.
Function<Object(Ref, Ref, Ref)> replace_child_parent_operation{
    "_replace_child_parent_operation(ctx, operation_name, replacement)",
    [](Ref object, Ref name, Ref replacement) -> Object {
  const Object member = object.find_attr(name);
  if (!member) return None;
  // Calling vars raises a TypeError on an object without a dict of its own, such as one with
  // slots. The member then counts as not its own.
  const Object own = attempt({PyExc_TypeError}, [&] {
    return import_from("builtins", "vars")(object);
  }).value_or(None);
  const bool is_own = is_map(own) && own.contains(name);
  const Object former = is_own ? own.item(name) : member;
  try {
    object.set_attr(name, replacement);
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_AttributeError) && !error.is(PyExc_TypeError)) error.rethrow();
    // An object that refuses assignment would leave the real operation reachable, so the worker
    // stops here; errors of other types pass through unchanged.
    raise_from(error.value(), Ref{PyExc_RuntimeError}(text("cannot disable parent-only operation ",
                                                           name, " in child process")));
  }
  return make_tuple(name, is_own, former);
}};

Function<void(Ref, Ref)> restore_child_parent_operation{
    "_restore_child_parent_operation(ctx, state)", [](Ref object, Ref state) {
  if (state.is_none()) return;
  const auto [name, was_own, former] = unpacked<3>(state);
  // Looked up on the type, because a descriptor there with a setter stores the value itself.
  // Deleting would then empty the slot instead of uncovering an older value, so the former value
  // has to be assigned.
  const Object supplied = Ref{object.type()}.find_attr(name);
  const bool takes_values = supplied && supplied.type()->tp_descr_set != nullptr;  // as a slot does
  if (was_own.truth() || takes_values) {
    object.set_attr(name, former);
  } else {  // that of its type shows again
    attempt({PyExc_AttributeError},
            [&] { return checked(PyObject_DelAttr(object.get(), name.get())); });
  }
}};

namespace {

// Stands in for the sync manager with the paths it is given. Paths are kept as a tuple, and
// missing ones become an empty tuple.
Method snapshot_init{"_ChildSyncSnapshot.__init__(self, sync_mgr, found_pnl_paths)",
                     [](Ref self, Ref sync_manager, Ref paths) {
  self.set_attr("_sync_mgr"_n, sync_manager);
  self.set_attr("_found_pnl_paths"_n, paths.truth() ? to_tuple(paths) : make_tuple());
}};

// Builds a list from the stored tuple, so a caller that changes its list does not alter the next
// answer.
Method snapshot_request{"_ChildSyncSnapshot.request_for_sync(self)",
                        [](Ref self) { return to_list(self.attr("_found_pnl_paths"_n)); }};

// The manifest is still read from the real manager; None is returned if there is no such method,
// as when the manager itself is None.
Method snapshot_manifest{"_ChildSyncSnapshot.get_manifest(self)", [](Ref self) -> Object {
  const Object get_manifest = self.attr("_sync_mgr"_n).attr_or("get_manifest"_n, None);
  return is_callable(get_manifest) ? get_manifest() : Object{None};
}};

}  // namespace

Object make_child_sync_snapshot_class() {
  return ClassBody{"_ChildSyncSnapshot"}
      .methods(snapshot_init, snapshot_request, snapshot_manifest)
      .make();
}

// Asks the sync manager for the found files and gives them back as a tuple. No manager, no such
// method and an empty answer each give an empty tuple; a failed request is logged as a warning and
// does the same, so the search can go on without the files.
Function<Object(Ref)> prefetch_found_pnl_files{"_prefetch_found_pnl_files(ctx)", [](Ref context) {
  const Object request = context.attr_or("_sync_mgr"_n, None).attr_or("request_for_sync"_n, None);
  if (!is_callable(request)) return make_tuple();
  Object found = make_tuple();
  tolerate([&] {
    if (const Object paths = request(); paths.truth()) found = to_tuple(paths);
  }, [](Ref error) {
    engine.get().attr("logger"_n).call("warning"_n, "Failed to request sync files: %s", error);
  });
  return found;
}};

namespace {

// Calls `signal_child_backtest_boundary` in place of the engine's marker function.
Object make_boundary_hook(Ref requests, Ref answers, Ref candidate, Ref process_attempt,
                          Ref evaluation_state) {
  return make_closure("_process_simulate_candidate.<locals>._signal_boundary(*args, **kwargs)",
                      requests, answers, candidate, process_attempt, evaluation_state,
                      [](Ref requests, Ref answers, Ref candidate, Ref process_attempt,
                         Ref evaluation_state, Ref arguments, Ref keywords) {
    signal_child_backtest_boundary(requests, answers, candidate.attr("candidate_index"_n),
                                   process_attempt, evaluation_state, arguments, keywords);
  });
}

// Bears the signature of the context's record operation, with the context bound in. Leftover
// keywords are merged into the call, where child_safe_record takes them in its last parameter.
Object make_record_hook(Ref context) {
  return make_closure(
      "_process_simulate_candidate.<locals>._record(graph, passed_thresholds, "
      "rejection_reason=None, stats=None, per_column_stats=None, expression_elapsed_seconds=None, "
      "tracking_metric_kwargs=None, **kwargs)",
      context,
      [](Ref context, Ref graph, Ref passed, Ref rejection_reason, Ref stats, Ref per_column_stats,
         Ref elapsed_seconds, Ref tracking, Ref others) {
    const Object named = make_dict("rejection_reason"_k = rejection_reason, "stats"_k = stats,
                                   "per_column_stats"_k = per_column_stats,
                                   "expression_elapsed_seconds"_k = elapsed_seconds,
                                   "tracking_metric_kwargs"_k = tracking);
    named.call("update"_n, others);
    bound("_child_safe_record"_n).apply(make_tuple(context, graph, passed), named);
  });
}

// One entry of the undo list; a state of None stands for a member that did not exist.
struct Replaced {
  Ref object;
  Object state;
};

// Last replaced, first restored: if a member were replaced twice, the earliest value would be the
// one that remains.
void restore(const std::vector<Replaced>& members) {
  for (auto member = members.rbegin(); member != members.rend(); ++member)
    restore_child_parent_operation(member->object, member->state);
}

}  // namespace

Function<Object(Ref, Ref, Ref, Ref, Ref)> process_simulate_candidate{
    "_process_simulate_candidate(ctx, candidate, found_pnl_paths=(), backtest_boundary_queue=None, "
    "backtest_acknowledgement_queues=None)",
    [](Ref context, Ref candidate, Ref found_paths, Ref requests, Ref answers) {
  const Object state = context.attr("_template_evaluation_state"_n);
  const Object former_attempt = state.attr_or("attempt_id"_n, None);
  const Object former_ownership = state.attr_or("parent_owned_attempt"_n, Py_False);
  // Cleared first, so that an id left from an earlier candidate cannot pass for this one's; the
  // boundary hook fills it in when the parent answers.
  state.set_attr("attempt_id"_n, None);
  state.set_attr("parent_owned_attempt"_n, true);
  const Object attempt = candidate.attr("metadata"_n).item("process_attempt"_n);

  const Object engine_module = engine.get();
  std::vector<Replaced> replaced;
  const auto replace = [&](Ref object, Ref name, Ref replacement) {
    replaced.push_back({object, replace_child_parent_operation(object, name, replacement)});
  };
  replace(engine_module, "_write_evaluation_attempt_marker"_n,
          make_boundary_hook(requests, answers, candidate, attempt, state));
  // The snapshot is built from the real manager before the swap happens, since arguments are
  // evaluated first. It needs that manager for the manifest.
  replace(context, "_sync_mgr"_n,
          bound("_ChildSyncSnapshot"_n)(context.attr_or("_sync_mgr"_n, None), found_paths));
  replace(context, "_safe_record"_n, make_record_hook(context));
  for (const Ref name : {"_enqueue_deferred_submission_payload"_n, "record_search_run_metrics"_n})
    replace(context, name, forbid_child_parent_operation(name));

  Object result;
  run_both([&] { result = simulate_candidate(context, candidate.attr("graph"_n)); }, [&] {
    restore(replaced);
    // Fields that the state lacked before now exist, as None and False, the defaults they were
    // read with.
    state.set_attr("attempt_id"_n, former_attempt);
    state.set_attr("parent_owned_attempt"_n, former_ownership);
  });
  return result;
}};

}  // namespace genetic
