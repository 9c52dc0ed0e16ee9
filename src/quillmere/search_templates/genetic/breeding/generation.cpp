/*
 * Builds the list of graphs for one generation. candidate_batch picks where they come from: given
 * initial candidates, fresh random graphs or, once there are prior results, a mixture. For the
 * mixture, compose_next_batch ranks the prior results, narrows them to a parent pool and fills the
 * batch in rounds from two factories, one for fresh graphs and one for children of the pool. Both
 * factories draw from the same generator, so the order of their calls decides what comes out.
 */
#include "breeding/generation.hpp"

#include "breeding/breeding.hpp"
#include "breeding/filters.hpp"
#include "breeding/fresh_graphs.hpp"
#include "breeding/offspring.hpp"
#include "breeding/parents.hpp"
#include "graphs.hpp"
#include "ranking.hpp"

namespace genetic {

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref, Ref)> compose_next_batch{
    "compose_next_batch(prior, batch_size=DEFAULT_BATCH_SIZE, rng=None, "
    "fresh_random_factory=None, elite_factory=None, elite_fraction=DEFAULT_ELITE_FRACTION, "
    "diversity_weight=DEFAULT_DIVERSITY_WEIGHT, parsimony_weight=DEFAULT_PARSIMONY_WEIGHT, "
    "max_depth=None, validator=None)",
    [](Ref prior, Ref batch_size, Ref rng, Ref fresh_factory, Ref elite_factory, Ref elite_fraction,
       Ref diversity_weight, Ref parsimony_weight, Ref max_depth, Ref validator) {
  const Object results = prior.is_none() ? make_list() : to_list(prior);
  const Object scores = make_list();
  for (const Object& result : iterate(results))
    append(scores, score(result, diversity_weight, parsimony_weight));
  const Object ranked = make_list();
  for (const std::size_t place : highest_first(scores)) append(ranked, results.item(place));
  const Object elite = diverse_parent_pool(
      ranked, "rng"_k = rng, "elite_fraction"_k = elite_fraction,
      "diversity_weight"_k = diversity_weight, "parsimony_weight"_k = parsimony_weight);

  const long long wanted = saturated(batch_size);
  Object batch = make_list();
  // One call makes one attempt: an item that lineage_candidate_item refuses is dropped, and the
  // same factory gets its next turn only in the next round.
  const auto add = [&](Ref factory, const char* lineage) {
    if (batch.size() >= wanted) return;
    const Object item = lineage_candidate_item(factory, to_object(lineage), max_depth, validator);
    if (!item.is_none()) append(batch, item);
  };
  const auto add_fresh = [&] {
    if (!fresh_factory.is_none()) add(fresh_factory, "fresh_random");
  };
  const Object breed =
      make_closure("breed()", elite_factory, elite, rng,
                   [](Ref factory, Ref parents, Ref rng) { return factory(parents, rng); });
  // Whoever goes first also gets an odd last place. With three places and no refusals, a positive
  // diversity weight gives fresh, child, fresh; otherwise it is child, fresh, child.
  const bool explores_first = diversity_weight.greater(to_object(0.0));

  // Until it is full, or a whole round has added nothing.
  for (Py_ssize_t before = -1; batch.size() < wanted && batch.size() > before;) {
    // The start at -1 lets the first round run on an empty batch. Because a round without gain
    // ends the loop, factories whose items keep being refused cannot hold it for ever, and the
    // batch may come back smaller than wanted.
    before = batch.size();
    if (explores_first) add_fresh();
    // An empty pool has no parent to offer, so the elite factory is not called and fresh graphs
    // alone can fill the batch.
    if (!elite_factory.is_none() && elite.truth()) add(breed, "elite_derived");
    if (!explores_first) add_fresh();
  }
  return batch;
}};

namespace {

// Fresh graphs, and children of prior results.
Object mixed_graphs(Ref context, Ref config, Ref batch_size, Ref prior_results, Ref rng) {
  const Object make_fresh = make_closure("make_fresh()", context, rng, [](Ref context, Ref rng) {
    // An empty draw has no item 0. That failure ends in lineage_candidate_item as a refused item,
    // not as an error of the generation.
    const Object drawn = fresh_random_candidates(context, to_object(1), "rng"_k = rng);
    return make_dict("graph"_k = drawn.item(0));
  });
  const Object make_elite = make_closure("make_elite(parents, rng)", context, config,
                                         [](Ref context, Ref config, Ref parents, Ref rng) {
    // The elite fraction is applied a second time here, to the pool that was already narrowed with
    // it: at 0.2, 100 distinct structures give a pool of 20, of which 4 are eligible.
    return make_dict(
        "graph"_k = elite_derived_graph(
            {context, parents, rng, "operator_rates"_k = config.attr("_operator_rates"_n),
             "elite_fraction"_k = config.attr("_elite_fraction"_n),
             "diversity_weight"_k = config.attr("_diversity_weight"_n),
             "parsimony_weight"_k = config.attr("_parsimony_weight"_n)}));
  });
  const Object items = compose_next_batch(
      {prior_results, "batch_size"_k = batch_size, "rng"_k = rng,
       "fresh_random_factory"_k = make_fresh, "elite_factory"_k = make_elite,
       "elite_fraction"_k = config.attr("_elite_fraction"_n),
       "diversity_weight"_k = config.attr("_diversity_weight"_n),
       "parsimony_weight"_k = config.attr("_parsimony_weight"_n),
       "max_depth"_k = context_max_depth(context), "validator"_k = graph_validator(context)});
  Object graphs = make_list();
  for (const Object& item : iterate(items)) append(graphs, item.item("graph"_n));
  return graphs;
}

Object slice(Ref sequence, long long first, long long end) {
  return Object::take(PySequence_GetSlice(sequence.get(), first, end));
}

}  // namespace

Function<Object(Ref, Ref, Ref, Ref, bool)> candidate_batch{
    "_candidate_batch(ctx, config, batch_index, prior_results, force_restart=False)",
    [](Ref context, Ref config, Ref batch_index, Ref prior_results, bool force_restart) -> Object {
  const Object batch_size = config.attr("_batch_size"_n);
  const long long size = saturated(batch_size);
  const bool is_first = batch_index.equals(to_object(0));
  // Initial candidates serve batch 0 only, and they win over force_restart. They return before the
  // generator is fetched, so its state does not move.
  const Object initial = is_first ? config.attr("_initial_candidates"_n) : Object{None};
  if (!initial.is_none()) {
    Object graphs = make_list();
    for (const Object& graph : iterate(slice(initial, 0, size)))
      append(graphs, thaw_graph_data(graph));
    return graphs;
  }

  const Object rng = config.call("_rng_for_batch"_n);
  Object graphs;
  if (force_restart) {
    // One more is drawn, and the first one dropped.
    const Object one_more = plus(batch_size, 1);
    graphs = fresh_random_candidates(context, one_more, "rng"_k = rng);
    // With a batch size of 8, nine are drawn and the last eight kept. If the source yields only
    // eight or fewer, none is dropped.
    if (graphs.size() > size) graphs = slice(graphs, 1, graphs.size());
  } else if (is_first || !prior_results.truth()) {
    graphs = fresh_random_candidates(context, batch_size, "rng"_k = rng);
  } else {
    graphs = mixed_graphs(context, config, batch_size, prior_results, rng);
  }
  config.call("_store_rng_state"_n, rng);
  return is_first || force_restart ? slice(graphs, 0, size) : graphs;
}};

}  // namespace genetic
