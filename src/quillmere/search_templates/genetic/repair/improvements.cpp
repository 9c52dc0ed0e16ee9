/*
 * Carries out the bookkeeping for one round of graph repairs, from the choice of sources to the
 * labels on the evaluated results. Near misses and the latest results are pooled by structure,
 * then derive_improvement_batch puts its sources in repair order and asks for new graphs source by
 * source. ImprovementBatch takes these in or refuses them, and its counts go back to the caller in
 * a dict. The set of evaluated keys belongs to the caller and grows in place, so a structure
 * accepted in one round is a duplicate in the next if the same set is passed again. Afterwards
 * annotate_candidate_results pairs results with improvements by position, so both must be in the
 * same order.
 */
#include "repair/repair.hpp"

#include "breeding/breeding.hpp"
#include "graphs.hpp"
#include "ranking.hpp"
#include "repair/gates.hpp"
#include "repair/peers.hpp"
#include "repair/priorities.hpp"
#include "repair/repaired_graphs.hpp"
#include "result.hpp"
#include "values.hpp"

using graph_data::add_key;
using graph_data::is_map;

namespace genetic {

namespace {

const Global search_ending_reasons{"_SEARCH_TERMINAL_IMPROVEMENT_REASONS"};
const Global exhausting_reasons{"_EXHAUSTED_NEAR_MISS_IMPROVEMENT_REASONS"};
const Global default_plan_limit{"DEFAULT_MAX_REACTION_PLANS_PER_SOURCE"};

}  // namespace

Function<bool(Ref)> improvement_terminal_ends_search{
    "_improvement_terminal_ends_search(reason)",
    [](Ref reason) { return search_ending_reasons.get().contains(reason); }};

Function<bool(Ref, Ref, Ref)> improvement_terminal_exhausts_near_misses{
    "_improvement_terminal_exhausts_near_misses(reason, generation_improvement_count=0, "
    "generation_round_count=0)",
    [](Ref reason, Ref improvements, Ref rounds) {
  // These two reasons exhaust the near misses only if the generation had at least one improvement
  // or round. With both counts at 0 the answer is false, whatever the set of reasons holds.
  const Object none = to_object(0);
  if (reason.equals("max_improvement_candidates"_n) || reason.equals("max_improvement_rounds"_n))
    return improvements.greater(none) || rounds.greater(none);
  return exhausting_reasons.get().contains(reason);
}};

Function<Object(Ref, Ref, Ref, Ref)> improvement_source_pool{
    "_improvement_source_pool(ctx, generation_results, current_round_results, batch_size)",
    [](Ref context, Ref generation_results, Ref round_results, Ref batch_size) {
  Object pool = make_list();
  const Object keys = make_set();
  const auto offer = [&](Ref results) {
    for (const Object& given : iterate(results)) {
      const Object result = with_expanded_reaction_failures(context, given);
      const Object graph = entry_of(result, "graph"_n);
      if (is_map(graph) && add_key(keys, structural_key(graph))) append(pool, result);
    }
  };
  // Near misses are offered before the round's own results, so where both have the same structure
  // the near miss is the one kept.
  offer(select_actionable_near_miss_parents(context, generation_results, batch_size));
  offer(round_results);
  return pool;
}};

namespace {

// With every gate that they failed, in the order in which they are to be repaired.
Object ordered_sources(Ref context, Ref results) {
  const Object sources = make_list();
  for (const Object& result : iterate(results))
    append(sources, with_expanded_reaction_failures(context, result));
  const Object keys = make_list();
  // The keys are taken from the expanded copies, because the repair priority depends on the
  // failures that a result lists.
  for (const Object& source : iterate(sources)) append(keys, reaction_repair_priority_key(source));
  Object ordered = make_list();
  for (const std::size_t place : lowest_first(keys)) append(ordered, sources.item(place));
  return ordered;
}

// None means no limit at all, while a limit that is unreadable, zero or negative gives way to the
// default: None stays unlimited, 0 becomes the default, 3 stays 3.
std::optional<long long> plan_limit(Ref given) {
  if (given.is_none()) return std::nullopt;
  const auto limit = if_readable([&] { return saturated(to_int(given)); });
  return limit && *limit > 0 ? *limit : to_integer(default_plan_limit.get());
}

// A limit of None is never reached; otherwise reaching it is enough, so 5 against 5 holds.
bool at_least(Ref number, Ref limit) { return !limit.is_none() && !number.less(limit); }

struct ImprovementBatch {
  const Object evaluated_keys;
  const Object graph_depth_limit;
  const Object candidate_limit;
  const std::optional<long long> limit_for_source;

  const Object improvements = make_list();
  long long eligible = 0;
  long long duplicates = 0;
  long long too_deep = 0;
  bool is_full = false;

