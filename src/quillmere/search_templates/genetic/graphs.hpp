// Graph data as the template compares and keeps it. Plain graph data is made of exact
// dictionaries with text keys, exact lists and scalars; everything else is refused.
#pragma once

#include "genetic.hpp"
#include "graph.hpp"

#include <unordered_map>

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
bool add_key(Ref keys, Ref key);  // to a set; whether it was new

// While one lives, `structural_key` finds the key of each graph that it keeps only once: the very
// object, which must not change meanwhile.
class KeptKeys {
 public:
  KeptKeys();
  ~KeptKeys();
  KeptKeys(const KeptKeys&) = delete;
  KeptKeys& operator=(const KeptKeys&) = delete;

  void keep(Ref graph);
  Object* find(Ref graph);  // its key, null until it is found

 private:
  struct Kept {
    Object graph;
    Object key;
  };
  std::unordered_map<PyObject*, Kept> kept_;
  KeptKeys* const outer_;
};

extern Function<Object(Ref)> canonical_graph_string;
extern Function<Object(Ref)> deduplicate_graphs;

// What refuses a graph of this search by raising, or None.
extern Function<Object(Ref)> graph_validator;

}  // namespace genetic
