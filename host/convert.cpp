#include "convert.hpp"

#include "error.hpp"

#include <limits>

namespace host {

namespace {

Object with_entries(Object dict, Entries entries) {
  for (const NamedArgument& entry : entries)
    checked(PyDict_SetItem(dict.get(), entry.name().get(), entry.value().get()));
  return dict;
}

}  // namespace

Object make_tuple(Arguments items) {
  Object tuple = Object::take(PyTuple_New(std::ssize(items)));
  Py_ssize_t index = 0;
  for (const Argument& item : items)
    PyTuple_SET_ITEM(tuple.get(), index++, Py_NewRef(item.value().get()));
  return tuple;
}

Object make_list(Arguments items) {
  Object list = Object::take(PyList_New(std::ssize(items)));
  Py_ssize_t index = 0;
  for (const Argument& item : items)
    PyList_SET_ITEM(list.get(), index++, Py_NewRef(item.value().get()));
  return list;
}

Object make_dict(Entries entries) { return with_entries(Object::take(PyDict_New()), entries); }

Object copy_with(Ref pattern, Entries entries) {
  return with_entries(Object::take(PyDict_Copy(pattern.get())), entries);
}

Object to_int(Ref value) { return Object::take(PyNumber_Long(value.get())); }

double to_double(Ref value) {
  if (PyFloat_CheckExact(value.get())) return PyFloat_AS_DOUBLE(value.get());
  if (PyLong_CheckExact(value.get())) {
    const double number = PyLong_AsDouble(value.get());
    if (number == -1.0 && PyErr_Occurred()) throw Error{};
    return number;
  }
  // float() also reads text, which PyFloat_AsDouble refuses.
  return PyFloat_AS_DOUBLE(Object::take(PyNumber_Float(value.get())).get());
}

Object to_text(Ref value) {
  return PyUnicode_CheckExact(value.get()) ? Object{value}
                                           : Object::take(PyObject_Str(value.get()));
}

Object as_text(Ref value) {
  return PyUnicode_Check(value.get()) ? Object::take(PyUnicode_FromObject(value.get()))
                                      : to_text(value);
}

Object to_repr(Ref value) { return Object::take(PyObject_Repr(value.get())); }

Object to_list(Ref value) { return Object::take(PySequence_List(value.get())); }

Object to_tuple(Ref value) { return Object::take(PySequence_Tuple(value.get())); }

Object to_dict(Ref value) { return Ref{&PyDict_Type}(value); }

Object exactly(std::size_t count, Ref iterable) {
  Object items = to_tuple(iterable);
  const auto given = static_cast<std::size_t>(items.size());
  if (given > count) raise(PyExc_ValueError, "too many values to unpack (expected ", count, ")");
  if (given < count)
    raise(PyExc_ValueError, "not enough values to unpack (expected ", count, ", got ", given, ")");
  return items;
}

long long to_integer(Ref value) {
  const long long number = PyLong_AsLongLong(value.get());
  if (number == -1 && PyErr_Occurred()) throw Error{};
  return number;
}

long long saturated(Ref value) {
  int overflow = 0;
  const long long number = PyLong_AsLongLongAndOverflow(value.get(), &overflow);
  if (overflow > 0) return std::numeric_limits<long long>::max();
  if (overflow < 0) return std::numeric_limits<long long>::min();
  if (number == -1 && PyErr_Occurred()) throw Error{};
  return number;
}

Object joined(Ref separator, std::span<const Object> texts) {
  static_assert(sizeof(Object) == sizeof(PyObject*));
  const auto* const items = reinterpret_cast<PyObject* const*>(texts.data());
  return Object::take(interpreter::join(separator.get(), items, std::ssize(texts)));
}

Object text(Pieces pieces) {
  static_assert(sizeof(Piece) == sizeof(Object));
  return joined(""_n, {static_cast<const Object*>(pieces.begin()), pieces.size()});
}

std::string_view utf8(Ref text) {
  Py_ssize_t size = 0;
  const char* data = PyUnicode_AsUTF8AndSize(text.get(), &size);
  if (data == nullptr) throw Error{};
  return {data, static_cast<std::size_t>(size)};
}

}  // namespace host
