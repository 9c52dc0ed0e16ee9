// What an attempt must carry before it is finalized. The first rule that is broken refuses it.

#include "gates.hpp"

namespace calderun {
namespace {

void refuse_missing_fields(Ref label, Ref stats, const Global& fields) {
  const Object missing = make_list();
  for (const Object& field : iterate(fields.get()))
    if (!stats.contains(field)) append(missing, field);
  if (PyList_GET_SIZE(missing.get()) == 0) return;
  checked(PyList_Sort(missing.get()));
  refuse(label,
         " is incomplete; missing canonical fields: ", to_object(", ").call("join"_n, missing));
}

bool has_text_type(Ref blocker) { return is_filled_text(entry(blocker, "type"_n)); }

void validate_stats(bool backtest_completed, Ref generated, Ref candidate, Ref blocker) {
  validate_stats_evidence(generated, candidate);
  if (blocker.is_none()) {
    if (!backtest_completed) refuse("pre-backtest failure requires a typed construction blocker");
    if (generated.is_none() || candidate.is_none())
      refuse("completed backtest requires complete stats or a typed construction blocker");
  } else {
    if (!has_text_type(blocker)) refuse("stats construction blocker requires non-empty type");
    if (!generated.is_none() || !candidate.is_none())
      refuse("stats construction blocker cannot coexist with constructed stats");
  }
}

Object sum_of_measured(Ref counts) {
  Object sum = to_object(0);
  for (const Ref field :
       {"finite_count"_n, "nonfinite_count"_n, "null_count"_n, "malformed_count"_n}) {
    const Object count = counts.item(field);
    if (count.is_none()) return None;
    sum = plus(sum, count);
  }
  return sum;
}

// Whether every count of the record was measured.
bool validate_record(Ref column, Ref record) {
  if (!is_mapping(record)) refuse("inventory record for ", column, " must be a mapping");
  const Object blocker = entry(record, "blocker"_n);
  const bool has_typed_blocker = is_mapping(blocker) && entry(blocker, "type"_n).truth();
  bool is_complete = blocker.is_none();
  const Object counts = make_dict();
  const auto validate_count = [&](Ref field) {
    if (!record.contains(field)) refuse("inventory record for ", column, " requires ", field);
    const Object count = entry(record, field);
    if (count.is_none()) {
      if (!has_typed_blocker)
        refuse("unknown ", field, " for ", column, " requires a typed blocker");
      is_complete = false;
    } else if (!is_count(count)) {
      refuse("inventory ", field, " for ", column, " is invalid");
    }
    counts.set_item(field, count);
  };
  validate_count("row_count"_n);
  for (const Object& field : iterate(count_fields.get())) validate_count(field);

  const Object rows = counts.item("row_count"_n);
  const Object sum = sum_of_measured(counts);
  if (!rows.is_none() && !sum.is_none() && !sum.equals(rows))
    refuse("inventory counts for ", column, " do not equal row_count");
  return is_complete;
}

// Whether every column was fully measured.
bool validate_inventory(Ref inventory, Ref expected_columns) {
  const Object expected = validate_expected_columns(expected_columns);
  if (!entry(inventory, "version"_n).equals(inventory_version.get()))
    refuse("per-column inventory version is missing or unsupported");
  if (!entry(inventory, "expected_columns"_n).equals(expected))
    refuse("per-column inventory expected_columns mismatch");
  const Object blocker = entry(inventory, "construction_blocker"_n);
  if (!blocker.is_none() && !(is_mapping(blocker) && has_text_type(blocker)))
    refuse("per-column inventory construction_blocker requires a non-empty type");
  const Object columns = entry(inventory, "columns"_n);
  const auto names = [](Ref items) { return Object::take(PySet_New(items.get())); };
  if (!is_mapping(columns) || !names(columns).equals(names(expected)))
    refuse("per-column inventory must cover every expected column");

  bool is_complete = blocker.is_none();
  for (const auto [column, record] : entries(columns))
    is_complete &= validate_record(column, record);
  return is_complete;
}

}  // namespace

Function<void(Ref, Ref)> validate_stats_mapping{
    "_validate_stats_mapping(label: str, value: Mapping[str, Any] | None) -> None",
    [](Ref label, Ref value) {
  if (value.is_none()) return;
  if (!is_filled_mapping(value)) refuse(label, " must be a non-empty mapping");
  if (value.contains("backtest_stats"_n)) {
    const Object stats = entry(value, "backtest_stats"_n);
    if (!is_mapping(stats) || !is_mapping(entry(value, "per_column_stats"_n)))
      refuse(label, " wrapper requires backtest_stats and per_column_stats mappings");
    refuse_missing_fields(label, stats, core_stats_fields);
  } else if (is_text(label, "candidate_stats")) {
    for (const Ref field : {"lunestrom"_n, "custom_stats"_n})
      if (value.contains(field) && !is_mapping(entry(value, field)))
        refuse(label, ".", field, " must be a mapping");
    refuse_missing_fields(label, value, tracking_stats_fields);
  } else {
    refuse_missing_fields(label, value, core_stats_fields);
  }
}};

Function<void(Ref, Ref)> validate_stats_evidence{
    "validate_stats_evidence(generated_stats: Mapping[str, Any] | None, "
    "candidate_stats: Mapping[str, Any] | None) -> None\n"
    "Validate the established generated/candidate BacktestStats shapes.",
    [](Ref generated_stats, Ref candidate_stats) {
  validate_stats_mapping("generated_stats"_n, generated_stats);
  validate_stats_mapping("candidate_stats"_n, candidate_stats);
}};

Function<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> validate_finalization{
    "validate_finalization(*, terminal_disposition: str, backtest_completed: bool, "
    "generated_stats: Mapping[str, Any] | None, candidate_stats: Mapping[str, Any] | None, "
    "stats_construction_blocker: Mapping[str, Any] | None, expected_columns: Sequence[str], "
    "per_column_inventory: Mapping[str, Any], threshold_gate: Mapping[str, Any], "
    "failure_category: str | None, failure_reason: str | None, failure_detail: Any = None, "
    "classification_source: str | None = None) -> None",
    [](Ref disposition, Ref backtest_completed, Ref generated_stats, Ref candidate_stats,
       Ref stats_construction_blocker, Ref expected_columns, Ref inventory, Ref threshold_gate,
       Ref failure_category, Ref failure_reason, Ref failure_detail, Ref classification_source) {
  if (!is_listed(disposition, terminal_dispositions))
    refuse("unsupported terminal disposition: ", to_repr(disposition));
  if (!PyBool_Check(backtest_completed.get())) refuse("backtest_completed must be bool");
  const bool is_accepted = is_text(disposition, "accepted");
  const bool is_threshold_rejection = is_text(disposition, "threshold_rejected");
  const bool needs_measurement = is_accepted || is_threshold_rejection;
  if (needs_measurement && !backtest_completed.is(Py_True))
    refuse(disposition, " requires a completed backtest");
  validate_stats(backtest_completed.is(Py_True), generated_stats, candidate_stats,
                 stats_construction_blocker);
  if (!validate_inventory(inventory, expected_columns) && needs_measurement)
    refuse(disposition, " requires fully measured per-column inventory");
  const GateVerdict verdict = validate_gate(threshold_gate);

  if (!is_filled_text(classification_source)) refuse("attempt requires classification_source");
  if (!is_accepted && !is_text(disposition, "pending")) {
    if (!is_filled_text(failure_category)) refuse("non-green attempt requires failure_category");
    if (!is_filled_text(failure_reason)) refuse("non-green attempt requires failure_reason");
  }
  if (is_threshold_rejection)
    validate_expected_rejection(threshold_gate, verdict, classification_source, failure_reason,
                                failure_detail);
  if (is_accepted) {
    if (!verdict.passes) refuse("accepted attempt requires threshold gate pass");
    if (!failure_category.is_none() || !failure_reason.is_none() || !failure_detail.is_none())
      refuse("accepted attempt cannot carry failure evidence");
  }
}};

}  // namespace calderun
