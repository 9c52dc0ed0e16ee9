// What a graph has to fulfil before it joins a batch: the depth limit of its search, and the
// validator, which refuses a graph by raising. The answer is "no" for whatever goes wrong.
#pragma once

#include "genetic.hpp"

namespace genetic {

// Whether the validator lets a value pass; it may change it.
bool is_accepted(Ref graph, Ref validator);

extern Function<Object(Ref, Ref)> graph_within_max_depth;
extern Function<Object(Ref, Ref)> candidate_item_within_max_depth;
extern Function<Object(Ref, Ref)> graph_passes_validator;
extern Function<Object(Ref, Ref)> candidate_item_passes_validator;

// What the factory makes, marked with its lineage, or None: (factory, lineage, depth limit,
// validator)
extern Function<Object(Ref, Ref, Ref, Ref)> lineage_candidate_item;

}  // namespace genetic
