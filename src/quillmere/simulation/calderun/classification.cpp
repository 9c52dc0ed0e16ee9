// How a finished evaluation ended. It fails closed: only coherent evidence makes a rejection an
// expected one, and everything else that did not pass is a failure with a category.

#include "calderun.hpp"

namespace calderun {
namespace {

struct Evidence {
  Object rejection;  // the two reasons, stripped, or None
  Object failure;
  Object detail;
  Object components;  // from the name of each verdict to its mapping or None
  bool timed_out = false;
  bool has_marker = false;
  bool malformed = false;  // a reason or a verdict
  bool detail_malformed = false;
  bool component_detail_invalid = false;
};

// Whether a component's nested detail cannot be read, or gives another reason than the
// component. A failed component is held to that by the proofs.
bool has_invalid_detail(Ref component) {
  const auto [detail, malformed] = evidence_mapping(entry(component, "detail"_n));
  if (malformed) return true;
  if (detail.is_none() || entry(component, "passed"_n).is(Py_False)) return false;
  const Object reason = entry(detail, "reason"_n);
  return !reason.is_none() && !reason.equals(entry(component, "reason"_n));
}

Evidence read_evidence(Ref rejection_reason, Ref failure_reason, Ref failure_detail, Ref verdicts) {
  Evidence evidence;
  bool rejection_malformed = false;
  bool failure_malformed = false;
  std::tie(evidence.rejection, rejection_malformed) = reason_value(rejection_reason);
  std::tie(evidence.failure, failure_malformed) = reason_value(failure_reason);
  std::tie(evidence.detail, evidence.detail_malformed) = evidence_mapping(failure_detail);
  evidence.malformed = rejection_malformed || failure_malformed;
  evidence.components = make_dict();
  for (const auto [name, verdict] : entries(verdicts)) {
    const auto [component, malformed] = evidence_mapping(verdict);
    evidence.components.set_item(name, component);
    evidence.malformed |= malformed;
    if (!component.is_none()) evidence.component_detail_invalid |= has_invalid_detail(component);
  }
  evidence.timed_out =
      is_text(evidence.rejection, "worker_timeout") || is_text(evidence.failure, "worker_timeout");
  evidence.has_marker = has_integrity_marker(failure_detail);
  for (const auto [name, verdict] : entries(verdicts))
    evidence.has_marker = evidence.has_marker || has_integrity_marker(verdict);
  return evidence;
}

Object expected_rejection(const char* source) {
  return persisted_outcome("threshold_rejected", "expected_rejection", source,
                           classification_version.get(), false, "rejected");
}

bool contradicts_pass(Ref component) {
  const Object passed = entry(component, "passed"_n);
  const Object reason = entry(component, "reason"_n);
  if (passed.is(Py_True)) return !reason.is_none();
  if (!passed.is_none()) return true;
  return !reason.is_none() && !is_text(reason, "not_evaluated") && !is_text(reason, "skipped");
}

Object outcome_of_pass(const Evidence& evidence) {
  bool contradicted = evidence.malformed || evidence.has_marker || evidence.detail_malformed ||
                      evidence.component_detail_invalid || !evidence.rejection.is_none() ||
                      !evidence.failure.is_none() || !evidence.detail.is_none();
  for (const auto [name, component] : entries(evidence.components))
    contradicted = contradicted || (!component.is_none() && contradicts_pass(component));
  if (contradicted) return failed_evaluation_outcome("integrity"_n, evidence.timed_out);
  return persisted_outcome("accepted", None, "canonical_pass_state", classification_version.get(),
                           false, "accepted");
}

// The category of a failure that the reason alone tells, or null.
const char* category_of_reason(Ref reason) {
  const auto starts = [reason](const char* start) {
    return reason.call("startswith"_n, start).truth();
  };
  const auto ends = [reason](const char* end) { return reason.call("endswith"_n, end).truth(); };
  if (integrity_failure_reasons.get().contains(reason) ||
      reason.call("lower"_n).contains("tamper"_n))
    return "integrity";
  if (runtime_failure_reasons.get().contains(reason) || starts("backtest_failed:"))
    return "runtime";
  if (!is_text(reason, "invalid_weights") && (starts("invalid_") || ends("_invalid")))
    return "configuration";
  if (ends("_failed")) return "evidence";
  return nullptr;
}

Object failed(Ref category) { return failed_evaluation_outcome(category, false); }

// The proofs of a rejection, or None; `more` says what is asked of the components.
template <class... A>
Object prove(const Evidence& evidence, A&&... more) {
  return coherent_selected_threshold_proofs(
      "detail"_k = evidence.detail, "components"_k = evidence.components,
      "reason"_k = evidence.rejection, std::forward<A>(more)...);
}

Object outcome_of_typed_rejection(const Evidence& evidence, Ref component_name) {
  const Ref reason = evidence.rejection;
  if (is_text(reason, "invalid_weights")) {
    if (!is_coherent_non_threshold_rejection(entry(evidence.components, component_name), reason))
      return failed("evidence"_n);
    if (!evidence.detail.is_none() && !entry(evidence.detail, "reason"_n).equals(reason))
      return failed("integrity"_n);
  } else {
    const Object aliases = make_tuple(
        is_text(reason, "correlation_difference_detected") ? "correlation"_n : "pnl_mi"_n);
    if (prove(evidence, "reason_aliases"_k = aliases, "required_component_name"_k = component_name)
            .is_none())
      return failed("evidence"_n);
  }
  return expected_rejection("canonical_typed_rejection_evidence");
}

Object outcome_of_non_pass(const Evidence& evidence) {
  const Ref reason = evidence.rejection.is_none() ? evidence.failure : evidence.rejection;
  if (evidence.timed_out) return failed_evaluation_outcome("runtime"_n, true);
  if (evidence.has_marker) return failed("integrity"_n);
  if (evidence.malformed) return failed("evidence"_n);
  if (evidence.rejection.is_none() || evidence.failure.is_none())
    return failed(is_listed(reason, runtime_failure_reasons) ? "runtime"_n : "unknown"_n);
  if (!is_coherent_reason_pair(evidence.rejection, evidence.failure)) return failed("integrity"_n);
  if (const char* category = category_of_reason(reason)) return failed(to_object(category));
  if (evidence.detail_malformed || evidence.component_detail_invalid) return failed("evidence"_n);

  const Object typed_component = entry(typed_rejection_components.get(), reason);
  if (!typed_component.is_none()) return outcome_of_typed_rejection(evidence, typed_component);
  const Object threshold_component = entry(threshold_rejection_components.get(), reason);
  const Object proofs = threshold_component.is_none()
                            ? prove(evidence)
                            : prove(evidence, "required_component_name"_k = threshold_component);
  if (proofs.is_none()) return failed("evidence"_n);
  return expected_rejection(threshold_component.is_none()
                                ? "canonical_structured_threshold_evidence"
                                : "canonical_component_threshold_evidence");
}

}  // namespace

Function<bool(Ref, Ref)> is_coherent_reason_pair{
    "_coherent_failure_rejection_pair(rejection_reason: str, failure_reason: str) -> bool",
    [](Ref rejection_reason, Ref failure_reason) {
  if (is_text(failure_reason, "pnl_mi")) return is_listed(rejection_reason, mi_rejection_subtypes);
  return rejection_reason.equals(failure_reason);
}};

Function<Object(Ref, bool)> failed_evaluation_outcome{
    "_failed_evaluation_outcome(category: str, *, timed_out: bool) -> PersistedEvaluationOutcome",
    [](Ref category, bool timed_out) {
  return persisted_outcome("backtest_failed", category, "canonical_fail_closed",
                           classification_version.get(), timed_out, "failed");
}};

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> classify_evaluation_outcome{
    "classify_persisted_evaluation_outcome(*, passed_thresholds: bool, "
    "rejection_reason: Any = None, failure_reason: Any = None, failure_detail: Any = None, "
    "stats_verdict: Any = None, correlation_verdict: Any = None, mi_verdict: Any = None)"
    " -> PersistedEvaluationOutcome\n"
    "Classify one persisted evaluation from canonical, structured evidence.\n"
    "\n"
    "    A non-pass is an operational/evidence failure unless a coherent reason pair\n"
    "    and the reason's required structured evidence prove an expected rejection.\n"
    "    Storage-controlled strings never establish an expected rejection alone.\n"
    "    ",
    [](Ref passed_thresholds, Ref rejection_reason, Ref failure_reason, Ref failure_detail,
       Ref stats_verdict, Ref correlation_verdict, Ref mi_verdict) {
  if (!PyBool_Check(passed_thresholds.get())) refuse("passed_thresholds must be bool");
  const Object verdicts =
      make_dict("stats_verdict"_k = stats_verdict, "correlation_verdict"_k = correlation_verdict,
                "mi_verdict"_k = mi_verdict);
  const Evidence evidence =
      read_evidence(rejection_reason, failure_reason, failure_detail, verdicts);
  return passed_thresholds.is(Py_True) ? outcome_of_pass(evidence) : outcome_of_non_pass(evidence);
}};

}  // namespace calderun
