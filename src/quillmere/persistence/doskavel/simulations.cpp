// Simulations: one event each, of its state while it has not finished, else of its end.

#include "history.hpp"
#include "row_values.hpp"

#include <algorithm>

namespace doskavel {
namespace {

// The order of the columns matters: record_of reads a row that knows no names by position, from 0
// for sims.id to 15 for library_version, so a column put in between shifts those after it. A
// simulation without its instance or author drops out through the joins.
constexpr char selection[] =
    "SELECT sims.id, sims.graph_json, sims.era_number, sims.market_id, sims.signal_pool_name, "
    "sims.named_universe, sims.frequency, sims.resolved_context_json, sims.status, "
    "sims.created_at, sims.completed_at, sims.eval_id, sims.stats_json, instances.instance_key, "
    "authors.wallet_address, instances.library_version FROM sims "
    "JOIN instances ON instances.id = sims.instance_id "
    "JOIN authors ON authors.id = sims.author_id";

// Looked up once for each load and shared by all its rows.
struct SimulationSources {
  Object context = capture_source("ContributorSourceContext");
  Object summary = capture_source("_project_summary_statistics");
  Object lifecycle = capture_source("prepare_simulation_lifecycle");
  Object terminal = capture_source("prepare_simulation_terminal");
  Object utc = capture_source("utc_from_epoch");
};

// What a stored status means for a simulation that has ended; null for one that has not.
Object terminal_status(Ref status) {
  // Two spellings of one ending are brought to a single word.
  if (is_text(status, "complete") || is_text(status, "completed")) return "completed"_n;
  if (is_text(status, "error") || is_text(status, "failed")) return "failed"_n;
  if (is_text(status, "cancelled")) return "cancelled"_n;
  return {};
}

Object lifecycle_state(Ref status) {
  const bool known =
      is_text(status, "created") || is_text(status, "queued") || is_text(status, "running");
  // record_of asks this only for statuses that are not terminal. One it does not know, say paused,
  // is reported as queued.
  return known ? status : "queued"_n;
}

Object record_of(const SimulationSources& sources, Ref row) {
  const Object id = to_text(row_get(row, "id"_n, 0));
  // The graph and the config below must hold objects: a null or malformed one raises ValueError
  // and fails the whole load.
  const Object graph = json_object(row_get(row, "graph_json"_n, 1));
  const Object config = json_object(row_get(row, "resolved_context_json"_n, 7));
  const Object status = to_text(row_get(row, "status"_n, 8));
  const double created = to_double(row_get(row, "created_at"_n, 9));
  const Object completed = row_get(row, "completed_at"_n, 10);

  const Object end = terminal_status(status);
  // A simulation that ended without a stored time is dated by its creation; one still open is too,
  // even if completed_at is set. Created at 100 and completed at 160, an ended one occurs at 160.
  const double occurred = end && !completed.is_none() ? to_double(completed) : created;
  const Object occurred_at_utc = sources.utc(occurred);

  const Object context = source_context(
      sources.context, {row_get(row, "wallet_address"_n, 14), row_get(row, "instance_key"_n, 13),
                        row_get(row, "library_version"_n, 15)});
  const Object common = make_dict({"context"_k = context, "simulation_id"_k = id, "graph"_k = graph,
                                   "resolved_config"_k = config,
                                   "era_number"_k = to_int(row_get(row, "era_number"_n, 2)),
                                   "market_id"_k = row_get(row, "market_id"_n, 3),
                                   "evaluation_id"_k = row_get(row, "eval_id"_n, 11)});
  // The details go in as keyword arguments, and the one event returned is wrapped in a tuple, the
  // form that prepared_events has.
  const auto record = [&](Ref prepare, Ref details) {
    return history_record(id, occurred_at_utc, make_tuple(prepare.apply(make_tuple(), details)));
  };

  if (!end)
    return record(sources.lifecycle,
                  copy_with(common, {"lifecycle_state"_k = lifecycle_state(status),
                                     "changed_at_utc"_k = occurred_at_utc,
                                     "pool_name"_k = row_get(row, "signal_pool_name"_n, 4),
                                     "named_universe"_k = row_get(row, "named_universe"_n, 5),
                                     "frequency"_k = row_get(row, "frequency"_n, 6),
                                     "failure_classification"_k = None}));

  // Unlike the graph, statistics may be null, and the summary is then made from None.
  const Object statistics = nullable_json_object(row_get(row, "stats_json"_n, 12));
  // Created at 100 and completed at 160 gives 60 seconds elapsed; it is 0 when completion lies
  // before creation or was not stored. The selection has no column for a cause of failure, so
  // failed and cancelled are both classed as unknown.
  return record(
      sources.terminal,
      copy_with(common, "completed_at_utc"_k = occurred_at_utc, "terminal_status"_k = end,
                "elapsed_seconds"_k = std::max(0.0, occurred - created),
                "summary_statistics"_k = sources.summary(statistics),
                "failure_classification"_k = is_text(end, "completed") ? None : "unknown"_n));
}

Object load(Ref repository, Ref after, Ref limit) {
  const SimulationSources sources;
  // Only the query runs inside the repository's read; the rows are decoded after it has returned.
  const Object read = make_closure(
      "_simulation_loader.<locals>.load.<locals>.read(cursor: Any, dialect: str) -> Any", after,
      limit, [](Ref after, Ref limit, Ref cursor, Ref dialect) {
    return read_page(cursor, dialect, selection, "sims.id", after, limit);
  });
  const Object rows = repository.call("_run_contributor_read"_n, read);
  const Object records = make_list();
  for (const Object& row : iterate(rows)) append(records, record_of(sources, row));
  return records;
}

}  // namespace

Function<Object(Ref)> simulation_loader{
    "_simulation_loader(repository: object) "
    "-> Callable[[str | None, int], list[ContributorBackfillRecord]]",
    [](Ref repository) {
  // Binds the repository, which leaves the two arguments with which run_batch calls load_records.
  return make_closure(
      "_simulation_loader.<locals>.load(after: str | None, limit: int) "
      "-> list[ContributorBackfillRecord]",
      repository,
      [](Ref repository, Ref after, Ref limit) { return load(repository, after, limit); });
}};

}  // namespace doskavel
