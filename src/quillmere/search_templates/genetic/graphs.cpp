/*
 * Checks, copies, freezes and compares graph data by walking it recursively. Copying and freezing
 * accept the same data and raise TypeError for the rest; thawing turns the tagged tuples back into
 * maps and lists. Structural keys are built on freezing, and removing duplicates is built on those
 * keys. The set of node names gives a looser measure of how alike two graphs are.
 */
#include "graphs.hpp"

#include "host/json.hpp"

using graph_data::add_key;
using graph_data::is_map;

namespace genetic {

namespace {

const Global deepcopy{"deepcopy"};

// Exact text only: an instance of a subclass of str is refused too.
void check_key(Ref key) {
  if (!PyUnicode_CheckExact(key.get()))
    raise(PyExc_TypeError, "genetic initial candidate graph keys must be strings");
}

[[noreturn]] void refuse_data() {
  raise(PyExc_TypeError, "genetic initial candidates must contain only plain graph data");
}

Object copy_plain(Ref value) {
  if (is_plain_scalar(value)) return value;
  // Taken after the scalar test, so that only maps and lists use up a level of nesting.
  const RecursionGuard guard;
  if (PyDict_CheckExact(value.get())) {
    Object made = make_dict();
    for (const auto [key, item] : entries(value)) {
      check_key(key);
      made.set_item(key, copy_plain(item));
    }
    return made;
  }
  // Tuples and subclasses of list or dict end here as well, since both tests ask for the exact
  // type.
  if (!PyList_CheckExact(value.get())) refuse_data();
  Object made = make_list();
  for (const Object& item : iterate(value)) append(made, copy_plain(item));
  return made;
}

// The map {"n": [1]} becomes ("dict", (("n", ("list", (("scalar", 1),))),)). The tag is what keeps
// an empty map and an empty list apart, and it tells thaw what to build.
Object freeze(Ref value) {
  if (is_plain_scalar(value)) return make_tuple("scalar"_n, value);
  const RecursionGuard guard;
  const Object frozen = make_list();
  if (PyDict_CheckExact(value.get())) {
    for (const auto [key, item] : entries(value)) {
      check_key(key);
      append(frozen, make_tuple(key, freeze(item)));
    }
    return make_tuple("dict"_n, to_tuple(frozen));
  }
  if (!PyList_CheckExact(value.get())) refuse_data();
  for (const Object& item : iterate(value)) append(frozen, freeze(item));
  return make_tuple("list"_n, to_tuple(frozen));
}

// Undoes freeze: every map and list is built anew, with keys inserted in their frozen order. It
// expects a pair at each level, and a tag other than the three that freeze writes raises
// TypeError.
Object thaw(Ref value) {
  const RecursionGuard guard;
  const Object tag = value.item(0);
  const Object payload = value.item(1);
  if (is_text(tag, "dict")) {
    Object made = make_dict();
    for (const Object& entry : iterate(payload)) {
      const auto [key, child] = unpacked<2>(entry);
      made.set_item(key, thaw(child));
    }
    return made;
  }
  if (is_text(tag, "list")) {
    Object made = make_list();
    for (const Object& item : iterate(payload)) append(made, thaw(item));
    return made;
  }
  if (is_text(tag, "scalar")) return payload;
  raise(PyExc_TypeError, "invalid frozen genetic graph data");
}

}  // namespace

Object copy_of(Ref value) { return graph_data::deep_copy(value, deepcopy.get()); }

Function<Object(Ref)> plain_graph_data{"_plain_graph_data(value)", copy_plain};

Function<Object(Ref)> freeze_graph_data{"_freeze_graph_data(value)", freeze};

Function<Object(Ref)> thaw_graph_data{"_thaw_graph_data(value)", thaw};

Function<Object(Ref)> plain_initial_candidates{"_plain_initial_candidates(initial_candidates)",
                                               [](Ref candidates) -> Object {
  // None stays None, which keeps "no candidates given" apart from an empty list, whose result is
  // an empty tuple.
  if (candidates.is_none()) return None;
  if (!PyList_CheckExact(candidates.get()))
    raise(PyExc_TypeError, "genetic initial_candidates must be a list of graph dictionaries");
  const Object frozen = make_list();
  // The frozen forms hold none of the caller's maps or lists, so later changes to those do not
  // reach the result.
  for (const Object& graph : iterate(candidates)) append(frozen, freeze_graph_data(graph));
  return to_tuple(frozen);
}};

Function<Object(Ref)> structural_key{"_structural_key(graph)", [](Ref graph) {
  // Freezing refuses what copying does, and leaves the graph as it is.
  if (all_own(freeze_graph_data, plain_graph_data)) return freeze(graph);
  // The long way runs both Function objects in turn, so that each of them has its part in the key.
  return freeze_graph_data(plain_graph_data(graph));
}};

namespace {

// Walks maps, lists and tuples and gathers names in the given set, so a name used at several nodes
// counts once.
void add_names(Ref graph, bool (*counts)(Ref map), Ref names) {
  const RecursionGuard guard;
  if (is_map(graph)) {
    // The test decides only about this map's own name. Its children are walked either way, so a
    // node that does not count can still have descendants that do.
    if (counts(graph))
      if (const Object name = graph.item_or("node"_n, None); is_filled_text(name))
        insert(names, name);
    for (const Object& child : iterate(graph_data::children(graph)))
      add_names(child, counts, names);
  } else if (is_list_or_tuple(graph)) {
    for (const Object& item : iterate(graph)) add_names(item, counts, names);
  }
}

}  // namespace

Object names_in(Ref graph, bool (*counts)(Ref map)) {
  Object names = make_set();
  add_names(graph, counts, names);
  return names;
}

// Intersection over union: {a, b, c} and {b, c, d} share 2 names of 4, which gives 0.5.
double share_in_common(Ref names, Ref others) {
  const Py_ssize_t common = Object::take(PyNumber_And(names.get(), others.get())).size();
  // Also keeps two empty sets from dividing 0 by 0; they have nothing in common.
  if (common == 0) return 0.0;
  return static_cast<double>(common) / static_cast<double>(names.size() + others.size() - common);
}

Function<Object(Ref)> canonical_graph_string{"_canonical_graph_string(graph)", [](Ref graph) {
  const Object json = bound("_json"_n);
  // The copy comes first because it refuses data that is not plain before any of it is written as
  // JSON.
  return canonical_json(json, plain_graph_data(graph));
}};

Function<Object(Ref)> deduplicate_graphs{"_deduplicate_graphs(graphs)", [](Ref graphs) {
  const Object keys = make_set();
  Object unique = make_list();
  // The first graph of each key is kept, in the order given, and it is the graph itself that goes
  // into the list, not its frozen form.
  for (const Object& graph : iterate(graphs))
    if (add_key(keys, structural_key(graph))) append(unique, graph);
  return unique;
}};

Function<Object(Ref)> graph_validator{"_graph_validator(ctx)", [](Ref context) -> Object {
  const Object own = context.attr_or("_graph_validator"_n, None);
  // The context's own validator comes first. One that cannot be called is passed over, not
  // reported, and the backtester is asked next.
  if (is_callable(own)) return own;
  const Object backtesters =
      context.attr_or("_backtester"_n, None).attr_or("validate_graph"_n, None);
  return is_callable(backtesters) ? backtesters : Object{None};
}};

}  // namespace genetic
