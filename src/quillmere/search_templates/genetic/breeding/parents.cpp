#include "breeding/parents.hpp"

#include "graphs.hpp"
#include "name_sets.hpp"
#include "ranking.hpp"
#include "values.hpp"

#include <algorithm>
#include <cmath>

using namespace host;
using graph_data::is_map;

namespace genetic {

namespace {

const Global score_candidate{"score_candidate"};

// Calls visit(name) for every name of a node.
template <class Visit>
void visit_node_names(Ref graph, const Visit& visit) {
  const RecursionGuard guard;
  if (is_map(graph)) {
    const Object name = graph.item_or("node"_n, None);
    if (is_filled_text(name)) visit(name);
    for (const Object& child : iterate(graph_data::children(graph))) visit_node_names(child, visit);
  } else if (is_list_or_tuple(graph)) {
    for (const Object& item : iterate(graph)) visit_node_names(item, visit);
  }
}

double correlation_with_pool(Ref result) {
  const Object correlation = optional_correlation(result.item_or("correlation"_n, None));
  if (correlation.is_none())
    raise(PyExc_ValueError, "candidate correlation is required for parent selection");
  return std::fabs(to_double(correlation));
}

Object less_redundancy(Ref score, double redundancy, double diversity_weight) {
  const double penalty = redundancy * 5.0 * diversity_weight;
  if (PyFloat_CheckExact(score.get())) return to_object(to_double(score) - penalty);
  return Object::take(PyNumber_Subtract(score.get(), to_object(penalty).get()));
}

}  // namespace

Object score(Ref result, Ref diversity_weight, Ref parsimony_weight) {
  return score_candidate(result, "sibling_correlations"_k = make_tuple(),
                         "pool_correlation"_k = result.item_or("correlation"_n, None),
                         "diversity_weight"_k = diversity_weight,
                         "parsimony_weight"_k = parsimony_weight);
}

Function<Object(Ref, Ref, Ref)> candidate_eliteness{
    "_candidate_eliteness(candidate, diversity_weight, parsimony_weight)", score};

long long rounded_share(Py_ssize_t count, Ref fraction) {
  const Object share = Object::take(PyNumber_Multiply(to_object(count).get(), fraction.get()));
  return saturated(import_from("builtins", "round")(share));
}

Function<Object(Ref)> graph_node_names{"_graph_node_names(graph)", [](Ref graph) {
  Object names = make_set();
  visit_node_names(graph, [&](Ref name) { insert(names, name); });
  return names;
}};

Function<double(Ref, Ref)> graph_similarity{"_graph_similarity(left, right)",
                                            [](Ref left, Ref right) {
  const Object left_names = graph_node_names(left);
  const Object right_names = graph_node_names(right);
  const Object common = Object::take(PyNumber_And(left_names.get(), right_names.get()));
  return overlap(common.size(), left_names.size(), right_names.size());
}};

Function<double(Ref, Ref)> selected_redundancy{"_selected_redundancy(candidate, selected)",
                                               [](Ref candidate, Ref selected) {
  const Object graph = candidate.item_or("graph"_n, None);
  double redundancy = correlation_with_pool(candidate);
  for (const Object& parent : iterate(selected))
    redundancy = std::max(redundancy, graph_similarity(graph, parent.item_or("graph"_n, None)));
  return redundancy;
}};

Function<Object(Ref, Ref, Ref, Ref)> diversity_adjusted_parent_score{
    "_diversity_adjusted_parent_score(candidate, selected, diversity_weight, parsimony_weight)",
    [](Ref candidate, Ref selected, Ref diversity_weight, Ref parsimony_weight) {
  const Object base = candidate_eliteness(candidate, to_object(0.0), parsimony_weight);
  const double weight = to_double(diversity_weight);
  if (weight <= 0.0) return base;
  return less_redundancy(base, selected_redundancy(candidate, selected), weight);
}};

namespace {

bool holds(Ref list, Ref object) {  // itself, not an equal one
  for (const Object& item : iterate(list))
    if (item.is(object)) return true;
  return false;
}

// (a, b) > (c, d), in most cases decided by a and c.
bool is_ahead(Ref a, Ref b, Ref c, Ref d) {
  if (PyFloat_CheckExact(a.get()) && PyFloat_CheckExact(c.get())) {
    const double left = PyFloat_AS_DOUBLE(a.get());
    const double right = PyFloat_AS_DOUBLE(c.get());
    if (left < right || left > right) return left > right;
  }
  return make_tuple(a, b).greater(make_tuple(c, d));
}

struct Weights {
  Ref diversity;
  Ref parsimony;
};

struct Contender {
  Object result;
  Object eliteness{};

