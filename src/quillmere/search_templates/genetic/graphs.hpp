// Graph data as the template compares and keeps it. Plain graph data is made of exact
// dictionaries with text keys, exact lists and scalars; everything else is refused.
#pragma once

#include "genetic.hpp"
#include "graph.hpp"

namespace genetic {

// A copy of any value, by the module's `deepcopy`.
Object copy_of(Ref value);

extern Function<Object(Ref)> plain_graph_data;  // a copy in new maps and lists
// Immutable and hashable: nested pairs of a tag and what it holds. Maps with another order of keys
// differ, equal numbers of different types do not.
extern Function<Object(Ref)> freeze_graph_data;
extern Function<Object(Ref)> thaw_graph_data;
extern Function<Object(Ref)> plain_initial_candidates;

// Two graphs are duplicates when their structural keys, which are frozen forms, are equal.
extern Function<Object(Ref)> structural_key;
// The names of the nodes that a test lets count, as a set; and the share of all names that two such
// sets have in common.
Object names_in(Ref graph, bool (*counts)(Ref map));
double share_in_common(Ref names, Ref others);

extern Function<Object(Ref)> canonical_graph_string;
extern Function<Object(Ref)> deduplicate_graphs;

// What refuses a graph of this search by raising, or None.
extern Function<Object(Ref)> graph_validator;

}  // namespace genetic
