/*
 * Scores prior results and picks the parents to breed from. diverse_parent_pool keeps the best
 * result of each structure, ranks these by eliteness and takes the top one. With a positive
 * diversity weight the others follow one at a time, each chosen by its score beside the parents
 * already in the pool, so that a near copy of a chosen parent falls behind. Places still open
 * after that are filled by rank.
 */
#include "breeding/parents.hpp"

#include "breeding/breeding.hpp"
#include "graphs.hpp"
#include "ranking.hpp"
#include "values.hpp"

#include <algorithm>
#include <cmath>

namespace genetic {

namespace {

const Global score_candidate{"score_candidate"};

}  // namespace

// The result is scored on its own: no siblings are named, and the only correlation passed on is
// the one stored with it, or None.
Object score(Ref result, Ref diversity_weight, Ref parsimony_weight) {
  return score_candidate({result, "sibling_correlations"_k = make_tuple(),
                          "pool_correlation"_k = result.item_or("correlation"_n, None),
                          "diversity_weight"_k = diversity_weight,
                          "parsimony_weight"_k = parsimony_weight});
}

Function<Object(Ref, Ref, Ref)> candidate_eliteness{
    "_candidate_eliteness(candidate, diversity_weight, parsimony_weight)", score};

long long rounded_share(Py_ssize_t count, Ref fraction) {
  const Object share = times(count, fraction);
  // The host rounds halves to the even number: a quarter of 10 is 2.5 and gives 2, a quarter of 14
  // is 3.5 and gives 4.
  return saturated(import_from("builtins", "round")(share));
}

Function<Object(Ref)> graph_node_names{"_graph_node_names(graph)", [](Ref graph) {
  return names_in(graph, [](Ref) { return true; });
}};

Function<double(Ref, Ref)> graph_similarity{"_graph_similarity(left, right)",
                                            [](Ref left, Ref right) {
  const Object names = graph_node_names(left);
  return share_in_common(names, graph_node_names(right));
}};

Function<double(Ref, Ref)> selected_redundancy{"_selected_redundancy(candidate, selected)",
                                               [](Ref candidate, Ref selected) {
  const Object graph = candidate.item_or("graph"_n, None);
  const Object correlation = optional_correlation(candidate.item_or("correlation"_n, None));
  if (correlation.is_none())
    raise(PyExc_ValueError, "candidate correlation is required for parent selection");
  // The largest overlap counts, not the sum. With nothing selected yet, the result's own
  // correlation, regardless of its sign, is all there is.
  double redundancy = std::fabs(to_double(correlation));
  for (const Object& parent : iterate(selected))
    redundancy = std::max(redundancy, graph_similarity(graph, parent.item_or("graph"_n, None)));
  return redundancy;
}};

Function<Object(Ref, Ref, Ref, Ref)> diversity_adjusted_parent_score{
    "_diversity_adjusted_parent_score(candidate, selected, diversity_weight, parsimony_weight)",
    [](Ref candidate, Ref selected, Ref diversity_weight, Ref parsimony_weight) {
  // Scored with a diversity weight of zero, since diversity is charged separately below and would
  // otherwise count twice.
  const Object base = candidate_eliteness(candidate, to_object(0.0), parsimony_weight);
  const double weight = to_double(diversity_weight);
  if (weight <= 0.0) return base;
  // A correlation of -0.4 and a closest similarity of 0.6 give a redundancy of 0.6; with a weight
  // of 0.5 the penalty is 0.6 * 5 * 0.5 = 1.5.
  const double penalty = selected_redundancy(candidate, selected) * 5.0 * weight;
  return minus(base, penalty);
}};

namespace {

bool holds(Ref list, Ref object) {  // itself, not an equal one
  for (const Object& item : iterate(list))
    if (item.is(object)) return true;
  return false;
}

struct Weights {
  Ref diversity;
  Ref parsimony;
};

struct Contender {
  Object result;
  Object eliteness;
  Object score{};  // beside the parents chosen so far
};

// The best result of each structure, in the order in which the structures first appear.
std::vector<Contender> best_of_each_structure(Ref results, Weights weights) {
  std::vector<Contender> best;
  const Object places = make_dict();
  for (const Object& result : iterate(results)) {
    const Object graph = result.item_or("graph"_n, None);
    if (graph.is_none()) continue;
    // A new structure is given the next free place, which equals best.size(); a known one returns
    // the place it already has. The test below tells the two apart by that.
    const Object place = places.call("setdefault"_n, structural_key(graph), best.size());
    Contender contender{result, candidate_eliteness(result, weights.diversity, weights.parsimony)};
    if (const std::size_t known = to_integer(place); known == best.size())
      best.push_back(std::move(contender));
    else if (contender.eliteness.greater(best[known].eliteness))
      best[known] = std::move(contender);
  }
  return best;
}

// What a result is worth beside the parents chosen so far, of which only the latest is new to it:
// each can only take away from its score.
Object score_beside(Ref chosen, Contender& contender, Weights weights) {
  const auto score = [&](Ref parents) {
    return diversity_adjusted_parent_score(contender.result, parents, weights.diversity,
                                           weights.parsimony);
  };
  // The shortcut relies on the formula above, where redundancy is a maximum and the penalty grows
  // with it. The lowest score beside single parents is then the score beside them all. Where
  // all_own does not vouch for both functions, the whole pool is scored anew.
  if (!all_own(diversity_adjusted_parent_score, selected_redundancy)) return score(chosen);
  const Object beside_latest = score(make_tuple(chosen.item(chosen.size() - 1)));
  // A contender without a score has not been compared yet, so the first comparison is taken as it
  // is. From then on the score can only fall; skipping a round for a contender would miss the
  // parent added in it.
  if (!contender.score || beside_latest.less(contender.score)) contender.score = beside_latest;
  return contender.score;
}

std::size_t best_beside(Ref chosen, std::vector<Contender>& contenders, Weights weights) {
  std::size_t best = 0;
  Object best_key;
  for (std::size_t i = 0; i < contenders.size(); ++i) {
    const Object score = score_beside(chosen, contenders[i], weights);
    // Equal scores are settled by eliteness, and if that is equal too, the earlier contender
    // stays.
    const Object key = make_tuple(score, contenders[i].eliteness);
    if (best_key && !key.greater(best_key)) continue;
    best = i;
    best_key = key;
  }
  return best;
}

}  // namespace

Function<Object(Ref, Ref, Ref, Ref, Ref)> diverse_parent_pool{
    "_diverse_parent_pool(prior, rng=None, elite_fraction=DEFAULT_ELITE_FRACTION, "
    "diversity_weight=DEFAULT_DIVERSITY_WEIGHT, parsimony_weight=DEFAULT_PARSIMONY_WEIGHT)",
    [](Ref prior, Ref, Ref elite_fraction, Ref diversity_weight, Ref parsimony_weight) {
  const Weights weights{diversity_weight, parsimony_weight};
  Object pool = make_list();
  if (prior.is_none()) return pool;
  const std::vector<Contender> unique = best_of_each_structure(prior, weights);
  if (unique.empty()) return pool;

  const Object scores = make_list();
  for (const Contender& contender : unique) append(scores, contender.eliteness);
  std::vector<Contender> ranked;
  for (const std::size_t place : highest_first(scores)) ranked.push_back(unique[place]);
  const long long count = std::ssize(ranked);
  // At least three parents are wanted, or all if there are fewer: 40 structures at 0.05 give 2,
  // raised to 3. A fraction above 1 is held to the number of structures.
  const long long wanted =
      std::clamp(rounded_share(count, elite_fraction), std::min(count, 3LL), count);

  if (!(to_double(diversity_weight) <= 0.0)) {
    const Object first = ranked.front().result;
    append(pool, first);
    std::vector<Contender> contenders;
    // A result equal to the first one does not compete, but it may still fill an open place below,
    // where only identity counts.
    for (std::size_t i = 1; i < ranked.size(); ++i)
      if (!ranked[i].result.equals(first)) contenders.push_back(ranked[i]);
    while (pool.size() < wanted && !contenders.empty()) {
      const std::size_t best = best_beside(pool, contenders, weights);
      append(pool, contenders[best].result);
      contenders.erase(contenders.begin() + best);
    }
  }
  // Without a positive diversity weight the pool is still empty here and is simply the top of the
  // ranking.
  for (const Contender& contender : ranked) {
    if (pool.size() >= wanted) break;
    if (!holds(pool, contender.result)) append(pool, contender.result);
  }
  return pool;
}};

}  // namespace genetic
