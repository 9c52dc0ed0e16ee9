/*
 * Lets the interpreter treat a C++ Steps object as a Python generator. Iteration and send both go
 * through resume, which asks the steps for one item and ends the generator when there is none or
 * when an error comes out. close, throw, finalizing and deallocation end it as well, by destroying
 * the steps, whose destructor does the cleanup. A null `steps` pointer is the shared sign of the
 * end, and `running` keeps a generator from being entered again while it computes an item.
 */
#include "generator.hpp"

#include "entry.hpp"

#include <structmember.h>

namespace host {

namespace {

// The interpreter allocates this as raw memory and no constructor runs, so make_generator has to
// fill in the fields. `steps` is an owning pointer, which end deletes.
struct Generator {
  PyObject ob_base;
  const char* name;
  Steps* steps;  // null once it has ended
  Place place;
  bool started;
  bool running;
};

Generator* as_generator(PyObject* object) { return reinterpret_cast<Generator*>(object); }

void end(Generator& generator) {
  // The field is null before the destructor of the steps runs, so code called from there finds the
  // generator ended already, and ending it twice does nothing.
  const std::unique_ptr<Steps> steps{std::exchange(generator.steps, nullptr)};
}

class Running {
 public:
  explicit Running(Generator& generator) : generator_(generator) {
    generator_.started = generator_.running = true;
  }
  ~Running() {
    if (attached()) generator_.running = false;
  }

 private:
  Generator& generator_;
};

void refuse_reentry(const Generator& generator) {
  if (generator.running) raise(PyExc_ValueError, "generator already executing");
}

// The next item, or null at the end.
Object resume(Generator& generator, Ref sent) {
  refuse_reentry(generator);
  // Comes before the check of `sent`: an ended generator reports its end again, whatever is sent
  // to it.
  if (generator.steps == nullptr) return {};
  if (!generator.started && !sent.is_none())
    raise(PyExc_TypeError, "can't send non-None value to a just-started generator");
  // Stands outside the try block, so the flag is still set when the steps are destroyed in the
  // handler. Code run by their destructor then cannot resume this generator.
  const Running running{generator};
  try {
    Object item = generator.steps->next(sent);
    if (!item) end(generator);
    return item;
  } catch (const Error&) {
    // Must come first, while the error is still set, because the line is added to the traceback of
    // that error.
    add_to_traceback(generator.name, generator.place);
    const Caught error;
    end(generator);
    // It would pass for the end of the items.
    if (error.is(PyExc_StopIteration))
      raise_from(error.value(), Ref{PyExc_RuntimeError}("generator raised StopIteration"));
    error.rethrow();
  }
}

PyObject* next(PyObject* self) {
  return answer([self] { return resume(*as_generator(self), None); });
}

PyObject* send(PyObject* self, PyObject* value) {
  return answer([&] {
    Object item = resume(*as_generator(self), value);
    // tp_iternext may report the end by a plain null, but a method that returns null needs an
    // error set, so send raises StopIteration itself.
    if (!item) raise_object(Ref{PyExc_StopIteration}());
    return item;
  });
}

PyObject* close(PyObject* self, PyObject*) {
  return answer([self]() -> Object {
    refuse_reentry(*as_generator(self));
    // The steps are not resumed with a GeneratorExit; destroying them is the whole of closing.
    end(*as_generator(self));
    return None;
  });
}

// throw(exception), throw(type), throw(type, value[, traceback])
PyObject* throw_into(PyObject* self, PyObject* arguments) {
  // The steps do not see the exception: they are destroyed, and it is raised to the caller. The
  // arguments are checked first, so a faulty call leaves the generator as it was.
  return answer([&]() -> Object {
    PyObject* type = nullptr;
    PyObject* value = Py_None;
    PyObject* traceback = Py_None;
    if (!PyArg_UnpackTuple(arguments, "throw", 1, 3, &type, &value, &traceback)) throw Error{};
    refuse_reentry(*as_generator(self));
    Object exception = Ref{type};
    if (PyExceptionClass_Check(type)) {
      const Ref given = value;
      // With type ValueError, a value that is a ValueError is taken as it is, None gives
      // ValueError(), and "x" gives ValueError("x").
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

PyObject* represent_generator(PyObject* self) {
  return PyUnicode_FromFormat("<generator object %s at %p>", as_generator(self)->name, self);
}

int traverse_generator(PyObject* self, visitproc visit, void* arg) {
  const Steps* const steps = as_generator(self)->steps;
  return steps != nullptr ? traverse_held(*steps, visit, arg) : 0;
}

// Not tp_clear: what the destructor of the steps uses must still be whole.
void finalize(PyObject* self) { end(*as_generator(self)); }

void deallocate_generator(PyObject* self) {
  // The collector must not traverse the object while it is being taken apart, and destroying the
  // steps may run code that starts a collection.
  PyObject_GC_UnTrack(self);
  end(*as_generator(self));
  PyObject_GC_Del(self);
}

PyTypeObject* generator_type() {
  static PyMemberDef members[] = {
      {"__name__", T_STRING, offsetof(Generator, name), READONLY, nullptr},
      {nullptr, 0, 0, 0, nullptr}};
  // isinstance also looks at `__class__` when the real type does not match.
  static PyGetSetDef computed[] = {
      {"__class__", shown_class<&PyGen_Type>, nullptr, nullptr, nullptr},
      {nullptr, nullptr, nullptr, nullptr, nullptr}};
  static PyMethodDef methods[] = {{"send", send, METH_O, nullptr},
                                  {"throw", throw_into, METH_VARARGS, nullptr},
                                  {"close", close, METH_NOARGS, nullptr},
                                  {nullptr, nullptr, 0, nullptr}};
  static PyTypeObject type = {PyVarObject_HEAD_INIT(nullptr, 0)};
  // The type is static and filled in on the first call; a name that is set marks it as done.
  if (type.tp_name != nullptr) return &type;

  type.tp_name = "generator";
  type.tp_basicsize = sizeof(Generator);
  type.tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_HAVE_GC;
  type.tp_iter = PyObject_SelfIter;
  type.tp_iternext = next;
  type.tp_repr = represent_generator;
  type.tp_traverse = traverse_generator;
  type.tp_finalize = finalize;
  type.tp_dealloc = deallocate_generator;
  type.tp_members = members;
  type.tp_getset = computed;
  type.tp_methods = methods;
  checked(PyType_Ready(&type));
  return &type;
}

}  // namespace

Object make_generator(const char* name, std::unique_ptr<Steps> steps, Place place) {
  auto* const generator = PyObject_GC_New(Generator, generator_type());
  if (generator == nullptr) throw Error{};
  generator->name = name;
  generator->place = place;
  // Released only after the allocation succeeded; until then the unique_ptr still frees the steps
  // on an error.
  generator->steps = steps.release();
  generator->started = generator->running = false;
  // Tracking comes last, since from here on a collection may call traverse_generator, which reads
  // `steps`.
  PyObject_GC_Track(reinterpret_cast<PyObject*>(generator));
  return Object::take(reinterpret_cast<PyObject*>(generator));
}

}  // namespace host