  void add_from_source(Ref items) {
    long long accepted = 0;
    for (const Object& item : iterate(items)) {
      // Depth is checked before the key, so a graph that is too deep is not recorded as evaluated.
      if (!reaction_improvement_within_graph_max_depth(item, graph_depth_limit).truth()) {
        ++too_deep;
        continue;
      }
      const Object key = structural_key(item.item("graph"_n));
      if (evaluated_keys.contains(key)) {
        ++duplicates;
        continue;
      }
      // The batch counts as full only when one more new graph turns up without room for it. With a
      // limit of 2, two accepted graphs leave this false, and a third new one sets it. That third
      // graph is not added to the evaluated keys, so it can still be derived later.
      is_full = at_least(to_object(improvements.size()), candidate_limit);
      if (is_full) return;
      evaluated_keys.call("add"_n, key);
      append(improvements, item);
      // Only accepted graphs count towards the source's limit, not those refused above. An empty
      // limit equals no number, so the source is then read to its end.
      if (++accepted == limit_for_source) return;
    }
  }
};

}  // namespace

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref)> derive_improvement_batch{
    "_derive_improvement_batch(ctx, results, evaluated_keys, *, max_depth, remaining_candidates, "
    "max_plans_per_result=DEFAULT_MAX_REACTION_PLANS_PER_SOURCE)",
    [](Ref context, Ref results, Ref evaluated_keys, Ref max_depth, Ref remaining_candidates,
       Ref max_plans_per_result) {
  const std::optional<long long> limit_for_source = plan_limit(max_plans_per_result);
  const Object sources = ordered_sources(context, results);
  ImprovementBatch batch{evaluated_keys, context_max_depth(context), remaining_candidates,
                         limit_for_source};
  Peers peers{sources};

  for (const Object& source : iterate(sources)) {
    // Sources after this point are not counted as eligible either, so eligible_count covers only
    // the sources reached before the batch was full.
    if (batch.is_full) break;
    if (!has_reaction_failure(source)) continue;
    ++batch.eligible;
    // This limit is on the repairs behind a source, not on the depth of its graph. Under a
    // max_depth of 2, a source of depth 2 is skipped because its repairs would have depth 3. Both
    // kinds of refusal end up in depth_limited_count.
    if (at_least(improvement_depth(source), max_depth)) {
      ++batch.too_deep;
      continue;
    }
    const Object further_data =
        Peers::may_remember() ? peers.graphs_for(source) : reaction_peer_graphs(sources, source);
    // No max_plans is passed on here, since the limit for each source is applied while the batch
    // takes the graphs in.
    const Object items =
        derive_reaction_improvements(context, source, "extra_data_graphs"_k = further_data);
    if (items.truth()) batch.add_from_source(items);
  }
  return make_dict("improvements"_k = batch.improvements, "eligible_count"_k = batch.eligible,
                   "duplicate_count"_k = batch.duplicates, "depth_limited_count"_k = batch.too_deep,
                   "candidate_limit_reached"_k = batch.is_full);
}};

Function<void(Ref, Ref, Ref, Ref)> annotate_candidate_results{
    "_annotate_candidate_results(results, *, start_index, improvement_depth, improvements=None)",
    [](Ref results, Ref start_index, Ref depth, Ref improvements) {
  // Without improvements the count is 0, and results get only their index and the general depth.
  // The same holds for results beyond the last improvement.
  const Py_ssize_t count = improvements.truth() ? improvements.size() : 0;
  Py_ssize_t place = 0;
  for (const Object& result : iterate(results)) {
    const Object index = to_int(start_index);
    // With a start_index of 10, the third result gets index 12.
    result.set_item("candidate_index"_n, plus(index, place));
    result.set_item("improvement_depth"_n, to_int(depth));
    if (place < count) {
      const Object item = improvements.item(place);
      const Object source = item.item("source_result"_n);
      result.set_item("reaction_plan"_n, item.item("reaction_plan"_n));
      result.set_item("source_candidate_index"_n, source.item_or("candidate_index"_n, None));
      result.set_item("source_graph"_n, source.item_or("graph"_n, None));
      // Replaces the general depth set above with the one that belongs to this improvement.
      result.set_item("improvement_depth"_n, item.item("improvement_depth"_n));
      // The entry is written only for a repaired result that passes; the others get no false
      // value, so readers must allow for its absence.
      if (passes(result)) result.set_item("rescued"_n, true);
    }
    ++place;
  }
}};

Function<Object(Ref)> elapsed_candidate_seconds{"_elapsed_candidate_seconds(results)",
                                                [](Ref results) {
  const Object seconds = make_list();
  for (const Object& result : iterate(results))
    append(seconds, number(result.item_or("elapsed_simulation_seconds"_n, None)));
  // Python's sum starts from the integer 0, which is therefore the answer for no results.
  return import_from("builtins", "sum")(seconds);
}};

}  // namespace genetic
