// The columns that an attempt declares, and those that the simulator lays out.

#include "calderun.hpp"

namespace calderun {
namespace {

// A member of a configuration that is a mapping or an object; None when it is missing.
Object member(Ref owner, Ref name) {
  return is_mapping(owner) ? entry(owner, name) : owner.attr_or(name, None);
}

bool has_factor_decomposition(Ref pnl_engines) {
  if (!pnl_engines.truth()) return false;
  for (const Object& engine : iterate(pnl_engines))
    if (is_text(member(engine, "registered_name"_n), "factor_decomposition")) return true;
  return false;
}

Object runtime_config(Ref core, Ref era_config) {
  if (!is_mapping(era_config)) return era_config;
  const Object complete = to_dict(era_config);
  for (const Ref engines : {"pnl_engines"_n, "cost_engines"_n})
    if (!complete.contains(engines)) complete.set_item(engines, make_list());
  return core.call("_attr_runtime_config"_n, complete);
}

}  // namespace

Function<Object(Ref)> validate_expected_columns{
    "_validate_expected_columns(expected_columns: Sequence[str]) -> list[str]",
    [](Ref expected_columns) {
  if (is_text(expected_columns) || PyBytes_Check(expected_columns.get()))
    refuse("expected_columns must be a sequence of column names");
  Object columns = make_list();
  const Object seen = make_set();
  for (const Object& item : iterate(expected_columns)) {
    const Object name = is_text(item) ? item.call("strip"_n) : item;
    if (!is_filled_text(name)) refuse("expected column names must be non-empty strings");
    if (seen.contains(name)) refuse("duplicate expected column: ", name);
    insert(seen, name);
    append(columns, name);
  }
  return columns;
}};

Function<Object(Ref)> normalize_expected_columns{
    "normalize_expected_columns(expected_columns: Sequence[str]) -> list[str]\n"
    "Canonicalize and validate the immutable declared column universe.",
    [](Ref expected_columns) { return validate_expected_columns(expected_columns); }};

Function<Object(Ref, Ref, Ref)> resolve_column_labels{
    "resolve_attempt_column_labels(era_config: Any, declared_columns: Sequence[str], *, "
    "factor_model: Any = None) -> list[str]\n"
    "Resolve the simulator's complete PnL matrix column universe.\n"
    "\n"
    "    Era transport ``column_labels`` names the complete PnL matrix column\n"
    "    universe. The simulator's canonical builder owns the expanded layout.\n"
    "    ",
    [](Ref era_config, Ref declared_columns, Ref factor_model) {
  const Object declared = validate_expected_columns(declared_columns);
  const Object pnl_engines = member(era_config, "pnl_engines"_n);
  const Object cost_engines = member(era_config, "cost_engines"_n);
  if (pnl_engines.is_none() && cost_engines.is_none())
    refuse("era config does not declare PnL or cost engine layout authority");
  if (factor_model.is_none() && has_factor_decomposition(pnl_engines))
    refuse("factor_model is required to resolve factor_decomposition columns");

  const Object core = import_from("quillmere.runtime", "core");
  const Object backtest = import_from("quillmere.simulator_engine", "backtest");
  const Object build = backtest.attr_or("_build_column_labels"_n, None);
  if (!is_callable(build)) refuse("simulator canonical PnL column builder is unavailable");
  const Object computed = validate_expected_columns(
      build(runtime_config(core, era_config), "factor_model"_k = factor_model));

  Object missing = make_list();
  for (const Object& name : iterate(declared))
    if (!computed.contains(name)) append(missing, name);
  if (PyList_GET_SIZE(missing.get()) > 0)
    refuse("declared attempt columns are absent from the simulator PnL layout: ",
           to_object(", ").call("join"_n, missing));
  return computed;
}};

Function<Object(Ref)> resolve_factor_model{
    "resolve_attempt_factor_model(backtester: Any) -> Any\n"
    "Return one unambiguous active factor model exposed by a backtester.",
    [](Ref backtester) {
  Object active = None;
  if (backtester.is_none()) return active;
  for (const Object& owner :
       {Object{backtester}, backtester.attr_or("expression_evaluator"_n, None),
        backtester.attr_or("raw_backtester"_n, None)}) {
    const Object model = owner.attr_or("factor_model"_n, None);
    if (model.is_none() || model.is(active)) continue;
    if (!active.is_none())
      refuse("backtester exposes multiple active factor models for attempt accounting");
    active = model;
  }
  return active;
}};

}  // namespace calderun
