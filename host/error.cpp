#include "error.hpp"

namespace host {

void raise_object(Ref exception) {
  if (!PyExceptionInstance_Check(exception.get())) {  // what a replaced error class made
    PyErr_SetString(PyExc_TypeError, "exceptions must derive from BaseException");
    throw Error{};
  }
  PyErr_SetObject(reinterpret_cast<PyObject*>(exception.type()), exception.get());
  throw Error{};
}

void raise(PyObject* type, Pieces message) { raise_object(Ref{type}(text(message))); }

void raise_from(Ref cause, Ref exception) {
  if (PyExceptionInstance_Check(exception.get()))
    PyException_SetCause(exception.get(), cause.is_none() ? nullptr : Py_NewRef(cause.get()));
  raise_object(exception);
}

void raise_system_error() {
  PyErr_SetFromErrno(PyExc_OSError);
  throw Error{};
}

Caught::Caught() : error_(Object::adopt(PyErr_GetRaisedException())) {
  outer_ = Object::adopt(std::exchange(interpreter::handled_error(), Py_NewRef(error_.get())));
}

Caught::~Caught() {
  if (attached()) Object::adopt(std::exchange(interpreter::handled_error(), outer_.release()));
}

bool Caught::is(Ref classes) const {
  return PyErr_GivenExceptionMatches(error_.get(), classes.get()) != 0;
}

void add_to_traceback(std::string_view declaration, Place place) {
  const std::string name{declaration.substr(0, declaration.find('('))};
  interpreter::add_to_traceback(name.c_str(), place.file_name(), static_cast<int>(place.line()));
}

void Caught::rethrow() const {
  PyErr_SetRaisedException(Py_NewRef(error_.get()));
  throw Error{};
}

}  // namespace host
