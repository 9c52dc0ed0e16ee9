// Evaluations of signals and of strategies, each with the functions and features it used.

#include "history.hpp"
#include "row_values.hpp"
#include "sql.hpp"

#include <initializer_list>
#include <utility>

namespace doskavel {
namespace {

struct EvaluationSources {
  Object context = capture_source("ContributorSourceContext");
  Object prepare = capture_source("prepare_evaluation_bundle");
  Object utc = capture_source("utc_from_epoch");
};

// Braces keep the order: of several unreadable columns, it is always the first that is reported.
Object ordered_dict(std::initializer_list<std::pair<Ref, Object>> entries) {
  const Object dict = make_dict();
  for (const auto& [key, value] : entries) dict.set_item(key, value);
  return dict;
}

// --- reading ----------------------------------------------------------------------------

Object read_usage(Ref cursor, Ref dialect, Ref product, Ref kind, Ref evaluation) {
  const Object statement =
      text("SELECT ", kind, "_name, ", kind, "_family, ", kind, "_subfamily FROM ", product, "_",
           kind, "_usage WHERE eval_id = ? ORDER BY ", kind, "_name");
  return execute(cursor, dialect, utf8(statement), make_tuple(evaluation)).call("fetchall"_n);
}

// Each evaluation's row, the functions that it used, and its features.
Object read_evaluations(Ref cursor, Ref dialect, Ref product, Ref after, Ref limit) {
  const Object selection = text(
      "SELECT evaluations.*, instances.instance_key, authors.wallet_address, "
      "instances.library_version FROM ",
      product,
      "_evaluations AS evaluations "
      "JOIN instances ON instances.id = evaluations.instance_id "
      "JOIN authors ON authors.id = evaluations.author_id");
  const Object rows = read_page(cursor, dialect, utf8(selection),
                                "evaluations.contributor_source_id", after, limit);
  const Object found = make_list();
  for (const Object& row : iterate(rows)) {
    row_get(row, "contributor_source_id"_n);  // the column that is missed in rows without names
    const Object id = to_int(row_get(row, "eval_id"_n));
    const Object functions = read_usage(cursor, dialect, product, "function"_n, id);
    const Object features = read_usage(cursor, dialect, product, "feature"_n, id);
    append(found, make_tuple(row, functions, features));
  }
  return found;
}

// --- what goes into a record --------------------------------------------------------------

struct Usage {
  Object names = make_list();     // a name used twice stands here twice
  Object families = make_dict();  // of each name, its family and subfamily
};

Usage usage_of(Ref kind, Ref rows) {
  const Object name_column = text(kind, "_name");
  const Object family_column = text(kind, "_family");
  const Object subfamily_column = text(kind, "_subfamily");
  const Usage usage;
  for (const Object& row : iterate(rows)) {
    const Object name = to_text(row_get(row, name_column, 0));
    append(usage.names, name);
    usage.families.set_item(
        name, make_tuple({row_get(row, family_column, 1), row_get(row, subfamily_column, 2)}));
  }
  return usage;
}

Object record_of(const EvaluationSources& sources, Ref product, Ref row, Ref function_rows,
                 Ref feature_rows) {
  const bool strategy = is_text(product, "strategy");
  const auto column = [row](Ref name) { return row_get(row, name); };
  const auto object_or_none = [&](Ref name) { return nullable_json_object(column(name)); };

  const Object id = to_text(column("contributor_source_id"_n));
  const Object occurred_at_utc = sources.utc(to_double(column("timestamp"_n)));
  const Object context = source_context(
      sources.context,
      {column("wallet_address"_n), column("instance_key"_n), column("library_version"_n)});
  const Usage functions = usage_of("function"_n, function_rows);
  const Usage features = usage_of("feature"_n, feature_rows);
  const Object stats = ordered_dict({
      {"sharpe"_n, column("sharpe"_n)},
      {"returns"_n, column("returns"_n)},
      {"turnover"_n, column("turnover"_n)},
      {"drawdown"_n, column("drawdown"_n)},
      {"delta_exposure"_n, column("delta_exposure"_n)},
      {"max_weight"_n, column("max_weight"_n)},
      {"quality_score"_n, column("quality_score"_n)},
      {"correlation"_n, column("agent_is_correlation"_n)},
      {"lunestrom"_n, object_or_none("lunestrom_json"_n)},
  });
  const auto rotation_families = [&] {
    const Object families = nullable_json_list(column("rotation_families_json"_n));
    return families.truth() ? families : make_list();
  };
  const auto verdicts = [&] {
    return ordered_dict({
        {"stats"_n, object_or_none("stats_verdict_json"_n)},
        {"correlation"_n, object_or_none("correlation_verdict_json"_n)},
        {"marginal_improvement"_n, object_or_none("mi_verdict_json"_n)},
        {"failure_detail"_n, json_value(column("failure_detail"_n))},
    });
  };

  const Object facts = ordered_dict({
      {"context"_n, context},
      {"evaluation_source_id"_n, id},
      {"product_type"_n, product},
      {"graph"_n, json_object(column("graph_json"_n))},
      {"metaparameters"_n, json_object(column("metaparameters"_n))},
      {"per_column_statistics"_n, object_or_none("per_column_stats_json"_n)},
      {"stats"_n, stats},
      {"source"_n, to_text(column("source"_n))},
      {"tree_depth"_n, to_int(column("tree_depth"_n))},
      {"rotation_families"_n, rotation_families()},
      {"is_correlation"_n, column("is_correlation"_n)},
      {"is_pnl_mi"_n, column("is_pnl_mi"_n)},
      {"agent_is_pnl_mi"_n, column("agent_is_pnl_mi"_n)},
      {"era_number"_n, to_int(column("era_number"_n))},
      {"pool_name"_n, column(strategy ? "strategy_pool_name"_n : "signal_pool_name"_n)},
      {"named_universe"_n, to_text(column("named_universe"_n))},
      {"passed"_n, to_object(column("passed_thresholds"_n).truth())},
      {"submitted"_n, to_object(column("submitted"_n).truth())},
      {"elapsed_seconds"_n, column("expression_elapsed_seconds"_n)},
      {"rejection_code"_n, column("rejection_reason"_n)},
      {"failure_reason"_n, column("failure_reason"_n)},
      {"referenced_signal_ids"_n,
       strategy ? nullable_json_list(column("referenced_signal_ids_json"_n)) : Object{None}},
      {"signal_pool_name"_n, strategy ? column("signal_pool_name"_n) : Object{None}},
      {"functions"_n, functions.names},
      {"features"_n, features.names},
      {"function_families"_n, functions.families},
      {"feature_families"_n, features.families},
      {"detailed_verdicts"_n, verdicts()},
      {"occurred_at_utc"_n, occurred_at_utc},
  });
  const Object events = sources.prepare.apply(make_tuple(), facts);
  return history_record(id, occurred_at_utc, events);
}

Object load(Ref repository, Ref product, Ref after, Ref limit) {
  const EvaluationSources sources;
  const Object read = make_closure(
      "_evaluation_loader.<locals>.load.<locals>.read(cursor: Any, dialect: str) -> Any", product,
      after, limit, [](Ref product, Ref after, Ref limit, Ref cursor, Ref dialect) {
    return read_evaluations(cursor, dialect, product, after, limit);
  });
  const Object found = repository.call("_run_contributor_read"_n, read);
  const Object records = make_list();
  for (const Object& evaluation : iterate(found)) {
    const auto [row, functions, features] = unpacked<3>(evaluation);
    append(records, record_of(sources, product, row, functions, features));
  }
  return records;
}

}  // namespace

Function<Object(Ref, Ref)> evaluation_loader{
    "_evaluation_loader(repository: object, product_type: str) "
    "-> Callable[[str | None, int], list[ContributorBackfillRecord]]",
    [](Ref repository, Ref product_type) {
  if (!product_type.equals("signal"_n) && !product_type.equals("strategy"_n))
    raise(PyExc_ValueError, "product_type must be signal or strategy");
  return make_closure(
      "_evaluation_loader.<locals>.load(after: str | None, limit: int) "
      "-> list[ContributorBackfillRecord]",
      repository, product_type, [](Ref repository, Ref product, Ref after, Ref limit) {
    return load(repository, product, after, limit);
  });
}};

}  // namespace doskavel
