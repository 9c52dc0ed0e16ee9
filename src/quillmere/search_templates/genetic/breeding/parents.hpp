// Which results of a search are worth breeding from. A result is a dictionary; its "graph" and
// "correlation" are read here, the rest is for the scorer outside. A score is whatever that
// returns: higher is better.
#pragma once

#include "genetic.hpp"

namespace genetic {

// (result, diversity weight, parsimony weight)
Object score(Ref result, Ref diversity_weight, Ref parsimony_weight);

// A share of a number of things, rounded as the host does.
long long rounded_share(Py_ssize_t count, Ref fraction);

extern Function<Object(Ref)> graph_node_names;
extern Function<double(Ref, Ref)> graph_similarity;
extern Function<double(Ref, Ref)> selected_redundancy;
extern Function<Object(Ref, Ref, Ref, Ref)> diversity_adjusted_parent_score;

// (results, rng, elite fraction, diversity weight, parsimony weight): the best results that differ
// from each other, the very best first.
extern Function<Object(Ref, Ref, Ref, Ref, Ref)> diverse_parent_pool;

}  // namespace genetic
