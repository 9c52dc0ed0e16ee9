// One new graph from two good parents. Everything drawn comes from the caller's generator, in a
// fixed order; without one the first choice is taken.
#pragma once

#include "genetic.hpp"

namespace genetic {

extern Function<Object(Ref)> data_graph_child_count;
// Gives a child the function of its elite parent's root where that takes as many data children:
// (child, function name, its data children, validator)
extern Function<Object(Ref, Ref, Ref, Ref)> restore_elite_root_node;

extern Function<Object(Ref, Ref)> choose_operator;
// (parents, rng, diversity weight, parsimony weight)
extern Function<long long(Ref, Ref, Ref, Ref)> weighted_parent_index;

// (context, parents, rng, operator rates, elite fraction, diversity weight, parsimony weight)
extern Function<Object(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> elite_derived_graph;

}  // namespace genetic
