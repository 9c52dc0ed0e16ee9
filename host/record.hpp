// Records and classes. Both are the host's own kinds: a record is its dataclass applied to a
// field table, a class is made by its metaclass, as a class statement does it, so that replacing,
// comparing, copying, pickling and subclassing are the real ones.
#pragma once

#include "function.hpp"

#include <initializer_list>

namespace host {

// What stands in the body of a class.
class ClassBody {
 public:
  explicit ClassBody(const char* name, const char* documentation = nullptr);

  template <class... M>
  ClassBody& methods(M&... methods) {
    (add_method(methods.make()), ...);
    return *this;
  }
  // Methods wrapped by one of the host's descriptors.
  template <class M>
  ClassBody& property(M& getter) {
    return add_wrapped("property", getter.make());
  }
  template <class M>
  ClassBody& class_method(M& method) {
    return add_wrapped("classmethod", method.make());
  }
  template <class M>
  ClassBody& static_method(M& method) {
    return add_wrapped("staticmethod", method.make());
  }
  template <class T>
  ClassBody& set(const char* name, const T& value) {
    namespace_.set_item(std::string_view{name}, value);
    return *this;
  }

  Object make(std::initializer_list<Ref> bases = {}) const;  // an enumeration, if a base is one

 private:
  void add_method(Ref method);
  ClassBody& add_wrapped(const char* wrapper, Ref method);

  const char* name_;
  Object namespace_;
};

struct RecordOptions {
  bool frozen = false;
  bool eq = true;
  bool order = false;
  bool slots = false;
};

// A record, declared like a function: "Pair(left: int, *, right: int = 0)", below it the
// documentation. `field(default_factory=…)` may stand as a default. Called from C++ it makes an
// instance of whatever is bound under its name.
class Record {
 public:
  explicit Record(const char* text, RecordOptions options = {},
                  void (*members)(ClassBody&) = nullptr)
      : text_(text), options_(options), members_(members) {}
  Record(const Record&) = delete;
  Record& operator=(const Record&) = delete;

  Object make() const;  // the class

  Object type() const;  // the class that is bound under the record's name
  Object operator()(Arguments arguments) const { return type()(arguments); }
  template <class... A>
  Object operator()(A&&... arguments) const {
    detail::check_order<A...>();
    return (*this)(Arguments{arguments...});
  }

 private:
  const char* text_;
  RecordOptions options_;
  void (*members_)(ClassBody&);
  mutable PyObject* name_ = nullptr;  // set by `make`, and held for the life of the process
};

}  // namespace host
