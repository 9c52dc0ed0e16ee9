/*
 * Draws random graphs from a source and makes a batch free of repeats. run_deduplicated_batch
 * keeps the graphs whose structural key is new to the run, then fills the gaps with single fresh
 * draws that pass through the same test. The set of keys belongs to the caller and grows as graphs
 * are accepted.
 */
#include "breeding/fresh_graphs.hpp"

#include "breeding/breeding.hpp"
#include "graphs.hpp"
#include "values.hpp"

#include <algorithm>

namespace genetic {

namespace {

const Global random_graphs{"_halvaric_graphs"};
const Global log_context{"_GENETIC_HALVARIC_LOG_CONTEXT"};
const Global current_source{"_fresh_random_candidates"};
const Global source_at_load{"_DEFAULT_FRESH_RANDOM_CANDIDATES"};

// Whether a function can be given `rng` by name; one that does not tell is taken to.
bool takes_rng(Ref function) {
  const auto parameters = parameters_of(function);
  if (!parameters) return true;
  for (const auto [name, parameter] : entries(*parameters))
    if (name.equals("rng"_n) || parameter.attr("kind"_n).equals(parameter.attr("VAR_KEYWORD"_n)))
      return true;
  return false;
}

}  // namespace

Function<Object(Ref, Ref, Ref)> fresh_random_candidates{
    "_fresh_random_candidates(ctx, batch_size, rng=None)",
    [](Ref context, Ref batch_size, Ref rng) {
  const Object source = random_graphs(context, "rng"_k = rng, "log_context"_k = log_context.get(),
                                      "template_name"_k = "genetic");
  Object graphs = make_list();
  const long long wanted = saturated(batch_size);
  // The loop below appends before it compares sizes, so a batch size of zero or less has to be
  // caught here.
  if (source.is_none() || wanted <= 0) return graphs;
  for (const Object& graph : iterate(source)) {
    append(graphs, graph);
    if (graphs.size() >= wanted) break;  // each draw moves the generator on
  }
  return graphs;
}};

Function<Object(Ref, Ref, Ref)> fresh_random_candidates_for_rng{
    "_fresh_random_candidates_for_rng(ctx, batch_size, rng)",
    [](Ref context, Ref batch_size, Ref rng) {
  const Object source = current_source;
  // The default source is known to take `rng`; one put in its place is asked for its parameters
  // first, so that a source without `rng` can still be called.
  if (source.is(source_at_load.get()) || takes_rng(source))
    return source(context, batch_size, "rng"_k = rng);
  return source(context, batch_size);
}};

Function<Object(Ref, Ref, Ref, Ref)> run_deduplicated_batch{
    "_run_deduplicated_batch(ctx, config, graphs, seen_graph_keys)",
    [](Ref context, Ref config, Ref graphs, Ref seen_keys) {
  const long long batch_size = saturated(config.attr("_batch_size"_n));
  long long generated = graphs.size();
  // A batch that arrives short is not topped up: with a batch size of 10 and 7 graphs given, the
  // goal is 7.
  const long long wanted = std::min<long long>(batch_size, generated);
  long long duplicates = 0;
  Object unique = make_list();
  const auto add = [&](Ref graph) {
    const Object key = structural_key(graph);
    if (seen_keys.contains(key)) {
      ++duplicates;
    } else {
      // Entered at once, so that a repeat within this same batch is caught as well.
      seen_keys.call("add"_n, key);
      append(unique, graph);
    }
  };

  for (const Object& graph : iterate(to_list(graphs))) {
    if (unique.size() >= wanted) break;
    add(graph);
  }

  // Fresh graphs fill the gaps that duplicates left, as long as there is hope for new ones.
  Object rng;
  // With a batch size of 5 this allows 100 tries, counted over the whole batch and not for each
  // gap. The batch may therefore end up short.
  for (long long tries = 0; unique.size() < wanted && tries / 20 < std::max(batch_size, 1LL);
       ++tries) {
    // The generator is fetched only when a gap has to be filled, and its state is stored below
    // only then; a batch that needs no replacement leaves the state alone.
    if (!rng) rng = config.call("_rng_for_batch"_n);
    const Object fresh = fresh_random_candidates(context, to_object(1), "rng"_k = rng);
    if (fresh.size() == 0) break;
    generated += fresh.size();
    add(fresh.item(0));
  }
  if (rng) config.call("_store_rng_state"_n, rng);
  return make_dict("graphs"_k = unique, "generated_count"_k = generated,
                   "duplicate_count"_k = duplicates);
}};

}  // namespace genetic
