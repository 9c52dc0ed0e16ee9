/*
 * Drives the whole search as a loop over generations: each breeds a batch, drops structures seen
 * before, evaluates the rest, runs the improvement rounds and picks the parents of the next. They
 * share one Run, which carries the parents, the restart flag, the stagnation count and the totals.
 * A generation that returns false ends the loop, and the metrics are then recorded unless that has
 * been done.
 */
#include "run/run.hpp"

#include "breeding/breeding.hpp"
#include "evaluation/evaluation.hpp"
#include "repair/repair.hpp"
#include "result.hpp"
#include "run/improvement_rounds.hpp"
#include "run/state.hpp"
#include "search_run.hpp"

using search_run::is_set;

namespace genetic {

namespace {

// Looked up both at the start and at the end of a generation, so an event that the context has
// been given meanwhile is the one that counts.
Object current_stop_event(const Run& run) { return run.context.attr_or("_stop_event"_n, None); }

// Rests for a moment, unless the search is to stop; false then.
bool pause_briefly(Ref stop_event) {
  // The wait on the event gives true as soon as it is set, so a stop cuts the pause short.
  const Object moment = to_object(0.01);
  if (!stop_event.is_none()) return !stop_event.call("wait"_n, moment).truth();
  bound("time"_n).call("sleep"_n, moment);
  return true;
}

// After too many generations without progress the next one starts afresh, and so does the count.
bool is_stuck(Run& run) {
  // With a threshold of 3, the third stagnant generation in a row gives true and sets the count
  // back to 0.
  if (run.stagnant_batches < saturated(run.config.attr("_restart_threshold"_n))) return false;
  run.stagnant_batches = 0;
  return true;
}

Object passing(Ref results) {
  Object found = make_list();
  for (const Object& result : iterate(results))
    if (passes(result)) append(found, result);
  return found;
}

// Null for an empty list; choose_parents asks only when something has passed.
Object highest_score(const Run& run, Ref results) {
  Object highest;
  for (const Object& result : iterate(results)) {
    const Object score = candidate_eliteness(
        {result, run.config.attr("_diversity_weight"_n), run.config.attr("_parsimony_weight"_n)});
    if (!highest || score.greater(highest)) highest = score;
  }
  return highest;
}

// The next generation descends from what passed, or else from what nearly did.
void choose_parents(Run& run, const Generation& generation, Ref terminal_reason) {
  const Object passed = passing(generation.results);
  if (passed.size() > 0) {
    // Only a strictly higher score is progress: after a best of 1.2, another 1.2 raises the
    // stagnation count, while 1.3 clears it.
    const Object score = highest_score(run, passed);
    const bool is_progress = !run.best_score || score.greater(run.best_score);
    if (is_progress) run.best_score = score;
    run.stagnant_batches = is_progress ? 0 : run.stagnant_batches + 1;
    // Asked once and kept, because is_stuck clears the count and would deny it the second time.
    const bool starts_afresh = is_stuck(run);
    if (starts_afresh) run.force_restart = true;
    run.prior_results = starts_afresh ? make_list() : passed;
    return;
  }

  const Object parents = select_actionable_near_miss_parents(run.context, generation.results,
                                                             run.config.attr("_batch_size"_n));
  // Near misses become parents only if the way the rounds ended does not rule them out. They clear
  // the stagnation count although nothing has passed.
  if (parents.truth() &&
      !improvement_terminal_exhausts_near_misses(
          {terminal_reason, generation.improvement_count, generation.round_count})) {
    run.prior_results = parents;
    run.force_restart = false;
    run.stagnant_batches = 0;
  } else {
    run.prior_results = make_list();
    ++run.stagnant_batches;
    run.force_restart = is_stuck(run);
  }
}

// Whether the search goes on after it.
bool run_generation(Run& run) {
  const Object stop_event = current_stop_event(run);
  if (is_set(stop_event)) return false;

  // The exchange uses up the restart flag, so a forced restart applies to one batch; the branches
  // below set it again where needed.
  const Object batch =
      candidate_batch(run.context, run.config, to_object(run.batch_index), run.prior_results,
                      "force_restart"_k = std::exchange(run.force_restart, false));
  // An empty batch does not end the search: the next generation tries again from nothing.
  if (!batch.truth()) {
    run.force_restart = true;
    return pause_briefly(stop_event);
  }
  const Object unique = run_deduplicated_batch(run.context, run.config, batch, run.seen_graph_keys);
  const Object graphs = unique.item("graphs"_n);
  run.duplicate_graph_count += to_integer(unique.item("duplicate_count"_n));
  if (!graphs.truth()) {
    run.force_restart = true;
    // Leaves without recording, so that the closing call in run_genetic_search reports "stopped"
    // and not "duplicate".
    if (is_set(stop_event)) return false;
    // Until a first graph has been evaluated, a batch of nothing but duplicates leads to another
    // try; later it ends the search.
    if (run.candidate_count == 0) return pause_briefly(stop_event);
    record_run_metrics(run, "duplicate"_n);
    return false;
  }

  const Evaluated evaluated = evaluate(run, graphs);
  if (evaluated.error) run.force_restart = true;
  // Comes before take_in, so the records are stored with their index and depth.
  annotate_candidate_results(evaluated.results, "start_index"_k = 0, "improvement_depth"_k = 0);
  take_in(run, evaluated);
  run.elapsed_simulation_seconds += to_double(elapsed_candidate_seconds(evaluated.results));
  if (is_set(stop_event)) return false;

  Generation generation{.results = to_list(evaluated.results)};
  Object terminal_reason = run_improvement_rounds(run, generation, evaluated.results, stop_event);
  // The records have each been through keep in take_in; the whole generation goes through it once
  // more after its rounds.
  keep(run, generation.results);
  choose_parents(run, generation, terminal_reason);

  const Object stop_event_now = current_stop_event(run);
  // A stop outranks whatever reason the rounds gave.
  if (is_set(stop_event_now)) terminal_reason = "stopped"_n;
  if (improvement_terminal_ends_search(terminal_reason)) {
    record_run_metrics(run, terminal_reason);
    return false;
  }
  return pause_briefly(stop_event_now);
}

}  // namespace

Function<void(Ref, Ref)> run_genetic_search{"_run_genetic_search(ctx, config)",
                                            [](Ref context, Ref config) {
  Run run{.context = context,
          .config = config,
          .process_count = parallel_evaluation_workers(context, config.attr("_batch_size"_n))};
  while (run_generation(run)) ++run.batch_index;
  // Generations that end on a stop leave the recording to this line; the flag keeps a run from
  // being reported twice.
  if (!run.metrics_recorded) record_run_metrics(run, "stopped"_n);
}};

}  // namespace genetic
