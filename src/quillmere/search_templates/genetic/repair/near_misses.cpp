/*
 * Chooses failed results that are close enough to passing to be used as parents, and judges
 * whether a repaired result is better than its source. The selection expands the failures of each
 * result, drops those not worth repairing and repeated structures, and gives the rest a sort key.
 * The best result of each failure signature then goes ahead of the others, so that one common kind
 * of failure does not take up all the places before the limit cuts the list.
 */
#include "repair/near_misses.hpp"

#include "breeding/breeding.hpp"
#include "graphs.hpp"
#include "ranking.hpp"
#include "repair/failures.hpp"
#include "repair/gates.hpp"
#include "repair/priorities.hpp"
#include "repair/repair.hpp"
#include "result.hpp"
#include "values.hpp"

#include <algorithm>

using graph_data::add_key;
using graph_data::is_map;

namespace genetic {

namespace {

const Global default_diversity_weight{"DEFAULT_DIVERSITY_WEIGHT"};
const Global default_parsimony_weight{"DEFAULT_PARSIMONY_WEIGHT"};
const Global least_limit{"DEFAULT_MAX_ACTIONABLE_NEAR_MISS_PARENTS"};

long long limit_of(Ref batch_size) {
  // Four parents for each place in the batch, but never fewer than the default: a batch of 10 asks
  // for 40. An unreadable batch size counts as 0, which leaves the default.
  const auto wanted = if_readable([&] { return saturated(times(to_int(batch_size), 4)); });
  return std::max(wanted.value_or(0), to_integer(least_limit.get()));
}

// A signal that loses is worth something only when its opposite would gain enough.
bool is_worth_repairing(Ref result) {
  if (!is_map(result.item_or("graph"_n, None)) || !has_actionable_near_miss_failure(result).truth())
    return false;
  // This must come before the sign test below, which would turn down a losing signal whose
  // opposite is good enough.
  if (is_negative_sharpe_reaction_candidate(result)) return true;
  const double sharpe = to_double(number(result.item_or("sharpe"_n, None)));
  // Written as negated comparisons, so a NaN is let through, which a plain test for greater than
  // zero would refuse.
  return !(sharpe <= 0.0) && !(to_double(candidate_quality(result)) <= 0.0);
}

// The first result of each structure.
Object near_misses(Ref context, Ref results) {
  Object found = make_list();
  const Object keys = make_set();
  for (const Object& given : iterate(results)) {
    const Object result = with_expanded_reaction_failures(context, given);
    // The key is added only once the result has proved worth repairing, so a poor result does not
    // block a better one of the same structure further on.
    if (is_worth_repairing(result) && add_key(keys, structural_key(result.item("graph"_n))))
      append(found, result);
  }
  return found;
}

// The places of the best results, one for each set of failed gates that a repair can mend.
std::vector<std::size_t> best_of_each_signature(Ref results, Ref keys) {
  const Object places = make_dict();
  for (Py_ssize_t i = 0; i < results.size(); ++i) {
    const Object signature = failure_signature(results.item(i));
    // A signature without a repairable reason gets no place ahead of the others, but its results
    // may still fill the places that are left.
    if (!any_in(signature, repairable_reasons.get())) continue;
    const Object best = places.item_or(signature, None);
    // Only a strictly lower key replaces the best so far, so the earlier result wins a tie.
    if (best.is_none() || keys.item(i).less(keys.item(best))) places.set_item(signature, i);
  }
  const Object best = to_list(places.call("values"_n));
  const Object best_keys = make_list();
  for (const Object& place : iterate(best)) append(best_keys, keys.item(place));
  std::vector<std::size_t> sorted;
  // The sort gives positions within the list of best places, which have to be turned back into
  // places among the candidates.
  for (const std::size_t i : lowest_first(best_keys)) sorted.push_back(to_integer(best.item(i)));
  return sorted;
}

Object select(Ref context, Ref results, Ref batch_size) {
  const long long limit = limit_of(batch_size);
  const Object candidates = near_misses(context, results);
  const Object keys = make_list();
  for (const Object& result : iterate(candidates)) append(keys, actionable_near_miss_key(result));

  // If the keys rank the places 2, 0, 1, 3 and the best of the signatures are 2 and 3, the order
  // becomes 2, 3, 0, 1. A limit of 3 then drops place 1, although its key is better than that of
  // place 3.
  std::vector<std::size_t> places = best_of_each_signature(candidates, keys);
  const std::vector<std::size_t> best = places;
  for (const std::size_t place : lowest_first(keys))
    if (std::ranges::find(best, place) == best.end()) places.push_back(place);
  if (std::ssize(places) > limit) places.resize(limit);

  Object selected = make_list();
  for (const std::size_t place : places) append(selected, candidates.item(place));
  return selected;
}

}  // namespace

Function<bool(Ref, Ref)> is_improved_result{"_is_improved_result(result, source)",
                                            [](Ref result, Ref source) {
  // Passing where the source did not settles it at once. Otherwise the failure progress decides,
  // where lower is better, and quality counts only when neither progress key is ahead. An equal
  // quality is no improvement.
  if (passes(result) && !passes(source)) return true;
  const Object key = failure_progress_key(result);
  const Object source_key = failure_progress_key(source);
  if (key.less(source_key)) return true;
  if (key.greater(source_key)) return false;
  const Object quality = candidate_quality(result);
  return quality.greater(candidate_quality(source));
}};

Function<Object(Ref)> actionable_near_miss_key{"_actionable_near_miss_key(result)", [](Ref result) {
  const Object progress = failure_progress_key(result);
  const Object eliteness =
      candidate_eliteness({result, default_diversity_weight.get(), default_parsimony_weight.get()});
  const Object quality = candidate_quality(result);
  const Object depth = improvement_depth(result);
  // Eliteness and quality are negated so that higher values sort first. The last item is the
  // candidate index, which settles ties between results that are otherwise equal.
  return make_tuple({progress.item(0), progress.item(1), negated(eliteness), negated(quality),
                     depth, reaction_priority_key(result).item(2)});
}};

Function<Object(Ref, Ref, Ref)> select_actionable_near_miss_parents{
    "_select_actionable_near_miss_parents(ctx_or_results, results_or_batch_size, batch_size=None)",
    [](Ref context_or_results, Ref results_or_batch_size, Ref batch_size) {
  // In the short form the arguments stand one place further left, so the first holds the results
  // and the second the batch size, and the context is None.
  return batch_size.is_none() ? select(None, context_or_results, results_or_batch_size)
                              : select(context_or_results, results_or_batch_size, batch_size);
}};

}  // namespace genetic
