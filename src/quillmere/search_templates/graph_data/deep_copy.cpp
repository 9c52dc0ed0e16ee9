#include "graph.hpp"

#include <algorithm>
#include <unordered_map>

namespace graph_data {

namespace {

// Copies exact dictionaries, lists and scalars. Anything else makes the whole copy null: no
// caller's code has run until then, so the host can start afresh with the whole value.
class PlainCopy {
 public:
  // `known` is the number of references to the value that its one place accounts for.
  Object copy(Ref value, Py_ssize_t known) {
    const bool is_dict = PyDict_CheckExact(value.get());
    if (!is_dict && !PyList_CheckExact(value.get())) return is_fixed(value) ? value : Ref{};

    const RecursionGuard guard;
    // Only a container with further references can be met again.
    const bool shared = Py_REFCNT(value.get()) > known;
    if (shared)
      if (const auto found = copies_.find(value.get()); found != copies_.end())
        return found->second;
    return is_dict ? copy_dict(value, shared) : copy_list(value, shared);
  }

 private:
  // What the host's copy returns as it is: scalars, and tuples of them.
  static bool is_fixed(Ref value) {
    if (is_plain_scalar(value)) return true;
    if (!PyTuple_CheckExact(value.get())) return false;
    PyObject** const items = &PyTuple_GET_ITEM(value.get(), 0);
    return std::all_of(items, items + PyTuple_GET_SIZE(value.get()), is_plain_scalar);
  }

  // Copied whole, which is fast, and then given copies of its nested values.
  Object copy_dict(Ref source, bool shared) {
    Object made = Object::take(PyDict_Copy(source.get()));
    if (shared) copies_.emplace(source.get(), made);
    Py_ssize_t position = 0;
    PyObject* key = nullptr;
    PyObject* value = nullptr;
    Object own;
    while (PyDict_Next(made.get(), &position, &key, &value)) {
      if (!PyUnicode_CheckExact(key)) return {};
      if (is_plain_scalar(value)) continue;
      own = copy(value, 2);  // referred to by the source and by its copy
      if (!own) return {};
      checked(PyDict_SetItem(made.get(), key, own.get()));
    }
    return made;
  }

  Object copy_list(Ref source, bool shared) {
    const Py_ssize_t size = PyList_GET_SIZE(source.get());
    Object made = Object::take(PyList_New(size));
    if (shared) copies_.emplace(source.get(), made);
    for (Py_ssize_t i = 0; i < size; ++i) {
      const Object item = source.item(i);
      Object own = copy(item, 2);
      if (!own) return {};
      PyList_SET_ITEM(made.get(), i, own.release());
    }
    return made;
  }

  std::unordered_map<PyObject*, Object> copies_;
};

bool is_hosts_own(Ref function) {
  static PyObject* own = nullptr;
  if (own == nullptr) own = import_from("copy", "deepcopy").release();
  return function.is(own);
}

}  // namespace

Object deep_copy(Ref value, Ref bound) {
  if (is_hosts_own(bound))
    if (Object copy = PlainCopy{}.copy(value, 0)) return copy;
  return bound(value);
}

}  // namespace graph_data
