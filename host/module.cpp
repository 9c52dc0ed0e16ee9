#include "module.hpp"

#include "entry.hpp"

namespace host {

namespace {

// By what stands in the module's builtins, as an import statement does. The running frame may have
// none: a named tuple is made by such code, and there the collector may call a destructor.
Object import_with(const char* module, Ref names) {
  const Object import = Ref{module_names}.item("__builtins__"_n).item("__import__"_n);
  return import(module, Ref{module_names}, None, names, 0);
}

}  // namespace

Object import_module(const char* module) {
  // With a list of names the import gives the module itself, not its outermost package. This name
  // every module has, so nothing else is imported on its account.
  return import_with(module, make_tuple("__name__"_n));
}

Object import_from(const char* module, const char* name) {
  const Object names = make_tuple(name);
  const Object parent = import_with(module, names);
  if (Object found = parent.find_attr(names.item(0))) return found;
  // A submodule that is still loading is not an attribute of its package yet.
  const Object path = text(module, ".", name);
  if (Object found = Object::adopt(PyImport_GetModule(path.get()))) return found;
  if (PyErr_Occurred()) throw Error{};
  const Object message = text("cannot import name '", name, "' from '", module, "'");
  PyErr_SetImportError(message.get(), to_object(module).get(), nullptr);
  throw Error{};
}

Object evaluate(const char* expression) {
  return Object::take(PyRun_String(expression, Py_eval_input, module_names, module_names));
}

Object bound(Ref name) {
  PyObject* const found = PyDict_GetItemWithError(module_names, name.get());
  if (found == nullptr && PyErr_Occurred()) throw Error{};  // a replaced function gave the name
  if (found == nullptr) raise(PyExc_NameError, "name '", name, "' is not defined");
  return Ref{found};
}

Object Global::get() const {
  if (interned_ == nullptr) interned_ = Object::take(PyUnicode_InternFromString(name_)).release();
  if (seen_version_ != names_version()) {
    value_ = bound(interned_).get();
    seen_version_ = names_version();
  }
  return Ref{value_};
}

void Global::set_object(Ref value) const {
  checked(PyDict_SetItemString(module_names, name_, value.get()));
}

void Module::imports(const char* module, const char* name) {
  set(name != nullptr ? name : module, import_module(module));
}

void Module::imports_from(const char* module, const char* name, const char* alias) {
  set(alias != nullptr ? alias : name, host::import_from(module, name));
}

void Module::exports(std::initializer_list<const char*> names) {
  Object list = make_list();
  for (const char* name : names) append(list, name);
  set("__all__", list);
}

void Module::add(NamedFunction& function) {
  const Object callable = function.make();
  module_.set_attr(callable.attr("__name__"_n), callable);
}

void Module::add(const Record& record) {
  const Object type = record.make();
  module_.set_attr(type.attr("__name__"_n), type);
}

namespace {

void (*module_body)(Module&);

// A module that is loaded anew takes the place of the former one, if it loads.
int execute(PyObject* object) {
  // Held for good: functions may outlive their module.
  PyObject* const former = std::exchange(module_names, Py_NewRef(PyModule_GetDict(object)));
  PyObject* const done = answer([object]() -> Object {
    Ref{module_names}.set_item("__builtins__"_n, Ref{PyEval_GetBuiltins()});
    Module module{object};
    module_body(module);
    return None;
  });
  if (done != nullptr) return 0;
  if (former != nullptr) module_names = former;
  return -1;
}

}  // namespace

// In two phases: while the body runs, the module is in sys.modules already, as an import cycle
// and `dataclass` need it.
PyObject* define_module(const char* name, const char* documentation, void (*body)(Module&)) {
  static PyModuleDef_Slot slots[] = {{Py_mod_exec, reinterpret_cast<void*>(execute)}, {0, nullptr}};
  static PyModuleDef definition = {
      PyModuleDef_HEAD_INIT, name, documentation, 0, nullptr, slots, nullptr, nullptr, nullptr};
  module_body = body;
  return PyModuleDef_Init(&definition);
}

}  // namespace host
