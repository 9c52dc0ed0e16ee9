// Expression graphs as callers hold them: nested maps, each with "type", "node" and "children".
// A child that is a feature or rotation node itself is a data child; every other child, often a
// map as well, is a configuration value.
#pragma once

#include "host/host.hpp"

#include <vector>

namespace graph_data {

using namespace host;

// A dictionary, subclasses included.
inline bool is_map(Ref value) { return PyDict_Check(value.get()); }

bool is_feature(Ref map);
bool is_rotation(Ref map);
bool is_data_child(Ref child);

Object children(Ref map);  // an empty tuple when there are none

// The child indexes that lead from the root to a map.
using Path = std::vector<Py_ssize_t>;

// Calls visit(map, path) for every map of a graph, configuration values included: a map before
// what is below it, siblings in order. The map lives as long as the call.
template <class Visit>
void walk(Ref graph, const Visit& visit, Path& path) {
  if (!is_map(graph)) return;
  const RecursionGuard guard;
  visit(graph, path);
  path.push_back(0);
  for (const Object& child : iterate(children(graph))) {
    if (is_map(child)) walk(child, visit, path);
    ++path.back();
  }
  path.pop_back();
}

template <class Visit>
void walk(Ref graph, const Visit& visit) {
  Path path;
  walk(graph, visit, path);
}

// The indexes of a map's children that a test finds to be data.
template <class Test>
Path data_child_indexes(Ref map, const Test& is_data) {
  Path indexes;
  Py_ssize_t index = 0;
  for (const Object& child : iterate(children(map))) {
    if (is_data(child)) indexes.push_back(index);
    ++index;
  }
  return indexes;
}

// Adds the key of a graph to a set; whether it was new.
bool add_key(Ref keys, Ref key);

// What `bound`, the calling module's deep-copy function, makes of a value. While that is the
// host's own, plain data is copied here, with the same result.
Object deep_copy(Ref value, Ref bound);

}  // namespace graph_data
