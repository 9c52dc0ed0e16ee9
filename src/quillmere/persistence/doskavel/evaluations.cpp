// Evaluations of signals and of strategies, each with the functions and features it used.

#include "history.hpp"
#include "row_values.hpp"
#include "sql.hpp"

namespace doskavel {
namespace {

// The members are looked up as the object is made. Each load makes one and uses it for all of its
// records.
struct EvaluationSources {
  Object context = capture_source("ContributorSourceContext");
  Object prepare = capture_source("prepare_evaluation_bundle");
  Object utc = capture_source("utc_from_epoch");
};

// --- reading ----------------------------------------------------------------------------

Object read_usage(Ref cursor, Ref dialect, Ref product, Ref kind, Ref evaluation) {
  // Table and column names cannot be bound as values, so product and kind become part of the text
  // and must be fixed words; evaluation_loader admits just two products. For "signal" and
  // "function" this reads function_name, function_family and function_subfamily from
  // signal_function_usage. The evaluation's id is bound.
  const Object statement =
      text("SELECT ", kind, "_name, ", kind, "_family, ", kind, "_subfamily FROM ", product, "_",
           kind, "_usage WHERE eval_id = ? ORDER BY ", kind, "_name");
  return execute(cursor, dialect, utf8(statement), make_tuple(evaluation)).call("fetchall"_n);
}

// Each evaluation's row, the functions that it used, and its features.
Object read_evaluations(Ref cursor, Ref dialect, Ref product, Ref after, Ref limit) {
  // These are inner joins, so an evaluation whose instance or author is missing is left out. The
  // three joined columns are what record_of needs for the source context. read_page appends its
  // own WHERE and ORDER BY, so the selection has to end before either.
  const Object selection = text(
      "SELECT evaluations.*, instances.instance_key, authors.wallet_address, "
      "instances.library_version FROM ",
      product,
      "_evaluations AS evaluations "
      "JOIN instances ON instances.id = evaluations.instance_id "
      "JOIN authors ON authors.id = evaluations.author_id");
  // read_page has fetched the whole page when it returns. That matters because the usage queries
  // below run on the same cursor and would otherwise disturb a result that is still being read.
  const Object rows = read_page(cursor, dialect, utf8(selection),
                                "evaluations.contributor_source_id", after, limit);
  const Object found = make_list();
  for (const Object& row : iterate(rows)) {
    row_get(row, "contributor_source_id"_n);  // the column that is missed in rows without names
    const Object id = to_int(row_get(row, "eval_id"_n));
    // Two further statements for each evaluation: a page of 128 rows takes 1 + 2 * 128 = 257 in
    // all.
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

// Collects one kind of usage from the rows of read_usage. The numbers given to row_get are the
// places of the columns in that SELECT, so the two change together. For a name that comes twice,
// names keeps both entries and families keeps the later row: (a, f, x) and (a, g, y) give [a, a]
// and {a: (g, y)}.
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

// Turns one evaluation, as read_evaluations returned it, into a history record. The id and the
// time are worked out once and used both for the events and for the record around them, so the two
// agree.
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
  // The correlation in here comes from agent_is_correlation; the column is_correlation goes into
  // the facts separately, under its own name.
  const Object stats = make_dict({
      "sharpe"_k = column("sharpe"_n),
      "returns"_k = column("returns"_n),
      "turnover"_k = column("turnover"_n),
      "drawdown"_k = column("drawdown"_n),
      "delta_exposure"_k = column("delta_exposure"_n),
      "max_weight"_k = column("max_weight"_n),
      "quality_score"_k = column("quality_score"_n),
      "correlation"_k = column("agent_is_correlation"_n),
      "lunestrom"_k = object_or_none("lunestrom_json"_n),
  });
  // A missing list and an empty one both end up as an empty list, so the fact is not None.
  const auto rotation_families = [&] {
    const Object families = nullable_json_list(column("rotation_families_json"_n));
    return families.truth() ? families : make_list();
  };
  const auto verdicts = [&] {
    return make_dict({
        "stats"_k = object_or_none("stats_verdict_json"_n),
        "correlation"_k = object_or_none("correlation_verdict_json"_n),
        "marginal_improvement"_k = object_or_none("mi_verdict_json"_n),
        "failure_detail"_k = json_value(column("failure_detail"_n)),
    });
  };

  // The keys are the parameter names of the function that prepares the events, so renaming one
  // changes the call. For a strategy, pool_name comes from strategy_pool_name, and the signal pool
  // and the referenced signals are given besides; for a signal, pool_name comes from
  // signal_pool_name and those two are None.
  const Object facts = make_dict({
      "context"_k = context,
      "evaluation_source_id"_k = id,
      "product_type"_k = product,
      "graph"_k = json_object(column("graph_json"_n)),
      "metaparameters"_k = json_object(column("metaparameters"_n)),
      "per_column_statistics"_k = object_or_none("per_column_stats_json"_n),
      "stats"_k = stats,
      "source"_k = to_text(column("source"_n)),
      "tree_depth"_k = to_int(column("tree_depth"_n)),
      "rotation_families"_k = rotation_families(),
      "is_correlation"_k = column("is_correlation"_n),
      "is_pnl_mi"_k = column("is_pnl_mi"_n),
      "agent_is_pnl_mi"_k = column("agent_is_pnl_mi"_n),
      "era_number"_k = to_int(column("era_number"_n)),
      "pool_name"_k = column(strategy ? "strategy_pool_name"_n : "signal_pool_name"_n),
      "named_universe"_k = to_text(column("named_universe"_n)),
      "passed"_k = column("passed_thresholds"_n).truth(),
      "submitted"_k = column("submitted"_n).truth(),
      "elapsed_seconds"_k = column("expression_elapsed_seconds"_n),
      "rejection_code"_k = column("rejection_reason"_n),
      "failure_reason"_k = column("failure_reason"_n),
      "referenced_signal_ids"_k =
          strategy ? nullable_json_list(column("referenced_signal_ids_json"_n)) : Object{None},
      "signal_pool_name"_k = strategy ? column("signal_pool_name"_n) : Object{None},
      "functions"_k = functions.names,
      "features"_k = features.names,
      "function_families"_k = functions.families,
      "feature_families"_k = features.families,
      "detailed_verdicts"_k = verdicts(),
      "occurred_at_utc"_k = occurred_at_utc,
  });
  // No positional arguments: the facts go in as keywords.
  const Object events = sources.prepare.apply(make_tuple(), facts);
  return history_record(id, occurred_at_utc, events);
}

// Works in two steps: the read collects rows through the repository, and the records are made from
// them after it has returned, so parsing JSON and preparing events does not prolong the read.
Object load(Ref repository, Ref product, Ref after, Ref limit) {
  // Looked up before the read, so a name that cannot be imported fails before the database is
  // asked.
  const EvaluationSources sources;
  const Object read = make_closure(
      "_evaluation_loader.<locals>.load.<locals>.read(cursor: Any, dialect: str) -> Any", product,
      after, limit, [](Ref product, Ref after, Ref limit, Ref cursor, Ref dialect) {
    return read_evaluations(cursor, dialect, product, after, limit);
  });
  const Object found = repository.call("_run_contributor_read"_n, read);
  const Object records = make_list();
  // The records have to be made in the order of the rows, because history_record numbers their
  // sort keys as they are made.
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
  // Checked when the loader is made, not at its first use, since the word later becomes part of
  // table names. Making the loader reads nothing; that happens when the returned closure is
  // called.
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
