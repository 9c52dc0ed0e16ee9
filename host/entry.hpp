// Where C++ answers to the interpreter.
#pragma once

#include "object.hpp"

#include <exception>
#include <new>

namespace host {

// The result of `act` as the C API wants it; what it throws becomes the interpreter's error.
// Only named kinds are caught: the unwinding that ends a thread has to pass.
template <class Act>
PyObject* answer(Act act) {
  try {
    return act().release();
  } catch (const Error&) {
  } catch (const std::bad_alloc&) {
    PyErr_NoMemory();
  } catch (const std::exception& error) {
    PyErr_SetString(PyExc_SystemError, error.what());
  }
  return nullptr;
}

// `__class__` of an object that stands for one of the host's own kind, as `isinstance` sees it.
template <PyTypeObject* Type>
PyObject* shown_class(PyObject*, void*) {
  return Py_NewRef(reinterpret_cast<PyObject*>(Type));
}

}  // namespace host
