// Takes over what the service says of a submitted signal or strategy: checks the status and hands
// it, with its evidence, to the search tracker of the contributor's data directory.

#include "host/host.hpp"

#include <cmath>

using namespace host;

namespace {

// Takes a polled status, checks it against the set built when the module loads, and passes it with
// its evidence to a search tracker. The main function fills in the payment and the usefulness
// where the caller gave none, then uses the caller's tracker or opens one for the data directory.
// Failures on the way are logged as events; whether they also raise depends on the two require
// flags. The result says whether the tracker was updated.
const Global family_statuses{"_SIGNAL_DB_STATUS_SNAPSHOT_LOCKSTEP_MIRROR"};
const Global tracker_statuses{"_TRACKER_SDK_ONLY_STATUS_VALUES"};
const Global valid_statuses{"_TRACKER_VALID_STATUSES"};

constexpr const char* surface = "Submission status and notification";

// Only records the event. Whether the failure also ends the call is up to the code that reports
// it.
void report_failure(Ref metadata) {
  bound("log_library_surface_event"_n)(surface, "error", "sub_service"_k = "status",
                                       "component"_k = "notification", "metadata"_k = metadata);
}

// Also serves the case without a tracker, with tracker_updated false. Nothing here writes to a
// store, so store_updated is false in every result.
Object report_completion(Ref status, bool tracker_updated) {
  bound("log_library_surface_events"_n)(
      {surface, bound("LIBRARY_SURFACE_SUCCESS_EVENTS"_n), "sub_service"_k = "status",
       "component"_k = "notification",
       "metadata"_k = make_dict("status"_k = status, "tracker_updated"_k = tracker_updated)});
  return make_dict("store_updated"_k = false, "tracker_updated"_k = tracker_updated);
}

// Never the message: it may hold what no record may show.
Object class_name(Ref error) { return Ref{error.type()}.attr("__name__"_n); }

// Runs before anything else in a notification, so an unknown status reaches neither the payment
// nor a tracker. The failure is logged before the error is raised.
void check_status(Ref status) {
  if (valid_statuses.get().contains(status)) return;
  report_failure(make_dict("status"_k = status, "reason"_k = "invalid_status"));
  // A set has no dependable order; sorting a list made from it keeps the message the same from run
  // to run.
  const Object sorted = to_list(valid_statuses);
  checked(PyList_Sort(sorted.get()));
  raise(PyExc_ValueError, "status must be one of ", sorted, ", got '", status, "'");
}

// Only the four final verdicts decide. Others, such as signal_found or
// signal_useful_transition_failed, give no value rather than false.
std::optional<bool> usefulness(Ref status) {
  if (status.equals("signal_useful"_n) || status.equals("strategy_useful"_n)) return true;
  if (status.equals("signal_not_useful"_n) || status.equals("strategy_not_useful"_n)) return false;
  return std::nullopt;
}

// Reads the amount from a dict only: {"usdc": 5} gives 5.0, while the string "5", a missing key or
// a payment of another type gives None.
Function paid_amount{"_payment_usdc(payment: Any) -> float | None", [](Ref payment) -> Object {
  if (!PyDict_Check(payment.get())) return None;
  const Object amount = payment.item_or("usdc"_n, None);
  if (!PyLong_Check(amount.get()) && !PyFloat_Check(amount.get())) return None;
  // An amount that no payment can have must not keep the status from the record.
  const auto paid = attempt({PyExc_OverflowError}, [&] { return to_double(amount); });
  // An integer too large for a double leaves `paid` empty, which is tested before it is read.
  // Infinity and NaN do convert, and are dropped here.
  return paid && std::isfinite(*paid) ? to_object(*paid) : Object{None};
}};

// A tracker does without an identity.
Object identity_or_none(Ref resolve, Ref data_dir) {
  // Stays None when the resolver fails; the failure is logged with the class of the error, and the
  // tracker is still made.
  Object identity = None;
  tolerate([&] { identity = resolve(data_dir); }, [](Ref error) {
    report_failure(make_dict("reason"_k = "tracker_identity_resolution_failed",
                             "scope"_k = "tracker_identity", "error_type"_k = class_name(error)));
  });
  return identity;
}

// Gives None when the directory is unset, empty or not there, and imports the tracking modules
// only after those checks. Just the identity lookup is tolerated: an error from the imports or
// from making the tracker goes on to the caller, even when no tracker is required.
Function tracker_for_data_dir{"_tracker_for_data_dir(data_dir: str | None) -> Any",
                              [](Ref data_dir) -> Object {
  if (!data_dir.truth()) return None;
  if (!bound("os"_n).attr("path"_n).call("isdir"_n, data_dir).truth()) return None;
  const Object resolve =
      import_from("quillmere.auth_onboarding.identity", "resolve_identity_for_data_dir");
  const Object tracker = import_from("quillmere.search_tracking", "SearchTracker");
  return tracker(data_dir, "identity"_k = identity_or_none(resolve, data_dir));
}};

// Whether `update` says so. Its failure counts as a no, unless the update is required.
template <class Update>
bool is_updated(Ref status, bool required, Update update) {
  // A required update lets its error through and writes no failure event here.
  if (required) return update().truth();
  // Keeps this value if the update fails before giving an answer.
  bool updated = false;
  tolerate([&] { updated = update().truth(); }, [&](Ref error) {
    report_failure(make_dict("status"_k = status, "reason"_k = "tracker_update_failed",
                             "scope"_k = "tracker_update", "error_type"_k = class_name(error)));
  });
  return updated;
}

Function notify_submission_status{
    "notify_submission_status(submission_id: str, status: str, *, store: Any = None, "
    "tracker: Any = None, data_dir: str | None = None, payment_usdc: float | None = None, "
    "useful_flag: bool | None = None, is_stats_json: str | None = None, "
    "payment_json: str | None = None, payment: Any = None, "
    "rejection_reason: str | None = None, signal_pool_name: str | None = None, "
    "agent_is_correlation: float | None = None, is_correlation: float | None = None, "
    "is_pnl_mi: float | None = None, agent_is_pnl_mi: float | None = None, "
    "failure_reason: str | None = None, failure_detail: str | None = None, "
    "require_store: bool = False, require_tracker: bool = False) -> dict[str, bool]\n"
    "Record a polled submission status in the search tracker; return what was updated.",
    [](Ref submission_id, Ref status, Ref store, Ref given_tracker, Ref data_dir, Ref payment_usdc,
       Ref useful_flag, Ref is_stats_json, Ref payment_json, Ref payment, Ref rejection_reason,
       Ref signal_pool_name, Ref agent_is_correlation, Ref is_correlation, Ref is_pnl_mi,
       Ref agent_is_pnl_mi, Ref failure_reason, Ref failure_detail, Ref require_store,
       Ref require_tracker) {
  check_status(status);
  // An amount given by the caller wins and is passed on as it is; `payment` is looked at only
  // without one.
  const Object paid = payment_usdc.is_none() ? paid_amount(payment) : Object{payment_usdc};
  // The test is for None and not for truth, so an explicit False is kept even for signal_useful.
  const Object useful = useful_flag.is_none() ? to_object(usefulness(status)) : Object{useful_flag};

  // Decides who closes the tracker: one that was passed in stays open for its owner.
  const bool own_tracker = given_tracker.is_none();
  Object tracker = given_tracker;
  if (own_tracker)
    tracker = tracker_for_data_dir(data_dir.is_none() ? store.attr_or("_data_dir"_n, None)
                                                      : Object{data_dir});
  // Either flag makes the tracker mandatory, since it is the only thing updated here.
  const bool required = require_tracker.truth() || require_store.truth();
  // Without a tracker an optional update still counts as a completed notification, with
  // tracker_updated false; a required one is logged and raised.
  if (tracker.is_none()) {
    if (!required) return report_completion(status, false);
    report_failure(make_dict("status"_k = status, "reason"_k = "missing_tracker"));
    raise(PyExc_ValueError, "submission_status tracker state is required");
  }

  // Captures by reference, so it must be run before this function returns. It is called once, by
  // is_updated, on whichever path that takes.
  const auto update = [&] {
    return tracker.call(
        "update_submission_status"_n, submission_id, status, "is_stats_json"_k = is_stats_json,
        "payment_json"_k = payment_json, "rejection_reason"_k = rejection_reason,
        "payment_usdc"_k = paid, "useful_flag"_k = useful, "signal_pool_name"_k = signal_pool_name,
        "agent_is_correlation"_k = agent_is_correlation, "is_correlation"_k = is_correlation,
        "is_pnl_mi"_k = is_pnl_mi, "agent_is_pnl_mi"_k = agent_is_pnl_mi,
        "failure_reason"_k = failure_reason, "failure_detail"_k = failure_detail);
  };
  bool updated = false;
  // The answer is stored in `updated` because the closing step comes between the update and the
  // report.
  run_both([&] { updated = is_updated(status, required, update); }, [&] {
    if (own_tracker) tracker.call("close"_n);
  });
  return report_completion(status, updated);
}};

}  // namespace

