#include "graph.hpp"

using namespace host;

namespace graph_data {

namespace {

// value == text, without a detour for exact texts.
bool equals(Ref value, Ref text) {
  return PyUnicode_CheckExact(value.get()) ? is_same_text(value, text) : value.equals(text);
}

}  // namespace

bool is_rotation(Ref map) { return equals(map.item_or("type"_n, None), "rotation"_n); }

bool is_data_child(Ref child) {
  if (!is_map(child)) return false;
  const Object type = child.item_or("type"_n, None);
  return equals(type, "feature"_n) || equals(type, "rotation"_n);
}

Object children(Ref map) {
  static PyObject* none = nullptr;
  if (none == nullptr) none = make_tuple().release();
  return map.item_or("children"_n, none);
}

}  // namespace graph_data
