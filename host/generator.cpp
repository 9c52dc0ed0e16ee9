#include "generator.hpp"

#include "entry.hpp"
#include "error.hpp"

#include <structmember.h>

namespace host {

namespace {

struct Generator {
  PyObject ob_base;
  PyObject* name;
  Steps* steps;  // null once it has ended
  bool started;
  bool running;
};

Generator* as_generator(PyObject* object) { return reinterpret_cast<Generator*>(object); }

void end(Generator& generator) {
  const std::unique_ptr<Steps> steps{std::exchange(generator.steps, nullptr)};
}

void refuse_reentry(const Generator& generator) {
  if (generator.running) raise(PyExc_ValueError, "generator already executing");
}

// The next item, or null at the end.
Object resume(Generator& generator, Ref sent) {
  refuse_reentry(generator);
  if (generator.steps == nullptr) return {};
  if (!generator.started && !sent.is_none())
    raise(PyExc_TypeError, "can't send non-None value to a just-started generator");
  generator.started = generator.running = true;
  try {
    Object item = generator.steps->next(sent);
    generator.running = false;
    if (!item) end(generator);
    return item;
  } catch (const Error&) {
    generator.running = false;
    const Caught error;
    end(generator);
    error.rethrow();
  }
}

PyObject* next(PyObject* self) {
  return answer([self] { return resume(*as_generator(self), None); });
}

PyObject* send(PyObject* self, PyObject* value) {
  return answer([&] {
    Object item = resume(*as_generator(self), value);
    if (!item) raise_object(Ref{PyExc_StopIteration}());
    return item;
  });
}

PyObject* close(PyObject* self, PyObject*) {
  return answer([self]() -> Object {
    refuse_reentry(*as_generator(self));
    end(*as_generator(self));
    return None;
  });
}

// throw(exception), throw(type), throw(type, value[, traceback])
PyObject* throw_into(PyObject* self, PyObject* arguments) {
  return answer([&]() -> Object {
    PyObject* type = nullptr;
    PyObject* value = Py_None;
    PyObject* traceback = Py_None;
    if (!PyArg_UnpackTuple(arguments, "throw", 1, 3, &type, &value, &traceback)) throw Error{};
    refuse_reentry(*as_generator(self));
    Object exception = Ref{type};
    if (PyExceptionClass_Check(type)) {
      const Ref given = value;
      exception = given.isinstance(type) ? Object{given}
                  : given.is_none()      ? Ref{type}()
                                         : Ref{type}(given);
    }
    if (!PyExceptionInstance_Check(exception.get()))
      raise(PyExc_TypeError, "exceptions must be classes or instances deriving from BaseException");
    if (!Ref{traceback}.is_none()) checked(PyException_SetTraceback(exception.get(), traceback));
    end(*as_generator(self));
    raise_object(exception);
  });
}

PyObject* represent(PyObject* self) {
  return PyUnicode_FromFormat("<generator object %U at %p>", as_generator(self)->name, self);
}

struct Visitor {
  visitproc visit;
  void* arg;
  int answer;
};

int traverse(PyObject* self, visitproc visit, void* arg) {
  Visitor visitor{visit, arg, 0};
  if (const Steps* steps = as_generator(self)->steps) {
    steps->visit([](Ref held, void* context) {
      Visitor& visitor = *static_cast<Visitor*>(context);
      if (held && visitor.answer == 0) visitor.answer = visitor.visit(held.get(), visitor.arg);
    }, &visitor);
  }
  return visitor.answer;
}

int clear(PyObject* self) {
  end(*as_generator(self));
  return 0;
}

void deallocate(PyObject* self) {
  PyObject_GC_UnTrack(self);
  end(*as_generator(self));
  Py_XDECREF(as_generator(self)->name);
  PyObject_GC_Del(self);
}

PyTypeObject* generator_type() {
  static PyMemberDef members[] = {{"__name__", T_OBJECT, offsetof(Generator, name), 0, nullptr},
                                  {nullptr, 0, 0, 0, nullptr}};
  static PyMethodDef methods[] = {{"send", send, METH_O, nullptr},
                                  {"throw", throw_into, METH_VARARGS, nullptr},
                                  {"close", close, METH_NOARGS, nullptr},
                                  {nullptr, nullptr, 0, nullptr}};
  static PyTypeObject type = {PyVarObject_HEAD_INIT(nullptr, 0)};
  if (type.tp_name != nullptr) return &type;

  type.tp_name = "generator";
  type.tp_basicsize = sizeof(Generator);
  type.tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_HAVE_GC;
  type.tp_iter = PyObject_SelfIter;
  type.tp_iternext = next;
  type.tp_repr = represent;
  type.tp_traverse = traverse;
  type.tp_clear = clear;
  type.tp_dealloc = deallocate;
  type.tp_members = members;
  type.tp_methods = methods;
  checked(PyType_Ready(&type));
  return &type;
}

}  // namespace

Object make_generator(const char* name, std::unique_ptr<Steps> steps) {
  const Object shown = to_object(name);
  auto* const generator = PyObject_GC_New(Generator, generator_type());
  if (generator == nullptr) throw Error{};
  generator->name = Py_NewRef(shown.get());
  generator->steps = steps.release();
  generator->started = generator->running = false;
  PyObject_GC_Track(reinterpret_cast<PyObject*>(generator));
  return Object::take(reinterpret_cast<PyObject*>(generator));
}

}  // namespace host
