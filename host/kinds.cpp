#include "kinds.hpp"

namespace host {

namespace {

// Asks an abstract base class, which is imported once.
bool answers_to(Ref value, const char* interface, PyObject*& imported) {
  if (imported == nullptr) {
    const Object module = Object::take(PyImport_ImportModule("collections.abc"));
    imported = Object::take(PyObject_GetAttrString(module.get(), interface)).release();
  }
  return value.isinstance(imported);
}

}  // namespace

bool is_mapping(Ref value) {
  static PyObject* interface = nullptr;
  if (PyDict_Check(value.get())) return true;
  if (is_plain_scalar(value) || PyList_CheckExact(value.get()) || PyTuple_CheckExact(value.get()))
    return false;
  return answers_to(value, "Mapping", interface);
}

bool is_sequence(Ref value) {
  static PyObject* interface = nullptr;
  if (is_list_or_tuple(value) || is_text(value)) return true;
  if (is_plain_scalar(value) || PyDict_CheckExact(value.get())) return false;
  return answers_to(value, "Sequence", interface);
}

}  // namespace host
