/*
 * Derives improvements from a generation's results, evaluates them as one batch and compares them
 * with their sources, again and again, until a stop, a limit or a lack of progress ends the loop;
 * the answer names which it was. Each round sees the results of the rounds before it. The counts
 * in Generation bound the rounds of this generation, while those in Run add up over the whole
 * search.
 */
#include "run/improvement_rounds.hpp"

#include "repair/repair.hpp"
#include "search_run.hpp"

using search_run::is_set;

namespace genetic {

namespace {

bool any_repairable(Ref results) {
  for (const Object& result : iterate(results))
    if (has_reaction_failure(result)) return true;
  return false;
}

// Pairs by position, up to the shorter list, so the results have to stand in the order of the
// improvements they came from. One better result is enough for another round.
bool any_improved(Ref results, Ref improvements) {
  const Py_ssize_t pairs = std::min(results.size(), improvements.size());
  for (Py_ssize_t i = 0; i < pairs; ++i)
    if (is_improved_result({results.item(i), improvements.item(i).item("source_result"_n)}))
      return true;
  return false;
}

// Why a derivation has yielded no graph.
Object reason_of_none(Ref derivation, const Generation& generation, Ref stop_event) {
  // The first match wins: with both duplicates and depth-limited sources counted, the answer is
  // "duplicate".
  if (is_set(stop_event)) return "stopped"_n;
  if (derivation.item("duplicate_count"_n).truth()) return "duplicate"_n;
  if (derivation.item("depth_limited_count"_n).truth()) return "max_improvement_depth"_n;
  if (derivation.item("candidate_limit_reached"_n).truth()) return "max_improvement_candidates"_n;
  // Before the first round, eligible sources that yield nothing give None, since no improvement
  // has been tried yet.
  if (generation.round_count > 0 && derivation.item("eligible_count"_n).truth())
    return "no_improvement"_n;
  return None;
}

Evaluated evaluate_round(Run& run, Generation& generation, Ref improvements) {
  const Object graphs = make_list();
  for (const Object& improvement : iterate(improvements))
    append(graphs, improvement.item("graph"_n));
  Evaluated evaluated = evaluate(run, graphs);
  // Counted before the records are annotated, so those of the first round get depth 1, next to 0
  // for the batch itself. Their numbering starts at the results so far: after a batch of 20 it
  // goes on at 20, which is why the list is extended only further down.
  ++generation.round_count;
  ++run.improvement_round_count;
  annotate_candidate_results(
      {evaluated.results, generation.results.size(), generation.round_count, improvements});
  take_in(run, evaluated);
  // A batch that failed as a whole adds no simulation time here.
  if (!evaluated.error)
    run.elapsed_simulation_seconds += to_double(elapsed_candidate_seconds(evaluated.results));
  generation.improvement_count += evaluated.results.size();
  generation.results.call("extend"_n, evaluated.results);
  return evaluated;
}

}  // namespace

Object run_improvement_rounds(Run& run, Generation& generation, Object latest, Ref stop_event) {
  // A limit of None is never reached; a limit of 0 is reached at once, before any round.
  const auto is_reached = [&run](Ref setting, long long count) {
    const Object limit = run.config.attr(setting);
    return !limit.is_none() && count >= saturated(limit);
  };
  const auto no_round_left = [&] {
    return is_reached("_max_improvement_rounds"_n, generation.round_count);
  };
  const auto no_candidate_left = [&] {
    return is_reached("_max_improvement_candidates"_n, generation.improvement_count);
  };

  for (;;) {
    if (is_set(stop_event)) return "stopped"_n;
    const Object sources = improvement_source_pool(run.context, generation.results, latest,
                                                   run.config.attr("_batch_size"_n));
    // A limit is given as the reason only if it kept something repairable from its repair;
    // otherwise the rounds just end with None.
    if (no_round_left()) return any_repairable(sources) ? "max_improvement_rounds"_n : None;
    if (no_candidate_left()) return any_repairable(sources) ? "max_improvement_candidates"_n : None;

    const Object limit = run.config.attr("_max_improvement_candidates"_n);
    // With a limit of 10 and 7 improvements evaluated, this derivation may yield 3 more.
    const Object remaining = limit.is_none() ? limit : minus(limit, generation.improvement_count);
    const Object derivation =
        derive_improvement_batch(run.context, sources, run.seen_graph_keys,
                                 "max_depth"_k = run.config.attr("_max_improvement_depth"_n),
                                 "remaining_candidates"_k = remaining);
    // Added before the check for an empty list, so duplicates count even when they leave nothing
    // to evaluate.
    run.duplicate_graph_count += to_integer(derivation.item("duplicate_count"_n));
    const Object improvements = derivation.item("improvements"_n);
    if (!improvements.truth()) return reason_of_none(derivation, generation, stop_event);

    const Evaluated evaluated = evaluate_round(run, generation, improvements);
    // The records of the failed batch have already been taken in by evaluate_round; only the
    // reason is left to report.
    if (evaluated.error) return evaluated.error.attr_or("terminal_reason"_n, "worker_failed"_n);
    latest = evaluated.results;
    if (is_set(stop_event)) return "stopped"_n;
    // The derivation was cut short by the limit, so this round is the last even if it made
    // something better.
    if (derivation.item("candidate_limit_reached"_n).truth()) return "max_improvement_candidates"_n;
    if (!any_improved(latest, improvements)) return "no_improvement"_n;
    if (no_candidate_left() && any_repairable(latest)) return "max_improvement_candidates"_n;
    if (no_round_left() && any_repairable(latest)) return "max_improvement_rounds"_n;
  }
}

}  // namespace genetic
