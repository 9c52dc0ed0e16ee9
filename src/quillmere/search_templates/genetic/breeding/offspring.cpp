/*
 * Breeds one graph from a pool of parents. elite_derived_graph narrows the pool to its best share,
 * picks two parents, then crosses them or mutates the first, and may cross a mutated child with
 * the second as well. After each of these steps the child gets back the root function of the first
 * parent where that fits. Draws are made for the parents, the fresh replacements, the operator and
 * then the operator's own work, so moving a line changes what a given generator state produces.
 */
#include "breeding/offspring.hpp"

#include "breeding/breeding.hpp"
#include "breeding/filters.hpp"
#include "breeding/fresh_graphs.hpp"
#include "breeding/parents.hpp"
#include "graphs.hpp"
#include "settings.hpp"
#include "values.hpp"

#include <algorithm>

using graph_data::is_map;

namespace genetic {

namespace {

const Global crossover{"crossover"};

double draw(Ref rng) { return to_double(rng.call("random"_n)); }

// As the host adds them up: with less rounding than a running total.
double sum(Ref numbers) { return to_double(import_from("builtins", "sum")(numbers)); }

double rate_of(Ref operator_rates, Ref name) {
  return to_double(operator_rates.item_or(name, to_object(0.0)));
}

}  // namespace

Function<Object(Ref)> data_graph_child_count{"_data_graph_child_count(graph)", [](Ref graph) {
  if (!is_map(graph)) return to_object(0);
  return to_object(std::ssize(graph_data::data_child_indexes(graph, graph_data::is_data_child)));
}};

Function<Object(Ref, Ref, Ref, Ref)> restore_elite_root_node{
    "_restore_elite_root_node(child, elite_root_node, elite_data_child_count, validator)",
    [](Ref child, Ref root_node, Ref child_count, Ref validator) -> Object {
  // A root function is put only over as many data children as it had in the parent: one with two
  // is not placed on a child that has one. The child is changed in place.
  if (!is_map(child) || !root_node.truth() || !data_graph_child_count(child).equals(child_count))
    return child;
  const Object own_node = child.item_or("node"_n, None);
  child.set_item("node"_n, root_node);
  if (!validator.is_none() && !is_accepted(child, validator)) {
    child.set_item("node"_n, own_node);
    // The first refusal was only about the borrowed root. With its own node back, the child is
    // validated again, and a refusal now reaches the caller.
    validator(child);
  }
  return child;
}};

Function<Object(Ref, Ref)> choose_operator{"_choose_operator(operator_rates, rng)",
                                           [](Ref rates, Ref rng) -> Object {
  const double total = sum(rates.call("values"_n));
  Object first;
  // A total that is not a number passes this test too and ends with the first positive rate, since
  // comparisons with it are false.
  if (!(total <= 0.0)) {
    // With rates of 3, 1, 1 and 0 in the order below, a draw of 0.7 gives a target of 3.5; the
    // running total is 3 after crossover and 4 after point_mutation, which is chosen.
    const double target = rng.is_none() ? 0.0 : draw(rng) * total;
    double running = 0.0;
    for (const Ref name :
         {"crossover"_n, "point_mutation"_n, "subtree_mutation"_n, "hoist_mutation"_n}) {
      const double rate = rate_of(rates, name);
      running += rate;
      if (!(rate > 0.0)) continue;
      if (target <= running) return name;
      // Kept for a target that the running total does not reach, through rounding or because the
      // rates hold further names that count in the total but are not tried here.
      if (!first) first = name;
    }
  }
  if (!first)
    raise(PyExc_ValueError, "genetic operator_rates must contain at least one positive rate");
  return first;
}};

Function<long long(Ref, Ref, Ref, Ref)> weighted_parent_index{
    "_weighted_parent_index(parents, rng, diversity_weight, parsimony_weight)",
    [](Ref parents, Ref rng, Ref diversity_weight, Ref parsimony_weight) -> long long {
  if (!parents.truth()) raise(PyExc_ValueError, "parent selection requires at least one parent");
  const Py_ssize_t count = parents.size();
  // A lone parent is taken without a draw, so the generator does not move.
  if (rng.is_none() || count == 1) return 0;

  std::vector<double> weights;
  for (const Object& parent : iterate(parents))
    weights.push_back(to_double(candidate_eliteness(parent, diversity_weight, parsimony_weight)));
  const double lowest = *std::min_element(weights.begin(), weights.end());
  // The shift makes negative scores usable as weights, and the 0.001 leaves the worst parent a
  // small chance. Scores of 1.0 and 1.5 become 0.001 and 0.501; a draw of 0.5 gives a target of
  // 0.251 and picks index 1.
  for (double& weight : weights) weight = weight - lowest + 0.001;

  const double target = draw(rng) * sum(to_object(weights));
  double running = 0.0;
  for (std::size_t index = 0; index < weights.size(); ++index) {
    running += weights[index];
    if (target <= running) return index;
  }
  // Rounding can leave the running total just below the target; the last parent is meant then.
  return count - 1;
}};

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> elite_derived_graph{
    "_elite_derived_graph(ctx, parents, rng, operator_rates=None, "
    "elite_fraction=DEFAULT_ELITE_FRACTION, diversity_weight=DEFAULT_DIVERSITY_WEIGHT, "
    "parsimony_weight=DEFAULT_PARSIMONY_WEIGHT)",
    [](Ref context, Ref parents, Ref rng, Ref given_rates, Ref elite_fraction, Ref diversity_weight,
       Ref parsimony_weight) {
  if (!parents.truth()) raise(PyExc_ValueError, "elite-derived graph requires at least one parent");
  const long long count = parents.size();
  const Object validator = graph_validator(context);
  const Object rates = operator_rates(given_rates);

  // The parents are the best share of all results, and only the best share of them is eligible. By
  // the default settings, fewer than 22 results leave one, which is then crossed with itself.
  const long long selected = std::clamp(rounded_share(count, elite_fraction), 1LL, count);
  const Object eligible = Object::take(PySequence_GetSlice(parents.get(), 0, selected));
  const auto draw_parent = [&] {
    return weighted_parent_index(eligible, rng, diversity_weight, parsimony_weight);
  };
  // With a fraction of 1 or more, the last and the first of the pool are paired without a draw.
  const bool takes_all = selected > 1 && to_double(elite_fraction) >= 1.0;
  const long long first = takes_all ? selected - 1 : draw_parent();
  const long long second = takes_all ? 0 : draw_parent();
  const Object graph = eligible.item(first).item("graph"_n);
  const Object other = eligible.item(second % selected).item("graph"_n);

  const Object root_node = entry_of(graph, "node"_n);
  const Object child_count = data_graph_child_count(graph);
  const auto with_root = [&](Ref child) {
    return restore_elite_root_node(child, root_node, child_count, validator);
  };
  const auto cross = [&](Ref left) {
    return crossover(left, other, "rng"_k = rng, "validator"_k = validator);
  };
  // Drawn before the operator is known, even if it turns out to need none. Drawing them only on
  // demand would shift the later draws.
  const Object replacements = fresh_random_candidates_for_rng(context, to_object(3), rng);
  const Object operation = choose_operator(rates, rng);
  const auto mutate = [&] {
    if (operation.equals("hoist_mutation"_n))
      return bound("hoist_mutation"_n)(graph, "rng"_k = rng, "validator"_k = validator);
    for (const Ref name : {"point_mutation"_n, "subtree_mutation"_n})
      if (operation.equals(name) && replacements.truth())
        return bound(name)(graph, replacements, "rng"_k = rng, "validator"_k = validator);
    // Reached when a point or subtree mutation was chosen but there are no fresh graphs to take
    // parts from. The child is then a plain copy, and a refusal by the validator is raised to the
    // caller.
    Object copy = copy_of(graph);
    if (!validator.is_none()) validator(copy);
    return copy;
  };

  if (operation.equals("crossover"_n)) return with_root(cross(graph));
  const Object child = with_root(mutate());
  const double crossover_rate = rate_of(rates, "crossover"_n);
  // The rate serves here as a probability of its own, not as a share of the total: at 0.6, about
  // six in ten mutated children are also crossed, and from 1 upwards each one is.
  if (crossover_rate > 0.0 && !rng.is_none() && draw(rng) < std::min(crossover_rate, 1.0))
    return with_root(cross(child));
  return child;
}};

}  // namespace genetic
