#include "graph.hpp"

using namespace host;

namespace graph_data {

namespace {

// value == text, without a detour for exact texts.
bool same_text(Ref value, Ref text) {
  if (value.is(text)) return true;
  if (PyUnicode_CheckExact(value.get()))
    return PyUnicode_RichCompare(value.get(), text.get(), Py_EQ) == Py_True;
  return value.equals(text);
}

}  // namespace

bool is_rotation(Ref map) { return same_text(map.item_or("type"_n, None), "rotation"_n); }

bool is_data_child(Ref child) {
  if (!is_map(child)) return false;
  const Object type = child.item_or("type"_n, None);
  return same_text(type, "feature"_n) || same_text(type, "rotation"_n);
}

Object children(Ref map) {
  static PyObject* none = nullptr;
  if (none == nullptr) none = make_tuple().release();
  return map.item_or("children"_n, none);
}

}  // namespace graph_data
