// What kind of value something is. "Exactly this type", "this type or a subclass" and "anything
// with the interface" are three different questions: the first two are PyDict_CheckExact and
// PyDict_Check, these are the third.
#pragma once

#include "object.hpp"

namespace host {

bool is_mapping(Ref value);   // collections.abc.Mapping
bool is_sequence(Ref value);  // collections.abc.Sequence

// A text, of a subclass, too.
inline bool is_text(Ref value) { return PyUnicode_Check(value.get()); }
inline bool is_text(Ref value, const char* text) {  // this one, in ASCII
  return is_text(value) && PyUnicode_CompareWithASCIIString(value.get(), text) == 0;
}
inline bool is_filled_text(Ref value) {
  return is_text(value) && PyUnicode_GET_LENGTH(value.get()) > 0;
}

// Whether two texts are equal; interned ones are the same object or differ.
inline bool is_same_text(Ref a, Ref b) {
  if (a.is(b)) return true;
  return !(PyUnicode_CHECK_INTERNED(a.get()) && PyUnicode_CHECK_INTERNED(b.get())) &&
         PyUnicode_Compare(a.get(), b.get()) == 0;
}

// A list or a tuple, of a subclass, too.
inline bool is_list_or_tuple(Ref value) {
  return PyList_Check(value.get()) || PyTuple_Check(value.get());
}

// An integer, of a subclass, too; a boolean is none.
inline bool is_integer(Ref value) {
  return PyLong_Check(value.get()) && !PyBool_Check(value.get());
}

inline bool is_callable(Ref value) { return PyCallable_Check(value.get()) != 0; }

// An exact text, integer, float or boolean, or None: what runs no caller's code.
inline bool is_plain_scalar(Ref value) {
  const PyTypeObject* type = value.type();
  return type == &PyUnicode_Type || type == &PyFloat_Type || type == &PyLong_Type ||
         type == &PyBool_Type || value.is_none();
}

}  // namespace host
