#include "function.hpp"

#include "entry.hpp"
#include "module.hpp"

#include <structmember.h>

namespace host {

PyObject* module_names = nullptr;
bool documentation_shows_signatures = false;

namespace {

constexpr std::size_t most_parameters = 64;

struct Callable {
  PyObject ob_base;
  PyObject* attributes;
  PyObject* weak_references;
  PyObject* name;
  PyObject* qualified_name;
  PyObject* module;
  PyObject* documentation;
  PyObject* defaults;
  PyObject* keyword_defaults;
  PyObject* annotations;
  const Declaration* declaration;
  Body* body;
  bool owns_body;
  PyObject* names;  // those of the module that it was made for, held for good
};

Callable* as_callable(PyObject* object) { return reinterpret_cast<Callable*>(object); }

PyObject* call(PyObject* self, PyObject* arguments, PyObject* keywords) {
  const Callable& callable = *as_callable(self);
  module_names = callable.names;  // a second copy of the module may have been loaded meanwhile
  bool entered = false;
  PyObject* const result = answer([&] {
    PyObject* values[most_parameters];
    Object made[2];
    callable.declaration->fit(arguments, keywords, values, made);
    entered = true;
    return callable.body->run(values);
  });
  if (result == nullptr && entered) callable.body->add_to_traceback();
  return result;
}

PyObject* bind_to_instance(PyObject* self, PyObject* instance, PyObject*) {
  return instance == nullptr ? Py_NewRef(self) : PyMethod_New(self, instance);
}

PyObject* represent(PyObject* self) {
  return answer([self] {
    const Object name = Ref{self}.attr("__qualname__"_n);
    return Object::take(PyUnicode_FromFormat("<function %S at %p>", name.get(), self));
  });
}

int traverse(PyObject* self, visitproc visit, void* arg) {
  Py_VISIT(as_callable(self)->attributes);
  return traverse_held(*as_callable(self)->body, visit, arg);
}

int clear(PyObject* self) {
  Py_CLEAR(as_callable(self)->attributes);
  return 0;
}

void deallocate(PyObject* self) {
  Callable* const callable = as_callable(self);
  PyObject_GC_UnTrack(self);
  Py_TRASHCAN_BEGIN(self, deallocate);  // functions may hold each other in a long chain
  if (callable->weak_references != nullptr) PyObject_ClearWeakRefs(self);
  for (PyObject* held : {callable->attributes, callable->name, callable->qualified_name,
                         callable->module, callable->documentation, callable->defaults,
                         callable->keyword_defaults, callable->annotations})
    Py_XDECREF(held);
  if (callable->owns_body) delete callable->body;
  PyObject_GC_Del(self);
  Py_TRASHCAN_END;
}

PyObject* signature(PyObject* self, void*) {
  return answer([self] { return as_callable(self)->declaration->signature(); });
}

// Where annotations are looked up.
PyObject* globals(PyObject* self, void*) { return Py_NewRef(as_callable(self)->names); }

// Whoever asks a function for its code wants to know whether it is a coroutine, or the like.
PyObject* code(PyObject*, void*) { return reinterpret_cast<PyObject*>(PyCode_NewEmpty("", "", 0)); }

// Pickled and copied by name, like the host's own functions.
PyObject* reduce(PyObject* self, PyObject*) {
  return answer([self] { return Ref{self}.attr("__qualname__"_n); });
}

PyTypeObject* callable_type() {
  static PyMemberDef members[] = {
      {"__name__", T_OBJECT, offsetof(Callable, name), 0, nullptr},
      {"__qualname__", T_OBJECT, offsetof(Callable, qualified_name), 0, nullptr},
      {"__module__", T_OBJECT, offsetof(Callable, module), 0, nullptr},
      {"__doc__", T_OBJECT, offsetof(Callable, documentation), 0, nullptr},
      {"__defaults__", T_OBJECT, offsetof(Callable, defaults), READONLY, nullptr},
      {"__kwdefaults__", T_OBJECT, offsetof(Callable, keyword_defaults), READONLY, nullptr},
      {"__annotations__", T_OBJECT, offsetof(Callable, annotations), 0, nullptr},
      {nullptr, 0, 0, 0, nullptr}};
  static PyGetSetDef computed[] = {
      {"__signature__", signature, nullptr, nullptr, nullptr},
      {"__globals__", globals, nullptr, nullptr, nullptr},
      {"__code__", code, nullptr, nullptr, nullptr},
      {"__class__", shown_class<&PyFunction_Type>, nullptr, nullptr, nullptr},
      {"__dict__", PyObject_GenericGetDict, PyObject_GenericSetDict, nullptr, nullptr},
      {nullptr, nullptr, nullptr, nullptr, nullptr}};
  static PyMethodDef methods[] = {{"__reduce__", reduce, METH_NOARGS, nullptr},
                                  {nullptr, nullptr, 0, nullptr}};
  static PyTypeObject type = {PyVarObject_HEAD_INIT(nullptr, 0)};
  if (type.tp_name != nullptr) return &type;

  type.tp_name = "function";
  type.tp_basicsize = sizeof(Callable);
  type.tp_flags = Py_TPFLAGS_DEFAULT | Py_TPFLAGS_HAVE_GC | Py_TPFLAGS_METHOD_DESCRIPTOR;
  type.tp_dictoffset = offsetof(Callable, attributes);
  type.tp_weaklistoffset = offsetof(Callable, weak_references);
  type.tp_call = call;
  type.tp_descr_get = bind_to_instance;
  type.tp_repr = represent;
  type.tp_traverse = traverse;
  type.tp_clear = clear;
  type.tp_dealloc = deallocate;
  type.tp_members = members;
  type.tp_getset = computed;
  type.tp_methods = methods;
  checked(PyType_Ready(&type));
  return &type;
}

// What the module's own functions show; the signature stands for a missing text.
Object documentation(const Declaration& declaration) {
  if (!declaration.documentation) return declaration.line;
  const bool is_method = !declaration.name.is(declaration.qualified_name);
  if (!documentation_shows_signatures || is_method) return declaration.documentation;
  return text(declaration.line, "\n", declaration.documentation);
}

Object make(const Declaration& declaration, Ref documentation, Body* body, bool owns_body) {
  const Object defaults = declaration.positional_defaults();
  const Object keyword_defaults = declaration.keyword_defaults();
  const Object annotations = declaration.annotations();
  const Object module = bound("__name__"_n);

  auto* const callable = PyObject_GC_New(Callable, callable_type());
  if (callable == nullptr) throw Error{};
  callable->attributes = nullptr;
  callable->weak_references = nullptr;
  callable->name = Py_NewRef(declaration.name.get());
  callable->qualified_name = Py_NewRef(declaration.qualified_name.get());
  callable->module = Py_NewRef(module.get());
  callable->documentation = Py_NewRef(documentation.get());
  callable->defaults = Py_NewRef(defaults.get());
  callable->keyword_defaults = Py_NewRef(keyword_defaults.get());
  callable->annotations = Py_NewRef(annotations.get());
  callable->declaration = &declaration;
  callable->body = body;
  callable->owns_body = owns_body;
  callable->names = module_names;
  PyObject_GC_Track(reinterpret_cast<PyObject*>(callable));
  return Object::take(reinterpret_cast<PyObject*>(callable));
}

}  // namespace

const Declaration& declare(const Body& body) {
  auto declaration = std::make_unique<Declaration>(Declaration::parse(body.text(), module_names));
  if (declaration->parameters.size() != body.arity() || body.arity() > most_parameters)
    raise(PyExc_SystemError, "declaration does not fit its code: ", declaration->line);
  return *declaration.release();
}

Object make_callable(const Declaration& declaration, Body* body) {
  return make(declaration, documentation(declaration), body, false);
}

Object make_callable(const Declaration& declaration, std::unique_ptr<Body> body) {
  const Object documentation = declaration.documentation ? declaration.documentation : None;
  const Object callable = make(declaration, documentation, body.get(), true);
  body.release();
  return callable;
}

Object NamedFunction::make() {
  const Object callable = make_callable(declare(*this), this);
  callable_ = Py_NewRef(callable.get());
  seen_version_ = 0;
  return callable;
}

bool NamedFunction::look_up() const {
  const std::uint64_t version = names_version();
  const Object found = bound(as_callable(callable_)->declaration->name);
  if (found.type() != callable_type() || as_callable(found.get())->body != this) return false;
  seen_version_ = version;
  return true;
}

Object NamedFunction::call_bound(Arguments arguments) const {
  const Declaration& declaration = *as_callable(callable_)->declaration;
  const Object callee = bound(declaration.name);
  if (arguments.size() != arity() || detail::names_any(arguments)) return callee(arguments);
  PyObject* values[most_parameters];
  detail::lay_out(arguments, values);
  return declaration.call(callee, values);
}

bool NamedFunction::lay_in_order(Arguments arguments, PyObject** values) const {
  const Argument* argument = arguments.begin();
  for (const Parameter& parameter : as_callable(callable_)->declaration->parameters) {
    if (parameter.kind == Parameter::rest || parameter.kind == Parameter::keywords) return false;
    const bool is_given =
        argument != arguments.end() && (argument->name() ? parameter.name.is(argument->name())
                                                         : parameter.kind == Parameter::positional);
    if (!is_given && !parameter.fallback) return false;
    *values++ = is_given ? argument++->value().get() : parameter.fallback.get();
  }
  return argument == arguments.end();
}

}  // namespace host
