/*
 * Tells feature and rotation nodes from other values by their "type" entry, and reads a node's
 * children.
 */
#include "graph.hpp"

namespace graph_data {

namespace {

// value == text, without a detour for exact texts.
bool equals(Ref value, Ref text) {
  return PyUnicode_CheckExact(value.get()) ? is_same_text(value, text) : value.equals(text);
}

}  // namespace

bool is_feature(Ref map) { return equals(map.item_or("type"_n, None), "feature"_n); }

bool is_rotation(Ref map) { return equals(map.item_or("type"_n, None), "rotation"_n); }

bool is_data_child(Ref child) { return is_map(child) && (is_feature(child) || is_rotation(child)); }

Object children(Ref map) {
  // Made once and kept for good, so maps without a "children" entry share one empty tuple.
  static PyObject* none = nullptr;
  if (none == nullptr) none = make_tuple().release();
  return map.item_or("children"_n, none);
}

bool add_key(Ref keys, Ref key) {
  const Py_ssize_t before = keys.size();
  insert(keys, key);
  // A set grows only when the key was not in it yet.
  return keys.size() > before;
}

}  // namespace graph_data