  // Filled when it is first compared with a parent.
  Object base_score{};
  double redundancy = 0.0;  // against the parents chosen so far
  std::optional<NameSet> names{};
};

Object eliteness(Contender& contender, Weights weights) {
  if (!contender.eliteness)
    contender.eliteness =
        candidate_eliteness(contender.result, weights.diversity, weights.parsimony);
  return contender.eliteness;
}

// The best result of each structure, in the order in which the structures first appear.
std::vector<Contender> best_of_each_structure(Ref prior, Weights weights) {
  std::vector<Contender> unique;
  const Object places = make_dict();
  for (const Object& result : iterate(prior)) {
    const Object graph = result.item_or("graph"_n, None);
    if (graph.is_none()) continue;
    const Object key = structural_key(graph);
    const Object place = places.item_or(key, None);
    Contender contender{result};
    if (place.is_none()) {
      places.set_item(key, unique.size());
      unique.push_back(std::move(contender));
    } else if (Contender& known = unique[to_integer(place)];
               eliteness(contender, weights).greater(eliteness(known, weights))) {
      known = std::move(contender);
    }
  }
  return unique;
}

// Chooses parents one by one: each time the one with the best score after what it shares with those
// chosen before.
class Selection {
 public:
  Selection(Contender first, Weights weights) : weights_(weights) { choose(std::move(first)); }

  void choose_best(std::vector<Contender>& contenders) {
    auto best = contenders.begin();
    Object best_score;
    for (auto contender = best; contender != contenders.end(); ++contender) {
      const Object score = adjusted_score(*contender);
      if (best_score && !is_ahead(score, contender->eliteness, best_score, best->eliteness))
        continue;
      best = contender;
      best_score = score;
    }
    choose(std::move(*best));
    contenders.erase(best);
  }

  const Object& chosen() const { return chosen_; }

 private:
  void choose(Contender parent) {
    append(chosen_, parent.result);
    latest_ = std::move(parent);
  }

  Object adjusted_score(Contender& contender) {
    if (!only_latest_is_new_)
      return diversity_adjusted_parent_score(contender.result, chosen_, weights_.diversity,
                                             weights_.parsimony);
    if (!contender.base_score) {
      contender.base_score =
          candidate_eliteness(contender.result, to_object(0.0), weights_.parsimony);
      contender.redundancy = correlation_with_pool(contender.result);
    }
    const NameSet& own = names(contender);
    const NameSet& latest = names(latest_);
    contender.redundancy =
        std::max(contender.redundancy, overlap(common_names(own, latest), own.count, latest.count));
    return less_redundancy(contender.base_score, contender.redundancy,
                           to_double(weights_.diversity));
  }

  const NameSet& names(Contender& contender) {
    if (!contender.names) {
      NameSet& names = contender.names.emplace();
      visit_node_names(contender.result.item("graph"_n),
                       [&](Ref name) { names_.add(name, names); });
    }
    return *contender.names;
  }

  const Weights weights_;
  // A contender keeps what it has in common with earlier parents, as long as nobody else judges it.
  const bool only_latest_is_new_ =
      all_own(diversity_adjusted_parent_score, selected_redundancy, graph_similarity,
              graph_node_names, optional_correlation);
  const Object chosen_ = make_list();
  Contender latest_;
  NameNumbers names_;
};

}  // namespace

Function<Object(Ref, Ref, Ref, Ref, Ref)> diverse_parent_pool{
    "_diverse_parent_pool(prior, rng=None, elite_fraction=DEFAULT_ELITE_FRACTION, "
    "diversity_weight=DEFAULT_DIVERSITY_WEIGHT, parsimony_weight=DEFAULT_PARSIMONY_WEIGHT)",
    [](Ref prior, Ref, Ref elite_fraction, Ref diversity_weight, Ref parsimony_weight) {
  const Weights weights{diversity_weight, parsimony_weight};
  Object pool = make_list();
  if (prior.is_none()) return pool;
  std::vector<Contender> unique = best_of_each_structure(prior, weights);
  if (unique.empty()) return pool;

  const Object scores = make_list();
  for (Contender& contender : unique) append(scores, eliteness(contender, weights));
  std::vector<Contender> ranked;
  for (const std::size_t place : highest_first(scores)) ranked.push_back(unique[place]);
  const long long count = std::ssize(ranked);
  const long long wanted =
      std::clamp(rounded_share(count, elite_fraction), std::min(count, 3LL), count);

  if (!(to_double(diversity_weight) <= 0.0)) {
    Selection selection{ranked.front(), weights};
    std::vector<Contender> contenders;
    for (std::size_t i = 1; i < ranked.size(); ++i)
      if (!ranked[i].result.equals(ranked.front().result)) contenders.push_back(ranked[i]);
    while (selection.chosen().size() < wanted && !contenders.empty())
      selection.choose_best(contenders);
    pool = selection.chosen();
  }
  for (const Contender& contender : ranked) {
    if (pool.size() >= wanted) break;
    if (!holds(pool, contender.result)) append(pool, contender.result);
  }
  return pool;
}};

}  // namespace genetic
