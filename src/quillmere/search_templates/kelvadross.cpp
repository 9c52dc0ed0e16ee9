// The operators by which the genetic search derives a new expression graph from those of its
// elite parents. Each works on deep copies, draws its choices from the caller's generator (always
// the first choice without one), and shows its result to the caller's validator, which refuses a
// graph by raising.

#include "graph_data/graph.hpp"

using namespace host;
using graph_data::data_child_indexes;
using graph_data::is_map;
using graph_data::is_rotation;
using graph_data::Path;
using graph_data::walk;

namespace {

using Objects = std::vector<Object>;

const Global deepcopy{"deepcopy"};

Object copy_of(Ref value) { return graph_data::deep_copy(value, deepcopy.get()); }

// An index into `size` choices. What the generator answers counts as it would in a list.
Py_ssize_t draw(Ref rng, Py_ssize_t size) {
  Py_ssize_t index = 0;
  if (!rng.is_none()) {
    index = PyNumber_AsSsize_t(rng.call("randrange"_n, size).get(), PyExc_IndexError);
    if (index == -1 && PyErr_Occurred()) throw Error{};
    if (index < 0) index += size;
  }
  if (index < 0 || index >= size) raise(PyExc_IndexError, "list index out of range");
  return index;
}

Ref draw_from(const Objects& choices, Ref rng) { return choices[draw(rng, std::ssize(choices))]; }

Object draw_item(Ref sequence, Ref rng) { return sequence.item(draw(rng, sequence.size())); }

// A path as callers see it: a tuple.
Object extended(Ref start, const Path& indexes) {
  return plus(start, to_tuple(to_object(indexes)));
}

// --- finding nodes ------------------------------------------------------------------------

Function walk_rotation_nodes{"_walk_rotation_nodes(graph)", [](Ref graph) {
  Objects nodes;
  walk(graph, [&](Ref map, const Path&) {
    if (is_rotation(map)) nodes.push_back(map);
  });
  return nodes;
}};

Function walk_rotation_paths{"_walk_rotation_paths(graph, path=())", [](Ref graph, Ref path) {
  Objects paths;
  walk(graph, [&](Ref map, const Path& steps) {
    if (is_rotation(map)) paths.push_back(extended(path, steps));
  });
  return paths;
}};

Function<bool(Ref)> is_data_graph_child{"_is_data_graph_child(child)", graph_data::is_data_child};

// A target is a pair: the path of a rotation node, and the indexes of its data children.
Function walk_data_child_targets{"_walk_rotation_data_child_targets(graph, path=())",
                                 [](Ref graph, Ref path) {
  Objects targets;
  walk(graph, [&](Ref map, const Path& steps) {
    if (!is_rotation(map)) return;
    const Path indexes = data_child_indexes(map, is_data_graph_child);
    if (!indexes.empty())
      targets.push_back(make_tuple({extended(path, steps), to_tuple(to_object(indexes))}));
  });
  return targets;
}};

// --- changing a copy ----------------------------------------------------------------------

Function replace_at_path{"_replace_at_path(graph, path, replacement)",
                         [](Ref graph, Ref path, Ref replacement) -> Object {
  const Objects steps = from_object<Objects>(path);
  if (steps.empty()) return replacement;
  Object parent = graph;
  for (std::size_t i = 0; i + 1 < steps.size(); ++i)
    parent = parent.item("children"_n).item(steps[i]);
  const Object children = to_list(graph_data::children(parent));
  children.set_item(steps.back(), replacement);
  parent.set_item("children"_n, children);
  return graph;
}};

// First a node is drawn, then one of its children: a child among few is drawn more often. None
// when no rotation node has a data child.
Function replace_random_data_child{"_replace_random_data_child(graph, replacement, rng=None)",
                                   [](Ref graph, Ref replacement, Ref rng) -> Object {
  const Objects targets = walk_data_child_targets(graph, make_tuple());
  if (targets.empty()) return None;
  const Ref target = draw_from(targets, rng);
  const Object indexes = target.item(1);
  const Object index = draw_item(indexes, rng);
  const Object path = target.item(0);
  const Object slot = plus(path, make_tuple(index));
  return replace_at_path(graph, slot, replacement);
}};

Function validate{"_validate(graph, validator)", [](Ref graph, Ref validator) -> Object {
  if (!validator.is_none()) validator(graph);
  return graph;
}};

// --- operators ----------------------------------------------------------------------------

Function crossover{"crossover(parent_a, parent_b, rng=None, validator=None)",
                   [](Ref parent_a, Ref parent_b, Ref rng, Ref validator) {
  const Object left = copy_of(parent_a);
  const Object right = copy_of(parent_b);
  if (!is_map(left) || !is_map(right))
    raise(PyExc_ValueError, "crossover parents must be graph dictionaries");
  const Object child = replace_random_data_child(left, right, rng);
  return validate(child.is_none() ? right : child, validator);
}};

// Whether a node may stand in for a rotation node.
bool is_named_rotation(Ref node) {
  return is_map(node) && is_rotation(node) && node.item_or("node"_n, None).truth();
}

Function point_mutation{"point_mutation(graph, replacements, rng=None, validator=None)",
                        [](Ref graph, Ref replacements, Ref rng, Ref validator) {
  const Object base = copy_of(graph);
  if (!replacements.truth()) return validate(base, validator);
  const Object replacement = copy_of(draw_item(replacements, rng));
  const Objects rotations =
      is_named_rotation(replacement) ? walk_rotation_paths(base, make_tuple()) : Objects{};
  if (rotations.empty()) return validate(base, validator);
  return validate(replace_at_path(base, draw_from(rotations, rng), replacement), validator);
}};

Function subtree_mutation{"subtree_mutation(graph, replacements, rng=None, validator=None)",
                          [](Ref graph, Ref replacements, Ref rng, Ref validator) {
  const Object base = copy_of(graph);
  if (!replacements.truth()) return validate(base, validator);
  const Object replacement = copy_of(draw_item(replacements, rng));
  if (!is_map(base) || !is_rotation(base)) return validate(replacement, validator);
  const Object child = replace_random_data_child(base, replacement, rng);
  return validate(child.is_none() ? replacement : child, validator);
}};

Function hoist_mutation{"hoist_mutation(graph, rng=None, validator=None)",
                        [](Ref graph, Ref rng, Ref validator) {
  Objects rotations = walk_rotation_nodes(graph);
  std::erase_if(rotations, [&](const Object& node) { return node.is(graph); });
  return validate(copy_of(rotations.empty() ? graph : draw_from(rotations, rng)), validator);
}};

}  // namespace

HOST_MODULE(kelvadross, "Crosses and mutates expression graphs.") {
  module.imports_from("copy", "deepcopy");
  module.bind(walk_rotation_nodes, walk_rotation_paths, is_data_graph_child,
              walk_data_child_targets, replace_random_data_child, replace_at_path, validate,
              crossover, point_mutation, subtree_mutation, hoist_mutation);
}
