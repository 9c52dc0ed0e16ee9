/*
 * Builds the submission payload of a passing candidate or brings an existing one up to date.
 * ensure_candidate_submission_payload leads: it patches the payload kept in the candidate, or has
 * build_payload make one from the candidate and the context and stores it there. On request it
 * then has the pool metrics measured again, which can turn the candidate down. The candidate and
 * its payload are changed in place, so repeated calls work on the same payload.
 */
#include "evaluation/payload.hpp"

#include "evaluation/pool_gates.hpp"
#include "evaluation/run_context.hpp"
#include "evaluation/timing.hpp"
#include "graph.hpp"
#include "graphs.hpp"
#include "result.hpp"
#include "values.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

// The stats as the engine prepares them for submission, or null.
Object engine_stats_payload(Ref context, Ref stats) {
  // Null covers three cases: the engine has no such function, the call fails, or its first item is
  // not a map. The caller then builds the stats by hand.
  const Object build = engine.get().attr_or("_submitted_stats_payload_from_backtest"_n, None);
  if (!is_callable(build)) return {};
  const auto answer =
      if_it_works([&] { return unpacked<2>(build(stats, context_era_config(context))); });
  return answer && is_map((*answer)[0]) ? (*answer)[0] : Object{};
}

Object build_payload(Ref context, Ref candidate, Ref timing) {
  const auto read = [candidate](Ref key) { return candidate.item_or(key, None); };
  const Object eval_id = candidate_eval_id(candidate);
  const Object stats = candidate_stats_payload(context, candidate);
  Object payload = make_dict(
      {"eval_id"_k = eval_id, "submission_type"_k = "signal", "graph"_k = read("graph"_n),
       "named_universe"_k = context.attr_or("_named_universe"_n, ""_n),
       "signal_pool_name"_k = context.attr_or("_signal_pool_name"_n, None), "is_stats"_k = stats,
       "metaparameters"_k = context.attr_or("_metaparameters"_n, make_dict()),
       "search_state"_k = make_dict(),
       "expression_elapsed_seconds"_k = read("elapsed_simulation_seconds"_n),
       "backtest_timing"_k = timing});
  // Run before and after the manifest step. The first run can use what the context knows; the
  // second can also pick up the client_manifest keys. An id found the first time is kept, because
  // the payload's own entry is looked up first.
  ensure_payload_market_era(payload, context);
  engine.get().call("_annotate_submission_client_manifest"_n, payload,
                    context.attr_or("_sync_mgr"_n, None));
  ensure_payload_market_era(payload, context);  // the manifest may know them
  const Object owner = context.attr_or("_submission_owner"_n, None);
  if (!owner.is_none()) payload.set_item("_submission_owner"_n, owner);
  return payload;
}

}  // namespace

Function<Object(Ref, Ref)> candidate_stats_payload{"_candidate_stats_payload(ctx, candidate)",
                                                   [](Ref context, Ref candidate) {
  const Object stats = candidate.item_or("stats"_n, None);
  if (Object prepared = engine_stats_payload(context, stats)) return prepared;

  // Without the engine's version, a missing figure counts as 0.0 and a missing quality_score takes
  // the sharpe: a sharpe of 1.2 alone gives quality_score 1.2 and returns 0.0. A missing
  // correlation is left out instead, as 0.0 would read like a measured value.
  const Object zero = to_object(0.0);
  Object payload = make_dict();
  for (const Ref name : {"sharpe"_n, "returns"_n, "turnover"_n, "drawdown"_n})
    payload.set_item(name, to_double(stats.attr_or(name, zero)));
  const Object sharpe = stats.attr_or("sharpe"_n, zero);
  payload.set_item("quality_score"_n, to_double(stats.attr_or("quality_score"_n, sharpe)));
  const Object correlation = optional_correlation(stats.attr_or("correlation"_n, None));
  if (!correlation.is_none()) payload.set_item("correlation"_n, correlation);
  return payload;
}};

