// The threshold-gate record of an attempt: what backs its verdict, and what an expected
// rejection has to prove.

#include "gates.hpp"

namespace calderun {
namespace {

// The two tables are parallel: the same position in each names the same component, and
// component_verdicts indexes both with one counter. Reordering one alone would pair a verdict with
// the evidence of another component.
constexpr const char* verdict_names[] = {"stats_verdict", "correlation_verdict", "mi_verdict"};
constexpr const char* gate_names[] = {"stats", "correlation", "pnl_mi"};

// Taking the table as a reference to an array of three makes the compiler reject one of another
// length. The results keep the order of the names, and a component that was not evaluated stays in
// the list as None.
Object validate_components(Ref components, const char* const (&names)[3]) {
  Object results = make_list();
  for (const char* name : names) {
    const Object label = to_object(name);
    append(results, validate_gate_component(label, entry(components, label)));
  }
  return results;
}

// A gate counts as exact only when it has every field listed here: four for a pass, six for a
// reject, which must also name its metric and state its comparator.
std::vector<Ref> exact_gate_fields(bool rejects) {
  if (!rejects) return {"gate"_n, "operator"_n, "value"_n, "threshold"_n};
  return {"metric"_n, "gate"_n, "value"_n, "threshold"_n, "comparator"_n, "operator"_n};
}

void validate_exact_gate(Ref gate, bool rejects) {
  const Object operation = entry(gate, "operator"_n);
  if (!is_filled_text(entry(gate, "gate"_n)))
    refuse("exact threshold gate requires non-empty gate");
  if (!is_filled_text(operation)) refuse("exact threshold gate requires non-empty operator");
  if (rejects) {
    if (!is_filled_text(entry(gate, "metric"_n)))
      refuse("exact threshold gate requires non-empty metric");
    const Object comparator = entry(gate, "comparator"_n);
    // A reject states its comparison twice, and both must be the same text: a comparator of ">"
    // beside an operator of ">=" is refused.
    if (!is_text(comparator) || !comparator.equals(operation))
      refuse("exact threshold gate requires coherent comparator/operator");
  }
  if (finite_evidence_number(entry(gate, "value"_n)).is_none() ||
      finite_evidence_number(entry(gate, "threshold"_n)).is_none())
    refuse("exact threshold gate requires finite measured value and threshold");
  // The keys of the inverse table double as the list of supported operators, so "==" is refused
  // here. By now the operator is known to be filled text.
  if (!inverse_comparators.get().contains(operation))
    refuse("exact threshold gate comparator is unsupported");
}

// Each result is True, False or None, where None means not evaluated. A reject needs at least one
// False. A pass needs at least one True and no False, so [True, None, None] backs a pass while
// [None, None, None] backs neither verdict.
void validate_component_results(Ref results, bool rejects) {
  bool any_evaluated = false;
  bool any_failed = false;
  for (const Object& passed : iterate(results)) {
    any_evaluated |= !passed.is_none();
    any_failed |= passed.is(Py_False);
  }
  if (rejects && !any_failed) refuse("reject threshold verdict requires a failed component");
  if (!rejects && (any_failed || !any_evaluated))
    refuse("pass threshold verdict contradicts component evidence");
}

// The three component records of a gate, by the name of the verdict that they support.
Object component_verdicts(Ref gate) {
  const Object nested = entry(gate, "gates"_n);
  const Object verdicts = make_dict();
  for (int at = 0; at < 3; ++at) {
    Object verdict = entry(gate, to_object(verdict_names[at]));
    // A component held directly in the gate wins. The nested record is consulted only when the
    // direct one is missing or empty.
    if (is_mapping(nested) && !verdict.truth()) verdict = entry(nested, to_object(gate_names[at]));
    // The key is set even when no evidence was found, so the caller can look up all three names.
    verdicts.set_item(verdict_names[at], verdict);
  }
  return verdicts;
}

// The failure detail as the comparison that rejects, once gate and detail have proven the same
// rejection. Both may state the comparison that passes, but not only one of them.
Object proven_detail(Ref gate, Ref detail, Ref reason) {
  const auto proof = [reason](Ref evidence) {
    return normalized_threshold_proof(evidence, reason);
  };
  Object gate_proof = proof(gate);
  Object detail_proof = proof(detail);
  Object rejecting_detail = to_dict(detail);
  // The projection is tried only when neither side proves the rejection as it stands. If just one
  // side does, nothing is projected and the comparison below refuses the pair.
  if (gate_proof.is_none() && detail_proof.is_none()) {
    gate_proof = proof(attempt_rejection_projection(gate));
    // The projected detail replaces the original as the result, so that the caller classifies the
    // same evidence that was proven.
    rejecting_detail = attempt_rejection_projection(detail);
    detail_proof = proof(rejecting_detail);
  }
  // The test for None comes first because two missing proofs would otherwise compare as equal.
  if (gate_proof.is_none() || !gate_proof.equals(detail_proof))
    refuse("exact threshold gate contradicts persisted failure evidence");
  return rejecting_detail;
}

}  // namespace

// Hands back the passed value itself, True, False or None, which validate_component_results then
// weighs against the verdict.
Function<Object(Ref, Ref)> validate_gate_component{
    "_validate_gate_component(label: str, component: Any) -> bool | None",
    [](Ref label, Ref component) {
  if (!is_filled_mapping(component))
    refuse("threshold gate ", label, " evidence must be non-empty");
  if (!component.contains("passed"_n) || !component.contains("reason"_n))
    refuse("threshold gate ", label, " evidence requires passed and reason");
  const Object passed = entry(component, "passed"_n);
  // Only real booleans get through, not 1 or 0, because later checks compare by identity with
  // Py_False and would not see a 0 as a failure.
  if (!passed.is_none() && !PyBool_Check(passed.get()))
    refuse("threshold gate ", label, ".passed is invalid");
  if (!passed.is(Py_True) && !is_filled_text(entry(component, "reason"_n)))
    refuse("threshold gate ", label, " non-pass evidence requires reason");
  return passed;
}};

// Looks for components directly in the gate first, then under "gates". An empty list tells
// validate_gate that there is no component evidence at all.
Function<Object(Ref)> validate_component_gate_set{
    "_validate_component_gate_set(threshold_gate: Mapping[str, Any]) -> list[bool | None]",
    [](Ref gate) {
  bool is_direct = true;
  // All three names must be present for the direct form. With only two of them the gate is read
  // through its nested "gates" instead.
  for (const char* name : verdict_names) is_direct = is_direct && gate.contains(to_object(name));
  if (is_direct) {
    if (!is_filled_mapping(entry(gate, "threshold_set"_n)))
      refuse("component threshold evidence requires a non-empty threshold_set");
    return validate_components(gate, verdict_names);
  }
  const Object nested = entry(gate, "gates"_n);
  return is_mapping(nested) ? validate_components(nested, gate_names) : make_list();
}};

// Settles which kind of evidence the verdict rests on: exact fields, components or both. Where
// both are present, both must hold. A skipped or blocked gate returns at once with every flag
// false, its evidence unexamined.
GateVerdict validate_gate(Ref gate) {
  const Object verdict = entry(gate, "verdict"_n);
  if (!is_listed(verdict, threshold_verdicts))
    refuse("threshold gate verdict must be pass/reject/skipped/blocked");
  const bool rejects = is_text(verdict, "reject");
  const bool passes = is_text(verdict, "pass");
  if (!rejects && !passes) return {};

  std::size_t present = 0;
  const std::vector<Ref> fields = exact_gate_fields(rejects);
  for (const Ref field : fields) present += gate.contains(field);
  const bool is_exact = present == fields.size();
  const Object results = validate_component_gate_set(gate);
  const bool has_components = results.size() > 0;
  // A reject with some but not all exact fields, say three of six, is refused even if it has
  // components. A pass with three of its four fields may still rest on its components.
  if (is_exact)
    validate_exact_gate(gate, rejects);
  else if (rejects && present > 0)
    refuse("exact threshold gate evidence is incomplete");
  else if (!has_components)
    refuse("pass/reject threshold verdict requires exact gate evidence");
  if (has_components) validate_component_results(results, rejects);
  if (rejects && !entry(gate, "reason"_n).truth())
    refuse("reject threshold verdict requires reason");
  return {.passes = passes, .rejects = rejects, .is_exact = is_exact};
}

// Expects the verdict that validate_gate returned for this same gate, since is_exact decides
// whether the numbers have to be proven here.
void validate_expected_rejection(Ref gate, const GateVerdict& verdict, Ref classification_source,
                                 Ref failure_reason, Ref failure_detail) {
  if (!verdict.rejects || !is_text(classification_source, "threshold_gate"))
    refuse("expected threshold rejection must remain a threshold_gate reject");
  const Object reason = entry(gate, "reason"_n);
  if (!is_coherent_reason_pair(reason, failure_reason))
    refuse("expected threshold rejection requires a coherent reason pair");

  // Without a separate failure detail, a gate that names its metric serves as its own detail.
  const bool gate_is_detail = failure_detail.is_none() && gate.contains("metric"_n);
  Object evidence = gate_is_detail ? gate : failure_detail;
  const auto [detail, malformed] = evidence_mapping(evidence);
  if (malformed) refuse("expected threshold rejection evidence must be structured JSON");
  // Only an exact gate has numbers to compare with the detail. Otherwise the evidence goes to the
  // classifier as it was given, beside the component verdicts.
  if (verdict.is_exact) evidence = proven_detail(gate, detail, reason);

  const Object verdicts = component_verdicts(gate);
  // The last word lies with the general classifier: the record must also land in its "rejected"
  // bucket, so the two sets of rules cannot disagree about an accepted rejection.
  const Object outcome = classify_evaluation_outcome(
      {Py_False, reason, failure_reason, evidence, verdicts.item("stats_verdict"_n),
       verdicts.item("correlation_verdict"_n), verdicts.item("mi_verdict"_n)});
  if (!is_text(outcome.attr("outcome_bucket"_n), "rejected"))
    refuse("expected threshold rejection lacks coherent canonical evidence");
}

}  // namespace calderun