HOST_MODULE(prestoval, "Submission status notification.") {
  module.imports("os");
  module.imports_from("typing", "Any");
  for (const char* name : {"LIBRARY_SURFACE_SUCCESS_EVENTS", "log_library_surface_event",
                           "log_library_surface_events"})
    module.imports_from("quillmere.telemetry.logging_style", name);

  // Two families times twelve kinds make 24 names: "signal_" and "found" give signal_found. With
  // the four tracker statuses below, 28 are valid.
  const Object statuses = make_set();
  for (const char* family : {"signal_", "strategy_"})
    for (const char* kind : {"is_validating", "found", "is_passed", "is_rejected", "os_validating",
                             "os_passed", "os_failed", "data_gap_held", "server_side_error",
                             "useful", "not_useful", "useful_transition_failed"})
      insert(statuses, text(family, kind));
  family_statuses.set(Object::take(PyFrozenSet_New(statuses.get())));
  tracker_statuses.set(make_frozen_set("queued", "pending", "paid", "rejected"));
  // Reads both sets back through their names, so they must be set first. PyNumber_Or returns a new
  // reference, which the Object takes over.
  valid_statuses.set(
      Object::take(PyNumber_Or(family_statuses.get().get(), tracker_statuses.get().get())));
  module.bind(paid_amount, tracker_for_data_dir, notify_submission_status);
}
