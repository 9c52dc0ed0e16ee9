// Whether evidence proves that a threshold rejected a candidate. Evidence that does not prove it
// gives None; only a wrong call is an error.

#include "calderun.hpp"

namespace calderun {
namespace {

// How the rejection reasons of a gate whose name is built at run time end, below its threshold and
// above it.
struct Endings {
  // Both endings carry their own leading underscore, because names_by_ending joins them to the
  // stem with nothing between.
  const char* below;
  const char* above;
};
// The endings of the liquidity and custom_stat families and of column gates.
constexpr Endings min_and_max{"_below_min", "_above_max"};
struct GateFamily {
  const char* name;
  Endings endings;
};
// A gate is matched to a family by this name and a dot. The weight_quality family differs from the
// others only above its threshold, where its reasons end in "_exceeded".
constexpr GateFamily gate_families[] = {
    {"liquidity", min_and_max},
    {"weight_quality", {"_below_min", "_exceeded"}},
    {"custom_stat", min_and_max},
};
// A column gate must end in an underscore and one of these. They are tried in this order and the
// first match decides.
constexpr const char* column_statistics[] = {"quality_score", "drawdown", "returns", "sharpe"};

// The text without this beginning or end, or null when it has another.
Object without_start(Ref text, Ref start) {
  // The test comes first because removeprefix returns a text without the prefix unchanged, which
  // would look like a match. When the text is nothing but the prefix the result is empty, not
  // null, so callers check for emptiness themselves.
  if (!text.call("startswith"_n, start).truth()) return {};
  return text.call("removeprefix"_n, start);
}
Object without_end(Ref text, Ref end) {
  if (!text.call("endswith"_n, end).truth()) return {};
  return text.call("removesuffix"_n, end);
}

// The whole reason must equal the stem and an ending, so longer or shorter reasons give None. With
// the stem "liquidity_adv" and min_and_max, "liquidity_adv_below_min" gives the direction "below"
// and "liquidity_adv_above_max" gives "above".
Object names_by_ending(Ref reason, Ref stem, const Endings& endings, Ref metric, Ref gate) {
  if (reason.equals(text(stem, endings.below))) return make_tuple(metric, gate, "below"_n);
  if (reason.equals(text(stem, endings.above))) return make_tuple(metric, gate, "above"_n);
  return None;
}

// A column gate joins column and statistic with an underscore, its metric with a dot. Gate
// "column.alpha_sharpe" with metric "alpha.sharpe" and reason "alpha_sharpe_below_min" leaves the
// key "alpha_sharpe" and the column "alpha", and gives "below". The returned gate keeps its
// "column." prefix.
Object column_gate_names(Ref reason, Ref metric, Ref gate) {
  const Object key = without_start(gate, "column."_n);
  if (!key) return None;
  for (const char* statistic : column_statistics) {
    const Object column = without_end(key, text("_", statistic));
    if (!column) continue;
    // Once a statistic has matched, a failure here is final and no other statistic is tried.
    // "column._sharpe" fails because it leaves an empty column.
    if (!is_filled_text(column) || !metric.equals(text(column, ".", statistic))) return None;
    return names_by_ending(reason, reason_part(key), min_and_max, metric, gate);
  }
  return None;
}

// Only the object False counts as failed. A component that is absent, has no "passed" entry, or
// holds 0 or None there is not a failure, and callers then treat it as proving nothing.
bool is_failed(Ref component) {
  return !component.is_none() && entry(component, "passed"_n).is(Py_False);
}

// Whether evidence speaks for this rejection.
bool speaks_for(Ref evidence, Ref reason, Ref reason_aliases) {
  // An alias counts as much as the reason itself, but the evidence must name one of them as text.
  // Evidence without a reason is never assumed to mean this one.
  const Object aliases = to_tuple(reason_aliases);
  const Object given = entry(evidence, "reason"_n);
  return is_text(given) && (given.equals(reason) || aliases.contains(given));
}

// One of these keys is enough, even when its value is None. Such a component must then prove the
// rejection in full by itself, and a good detail cannot make up for what it lacks.
bool has_evidence_of_its_own(Ref component) {
  for (const Ref key :
       {"metric"_n, "gate"_n, "value"_n, "threshold"_n, "comparator"_n, "operator"_n})
    if (component.contains(key)) return true;
  return false;
}

// Gives the proofs as a tuple when they are all equal, and None when they differ or when there are
// none.
Object agreed(const std::vector<Object>& proofs) {
  const Object tuple = to_tuple(to_object(proofs));
  return threshold_proofs_agree(tuple) ? tuple : Object{None};
}

}  // namespace

// Aliases are not accepted here, unlike in the threshold checks: component and detail must both
// give exactly this reason.
Function<bool(Ref, Ref)> is_coherent_non_threshold_rejection{
    "_non_threshold_component_is_coherent_rejection("
    "component: Mapping[str, Any] | None, reason: str) -> bool",
    [](Ref component, Ref reason) {
  if (!is_failed(component) || !entry(component, "reason"_n).equals(reason)) return false;
  const auto [detail, malformed] = evidence_mapping(entry(component, "detail"_n));
  // A missing detail is no objection, while a malformed one or one that gives another reason is.
  return !malformed && (detail.is_none() || entry(detail, "reason"_n).equals(reason));
}};

// Turns a dotted name into the form that reasons use: " adv.usd " becomes "adv_usd". Outer blanks
// go first, so they do not end up inside a reason.
Function<Object(Ref)> reason_part{"_reason_part(value: str) -> str", [](Ref value) {
  return value.call("strip"_n).call("replace"_n, ".", "_");
}};

// Works out which reason a gate would produce and compares it with the one given. Gate and metric
// "weight_quality.top.share" have the subject "top.share" and the stem "weight_quality_top_share",
// so the reason "weight_quality_top_share_exceeded" gives "above".
Function<Object(Ref, Ref, Ref)> dynamic_threshold_names{
    "_dynamic_threshold_names_and_direction("
    "reason: str, metric: str, gate: str) -> tuple[str, str, str] | None",
    [](Ref reason, Ref metric, Ref gate) -> Object {
  const Object metric_name = metric.call("strip"_n);
  const Object gate_name = gate.call("strip"_n);
  for (const GateFamily& family : gate_families) {
    const Object subject = without_start(gate_name, text(family.name, "."));
    // In these families metric and gate carry the same name. A family gate with another metric
    // falls through to column_gate_names, which gives None because the gate does not start with
    // "column.".
    if (!subject || !metric_name.equals(gate_name)) continue;
    if (!is_filled_text(subject)) return None;
    const Object stem = text(family.name, "_", reason_part(subject));
    return names_by_ending(reason, stem, family.endings, gate_name, gate_name);
  }
  return column_gate_names(reason, metric_name, gate_name);
}};

// Names built from the gate come first; the fixed contracts are asked only when those give None.
Function<Object(Ref, Ref, Ref)> normalized_threshold_names{
    "_normalized_threshold_names_and_direction("
    "reason: str, metric: str, gate: str) -> tuple[str, str, str] | None",
    [](Ref reason, Ref metric, Ref gate) -> Object {
  const Object names = dynamic_threshold_names(reason, metric, gate);
  if (!names.is_none()) return names;
  const Object contract = entry(fixed_contracts.get(), reason);
  // Both names must be allowed for this reason. What is returned are the canonical names, so two
  // pieces of evidence that spell a metric or gate differently can still yield equal proofs.
  if (contract.is_none() || !contract.attr("allowed_metrics"_n).contains(metric.call("strip"_n)) ||
      !contract.attr("allowed_gates"_n).contains(gate.call("strip"_n)))
    return None;
  return make_tuple({contract.attr("canonical_metric"_n), contract.attr("canonical_gate"_n),
                     contract.attr("direction"_n)});
}};

// The comparator must point in the direction of the rejection and must also hold for the numbers.
// For "below", 0.8 against 1.0 with "<" proves it; 1.0 against 1.0 needs "<="; ">" proves nothing
// whatever the numbers are. A direction other than "below" is handled as above.
Function<bool(Ref, Ref, Ref, Ref)> comparison_proves_rejection{
    "_comparison_proves_rejection("
    "*, direction: str, value: float, threshold: float, comparator: str) -> bool",
    [](Ref direction, Ref given_value, Ref given_threshold, Ref comparator) {
  const double value = to_double(given_value);
  const double threshold = to_double(given_threshold);
  if (is_text(direction, "below"))
    return (is_text(comparator, "<") && value < threshold) ||
           (is_text(comparator, "<=") && value <= threshold);
  return (is_text(comparator, ">") && value > threshold) ||
         (is_text(comparator, ">=") && value >= threshold);
}};

// Checks run from cheap to specific: the reason, the shape of the fields, the numbers, the
// contract, the names and last the comparison itself. The first that fails gives None.
Function<Object(Ref, Ref, Ref)> normalized_threshold_proof{
    "_normalized_threshold_proof(evidence: Mapping[str, Any] | None, reason: str, *, "
    "reason_aliases: tuple[str, ...] = ()) -> _NormalizedThresholdProof | None",
    [](Ref evidence, Ref reason, Ref reason_aliases) -> Object {
  if (evidence.is_none() || !speaks_for(evidence, reason, reason_aliases)) return None;
  const Object metric = entry(evidence, "metric"_n);
  const Object gate = entry(evidence, "gate"_n);
  // The comparison may stand under "comparator", under "operator" or under both. One fills in for
  // the other, but two that differ contradict each other and prove nothing.
  Object comparator = entry(evidence, "comparator"_n);
  const Object operation = entry(evidence, "operator"_n);
  if (comparator.is_none())
    comparator = operation;
  else if (!operation.is_none() && !comparator.equals(operation))
    return None;
  // The text test must come before strip, which other kinds of values may not have. Names of
  // blanks only are refused.
  for (const Ref name : {Ref{metric}, Ref{gate}})
    if (!is_text(name) || !is_filled_text(name.call("strip"_n))) return None;
  if (!is_text(comparator)) return None;

  const Object value = finite_evidence_number(entry(evidence, "value"_n));
  const Object threshold = finite_evidence_number(entry(evidence, "threshold"_n));
  if (value.is_none() || threshold.is_none()) return None;

  // A fixed contract can demand one exact comparator. This is checked before the names are
  // resolved, so it holds for a reason with a contract however its names are found later.
  const Object contract = entry(fixed_contracts.get(), reason);
  if (!contract.is_none()) {
    const Object exact = contract.attr("exact_rejection_comparator"_n);
    if (!exact.is_none() && !comparator.equals(exact)) return None;
  }
  const Object names = normalized_threshold_names(reason, metric, gate);
  if (names.is_none()) return None;
  const auto [metric_name, gate_name, direction] = unpacked<3>(names);
  if (!comparison_proves_rejection(direction, value, threshold, comparator)) return None;
  // The proof carries the reason that was asked for, even when the evidence named an alias, and
  // the resolved names in place of those in the evidence.
  return threshold_proof(reason, metric_name, gate_name, comparator, value, threshold);
}};

// Comparing with the first proof is enough, since equality with it makes the others equal too.
// Without proofs `first` stays null and the answer is false, on which `agreed` relies.
Function<bool(Ref)> threshold_proofs_agree{
    "_threshold_proofs_agree(proofs: Sequence[_NormalizedThresholdProof]) -> bool", [](Ref proofs) {
  Object first;
  for (const Object& proof : iterate(proofs)) {
    if (!first) first = proof;
    if (!proof.equals(first)) return false;
  }
  return static_cast<bool>(first);
}};

// A component can hold evidence in its own fields, in its detail or in both. It must name the
// reason in either case, even when only the detail has the numbers.
Function<Object(Ref, Ref, Ref)> threshold_component_proofs{
    "_threshold_component_proofs(component: Mapping[str, Any] | None, reason: str, *, "
    "reason_aliases: tuple[str, ...] = ()) -> tuple[_NormalizedThresholdProof, ...] | None",
    [](Ref component, Ref reason, Ref reason_aliases) -> Object {
  if (!is_failed(component) || !speaks_for(component, reason, reason_aliases)) return None;
  const auto [detail, malformed] = evidence_mapping(entry(component, "detail"_n));
  if (malformed) return None;
  std::vector<Object> proofs;
  // A source that is absent appears as None and is skipped. A source that is present must prove
  // the rejection, so one good proof never hides a bad one beside it.
  for (const Ref evidence : {has_evidence_of_its_own(component) ? component : None, Ref{detail}}) {
    if (evidence.is_none()) continue;
    proofs.push_back(normalized_threshold_proof(evidence, reason, reason_aliases));
    if (proofs.back().is_none()) return None;
  }
  return proofs.empty() ? Object{None} : agreed(proofs);
}};

// An empty tuple means that there was no detail to object to; None means that there was one and it
// proved nothing. The caller stops only on None. No aliases are passed on, so the detail must give
// the reason itself.
Function<Object(Ref, Ref)> supplied_detail_threshold_proofs{
    "_supplied_detail_threshold_proofs(detail: Mapping[str, Any] | None, reason: str)"
    " -> tuple[_NormalizedThresholdProof, ...] | None",
    [](Ref detail, Ref reason) -> Object {
  if (detail.is_none()) return make_tuple();
  const Object proof = normalized_threshold_proof(detail, reason);
  return proof.is_none() ? proof : make_tuple(proof);
}};

Function<Object(Ref, Ref, Ref, Ref, Ref)> coherent_selected_threshold_proofs{
    "_coherent_selected_threshold_proofs(*, detail: Mapping[str, Any] | None, "
    "components: Mapping[str, Mapping[str, Any] | None], reason: str, "
    "reason_aliases: tuple[str, ...] = (), required_component_name: str | None = None)"
    " -> tuple[_NormalizedThresholdProof, ...] | None",
    [](Ref detail, Ref components, Ref reason, Ref reason_aliases, Ref required) -> Object {
  const Object supplied = supplied_detail_threshold_proofs(detail, reason);
  if (supplied.is_none()) return None;
  auto proofs = from_object<std::vector<Object>>(supplied);
  // Checks only that the required component exists and failed. Its proof is gathered in the loop
  // below, together with those of the other failed components.
  if (!required.is_none() && !is_failed(entry(components, required))) return None;
  for (const Object& component : iterate(components.call("values"_n))) {
    // Components that did not fail have no say. One that failed without proving this very reason
    // voids the whole result.
    if (!is_failed(component)) continue;
    const Object proven = threshold_component_proofs(component, reason, reason_aliases);
    if (proven.is_none()) return None;
    for (const Object& proof : iterate(proven)) proofs.push_back(proof);
  }
  // The detail and the failed components must all have led to the same proof. With no detail and
  // no failed component there is nothing to agree on, and the result is None.
  return agreed(proofs);
}};

Function<Object(Ref)> attempt_rejection_projection{
    "_attempt_rejection_projection(evidence: Mapping[str, Any]) -> dict[str, Any] | None",
    [](Ref evidence) -> Object {
  const Object comparator = entry(evidence, "comparator"_n);
  const Object operation = entry(evidence, "operator"_n);
  // Stricter than normalized_threshold_proof: here both fields must be present, be text and be
  // equal.
  if (!is_text(comparator) || !is_text(operation) || !comparator.equals(operation)) return None;
  const Object rejecting = entry(inverse_comparators.get(), operation);
  if (rejecting.is_none()) return None;
  // The inverse goes into a copy, so the evidence of the caller keeps its own comparator. Both
  // fields change together, since a later proof refuses two that differ.
  const Object projection = to_dict(evidence);
  projection.set_item("comparator"_n, rejecting);
  projection.set_item("operator"_n, rejecting);
  return projection;
}};

}  // namespace calderun
