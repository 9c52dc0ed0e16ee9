#include "object.hpp"

#include "scope.hpp"

#include <alloca.h>

namespace host {

void Object::destroy(PyObject* object) noexcept {
  detail::run_to_the_end([object] { interpreter::destroy(object); });
}

bool Ref::truth() const { return checked(PyObject_IsTrue(pointer_)) != 0; }

bool Ref::equals(Ref other) const {
  return Object::take(PyObject_RichCompare(pointer_, other.pointer_, Py_EQ)).truth();
}

bool Ref::less(Ref other) const {
  return checked(PyObject_RichCompareBool(pointer_, other.pointer_, Py_LT)) != 0;
}

bool Ref::greater(Ref other) const {
  return checked(PyObject_RichCompareBool(pointer_, other.pointer_, Py_GT)) != 0;
}

bool Ref::isinstance(Ref classes) const {
  return checked(PyObject_IsInstance(pointer_, classes.pointer_)) != 0;
}

namespace {

// The names of those arguments that have one, or null.
Object names_of(Arguments arguments) {
  if (!detail::names_any(arguments)) return {};
  const auto* first = arguments.begin();
  while (!first->name()) ++first;
  Object names = Object::take(PyTuple_New(arguments.end() - first));
  for (Py_ssize_t index = 0; first != arguments.end(); ++first)
    PyTuple_SET_ITEM(names.get(), index++, Py_NewRef(first->name().get()));
  return names;
}

// As the interpreter takes it: with a mark that the place before the values is the callee's to use.
std::size_t positional_count(Arguments arguments, Ref names) {
  const std::size_t named = names ? PyTuple_GET_SIZE(names.get()) : 0;
  return (arguments.size() - named) | PY_VECTORCALL_ARGUMENTS_OFFSET;
}

}  // namespace

Object Ref::operator()(Arguments arguments) const {
  const Object names = names_of(arguments);
  auto** const values = static_cast<PyObject**>(alloca((arguments.size() + 1) * sizeof(PyObject*)));
  detail::lay_out(arguments, values + 1);
  return Object::take(
      PyObject_Vectorcall(pointer_, values + 1, positional_count(arguments, names), names.get()));
}

Object Ref::call(Ref name, Arguments arguments) const {
  const Object names = names_of(arguments);
  auto** const values = static_cast<PyObject**>(alloca((arguments.size() + 2) * sizeof(PyObject*)));
  values[1] = pointer_;
  detail::lay_out(arguments, values + 2);
  return Object::take(PyObject_VectorcallMethod(
      name.get(), values + 1, 1 + positional_count(arguments, names), names.get()));
}

Object Ref::apply(Ref positional, Ref named) const {
  return Object::take(PyObject_Call(pointer_, positional.get(), named.get()));
}

Object Ref::attr(Ref name) const { return Object::take(PyObject_GetAttr(pointer_, name.get())); }

Object Ref::find_attr(Ref name) const {
  PyObject* found = nullptr;
  checked(interpreter::find_attribute(pointer_, name.get(), &found));
  return Object::adopt(found);
}

Object Ref::attr_or(Ref name, Ref fallback) const {
  Object found = find_attr(name);
  return found ? found : Object{fallback};
}

Object Ref::item_or(Ref key, Ref fallback) const {
  if (!PyDict_CheckExact(pointer_)) return call("get"_n, key, fallback);
  if (PyObject* const found = PyDict_GetItemWithError(pointer_, key.get())) return Ref{found};
  if (PyErr_Occurred()) throw Error{};
  return fallback;
}

Py_ssize_t Ref::size() const {
  const Py_ssize_t size = PyObject_Size(pointer_);
  if (size < 0) throw Error{};
  return size;
}

void iterate::cursor::advance() {
  item_ = Object::adopt(PyIter_Next(source_.get()));
  if (!item_ && PyErr_Occurred()) throw Error{};
}

entries::entries(Ref mapping) {
  if (PyDict_CheckExact(mapping.get()))
    dict_ = mapping;
  else
    iterator_ = Object::take(PyObject_GetIter(mapping.call("items"_n).get()));
}

entries::cursor& entries::cursor::operator++() {
  check_signals_in(position_);
  if (!dict_) {
    ++position_;
    advance();
    return *this;
  }
  if (PyDict_GET_SIZE(dict_.get()) != size_) {
    PyErr_SetString(PyExc_RuntimeError, "dictionary changed size during iteration");
    throw Error{};
  }
  PyObject* key = nullptr;
  PyObject* value = nullptr;
  PyDict_Next(dict_.get(), &position_, &key, &value);
  key_ = Ref{key};
  value_ = Ref{value};
  return *this;
}

void entries::cursor::advance() {
  key_ = {};
  const Object pair = Object::adopt(PyIter_Next(iterator_.get()));
  if (!pair) {
    if (PyErr_Occurred()) throw Error{};
    return;
  }
  const Object items = Object::take(PySequence_Tuple(pair.get()));
  if (PyTuple_GET_SIZE(items.get()) != 2) {
    PyErr_SetString(PyExc_ValueError, "the items of a mapping must be pairs");
    throw Error{};
  }
  key_ = Ref{PyTuple_GET_ITEM(items.get(), 0)};
  value_ = Ref{PyTuple_GET_ITEM(items.get(), 1)};
}

}  // namespace host
