// A module: what its body binds, in order, and the late look at its names afterwards.
//
//   HOST_MODULE(rudhaven, "Values of the marginal-improvement contract.") {
//     module.imports("math");
//     module.bind(is_finite_number, has_non_finite_number);
//   }
#pragma once

#include "function.hpp"
#include "record.hpp"

namespace host {

// `from module import name`, with the host's fall-back to a submodule of that name.
Object import_from(const char* module, const char* name);
Object import_module(const char* module);

// The value of a Python expression over this module's names; for constants that are written
// best in the host's own notation.
Object evaluate(const char* expression);

// What the module binds under a name at this moment: bound("os"_n).call("getpid"_n)
Object bound(Ref name);

// A name of this module, read anew at each use, so that rebinding it takes effect.
class Global {
 public:
  explicit Global(const char* name) : name_(name) {}

  const char* name() const { return name_; }
  Object get() const;
  operator Object() const { return get(); }
  Object operator()(Arguments arguments) const { return get()(arguments); }
  template <class... A>
  Object operator()(A&&... arguments) const {
    return get()(std::forward<A>(arguments)...);
  }
  template <class T>
  void set(const T& value) const {
    set_object(to_object(value));
  }

 private:
  void set_object(Ref value) const;

  const char* name_;
  mutable PyObject* interned_ = nullptr;
  mutable PyObject* value_ = nullptr;       // held by the module's names as long as they are these
  mutable std::uint64_t seen_version_ = 0;  // of the names, when the value was looked up
};

// A constant with a C++ type: `Constant<double> poll_seconds{"_POLL_SECONDS", 0.1};`
template <class T>
class Constant : public Global {
 public:
  Constant(const char* name, T initial) : Global(name), initial_(initial) {}

  T value() const { return from_object<T>(get()); }
  operator T() const { return value(); }
  const T& initial() const { return initial_; }

 private:
  T initial_;
};

// What a module's body writes into.
class Module {
 public:
  explicit Module(Ref module) : module_(module) {}

  // Functions, constants, records: each under its own name, in this order.
  template <class... T>
  void bind(T&... things) {
    (add(things), ...);
  }

  template <class T>
  void set(const char* name, const T& value) {
    Global{name}.set(value);
  }

  // `import a.b as name`
  void imports(const char* module, const char* name = nullptr);
  // `from module import name as alias`
  void imports_from(const char* module, const char* name, const char* alias = nullptr);

  // The names for `from module import *`.
  void exports(std::initializer_list<const char*> names);

  // Before the functions are bound.
  void documentation_shows_signatures() { host::documentation_shows_signatures = true; }

 private:
  void add(NamedFunction& function);
  void add(const Record& record);
  template <class T>
  void add(const Constant<T>& constant) {
    constant.set(constant.initial());
  }

  Object module_;
};

PyObject* define_module(const char* name, const char* documentation, void (*body)(Module&));

}  // namespace host

// Defines the module of this library; what follows is the module's body.
#define HOST_MODULE(name, documentation)                                        \
  static void run_module_body(host::Module&);                                   \
  extern "C" __attribute__((visibility("default"))) PyObject* PyInit_##name() { \
    return host::define_module(#name, documentation, run_module_body);          \
  }                                                                             \
  static void run_module_body([[maybe_unused]] host::Module& module)