Function<Object(Ref, Ref)> ensure_payload_market_era{"_ensure_payload_market_era(payload, ctx)",
                                                     [](Ref payload, Ref context) {
  // The payload's own value wins, then the context's, then the manifest's. A value that
  // positive_int_or_none turns into None counts as missing, and the search goes on.
  const auto find = [&](Ref key, const Function<Object(Ref)>& from_context, Ref manifest_key) {
    Object found = positive_int_or_none(payload.item_or(key, None));
    if (found.is_none()) found = from_context(context);
    if (found.is_none()) found = positive_int_or_none(payload.item_or(manifest_key, None));
    return found;
  };
  const Object market = find("market_id"_n, context_market_id, "client_manifest_market_id"_n);
  const Object era = find("era_number"_n, context_era_number, "client_manifest_era_number"_n);
  // When nothing was found, the entry is left as it was rather than overwritten with None.
  if (!market.is_none()) payload.set_item("market_id"_n, market);
  if (!era.is_none()) payload.set_item("era_number"_n, era);
  return Object{payload};
}};

// Returns None for a candidate that does not pass, either at the start or after the refresh. One
// whose metrics are merely pending still passes, so its payload is returned with the pending
// reason in it.
Function<Object(Ref, Ref, bool)> ensure_candidate_submission_payload{
    "_ensure_candidate_submission_payload(ctx, candidate, *, refresh_pool_metrics=False)",
    [](Ref context, Ref candidate, bool refresh_pool_metrics) -> Object {
  if (!passes(candidate)) return None;
  // Worked out on each call and written to both the candidate and the payload, so the two agree
  // even when the payload is an old one.
  const Object timing = candidate_backtest_timing_payload(context, candidate);
  candidate.set_item("backtest_timing"_n, timing);

  const Object attempt_id = candidate.item_or("source_attempt_id"_n, None);
  const auto name_attempt = [&](Ref payload) {
    if (!attempt_id.is_none()) payload.set_item("_source_attempt_id"_n, attempt_id);
  };
  Object payload = candidate.item_or("submission_payload"_n, None);
  if (is_map(payload)) {
    const Object eval_id = candidate.item_or("eval_id"_n, None);
    // The candidate's id fills a gap but does not replace an id that the payload already has.
    if (payload.item_or("eval_id"_n, None).is_none() && !eval_id.is_none())
      payload.set_item("eval_id"_n, eval_id);
    name_attempt(payload);
    ensure_payload_market_era(payload, context);
    payload.set_item("backtest_timing"_n, timing);
  } else {
    payload = build_payload(context, candidate, timing);
    name_attempt(payload);
    // Storing it here makes the next call take the patching branch above.
    candidate.set_item("submission_payload"_n, payload);
  }

  if (refresh_pool_metrics) {
    refresh_candidate_submission_pool_metrics(context, candidate, payload);
    // The refresh may have blocked the candidate and cleared its "passes" entry, so the check at
    // the top no longer holds. The payload stays in the candidate, but the caller must not get it.
    if (!passes(candidate)) return None;
  }
  return payload;
}};

// Falls back from the given id to the index and then to the graph: index 7 gives
// "genetic-candidate-7". Without an index, the first 16 hex digits of the SHA-256 of the canonical
// graph string are used, so equal canonical strings get equal ids.
Function<Object(Ref)> candidate_eval_id{"_candidate_eval_id(candidate)", [](Ref candidate) {
  const Object eval_id = candidate.item_or("eval_id"_n, None);
  if (!eval_id.is_none()) return eval_id;
  const Object index = candidate.item_or("candidate_index"_n, None);
  if (!index.is_none()) return text("genetic-candidate-", index);
  const Object graph = canonical_graph_string(candidate.item_or("graph"_n, None));
  const Object digest =
      bound("_hashlib"_n).call("sha256"_n, graph.call("encode"_n)).call("hexdigest"_n);
  return text("genetic-graph-", utf8(digest).substr(0, 16));
}};

Function<Object(Ref)> candidate_rejection_reason{"_candidate_rejection_reason(candidate)",
                                                 [](Ref candidate) -> Object {
  const Object failures = candidate.item_or("failures"_n, None);
  if (!is_map(failures)) return None;
  // Dictionaries keep insertion order, so this is the key that was added first. The loop ends at
  // once, and an empty map falls through to None.
  for (const Object& reason : iterate(failures)) return reason;
  return None;
}};

}  // namespace genetic
