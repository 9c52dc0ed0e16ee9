// References to the interpreter's objects, and what one does with them: read attributes and
// items, call, test. Everything here needs the interpreter lock; everything that can fail
// throws `Error` with the interpreter's own error set.
#pragma once

#include "interpreter.hpp"

#include <concepts>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <string_view>
#include <type_traits>
#include <utility>

namespace host {

// Thrown whenever the interpreter's error is set. Catch it by name, never with `catch (...)`:
// a thread that ends with the process is unwound through these frames, too.
struct Error {};

class Object;
class Argument;

// What stands in the braces of `f({first(), second()})`. C++ evaluates a list in braces from first
// to last, while the order in parentheses is open.
using Arguments = std::initializer_list<Argument>;

// A reference that someone else keeps alive: a parameter, or an item of a held container.
// Never name one that a temporary `Object` owns.
class Ref {
 public:
  constexpr Ref() = default;
  constexpr Ref(PyObject* pointer) : pointer_(pointer) {}
  Ref(PyTypeObject* type) : pointer_(reinterpret_cast<PyObject*>(type)) {}

  PyObject* get() const { return pointer_; }
  PyTypeObject* type() const { return Py_TYPE(pointer_); }
  explicit operator bool() const { return pointer_ != nullptr; }

  bool is(Ref other) const { return pointer_ == other.pointer_; }
  bool is_none() const { return pointer_ == Py_None; }
  bool truth() const;             // bool(x)
  bool equals(Ref other) const;   // x == other, without the short cut for identity
  bool less(Ref other) const;     // x < other
  bool greater(Ref other) const;  // x > other
  bool isinstance(Ref classes) const;

  Object attr(Ref name) const;
  Object find_attr(Ref name) const;  // null when the attribute is missing
  Object attr_or(Ref name, Ref fallback) const;
  template <class K>
  Object item(const K& key) const;              // x[key]
  Object item_or(Ref key, Ref fallback) const;  // x.get(key, fallback)
  Py_ssize_t size() const;                      // len(x)
  template <class T>
  bool contains(const T& item) const;  // item in x

  template <class T>
  void set_attr(Ref name, const T& value) const;
  template <class K, class T>
  void set_item(const K& key, const T& value) const;

  // x(arguments…); keyword arguments are written `"name"_k = value` and stand last. When several
  // are made by the call itself, they stand in braces: x({make_one(), make_other()}).
  Object operator()(Arguments arguments) const;
  template <class... A>
  Object operator()(A&&... arguments) const;
  // x(*positional, **named), given as a tuple and a dictionary
  Object apply(Ref positional, Ref named) const;
  // x.name(arguments…)
  Object call(Ref name, Arguments arguments) const;
  template <class... A>
  Object call(Ref name, A&&... arguments) const;

 protected:
  PyObject* pointer_ = nullptr;
};

inline constexpr Ref None{Py_None};

// False on a thread that the interpreter is ending or has let go of the lock on: nothing of
// the interpreter may be touched there. Only an interpreter that is finalizing ends threads, and
// asking for that first is much cheaper than looking up the thread's state.
inline bool attached() {
  return !interpreter::is_finalizing() || interpreter::thread_state() != nullptr;
}

// An owned reference.
class Object : public Ref {
 public:
  Object() = default;
  Object(Ref borrowed) : Ref(borrowed) { Py_XINCREF(pointer_); }
  Object(const Object& other) : Object(static_cast<Ref>(other)) {}
  Object(Object&& other) noexcept : Ref(other.release()) {}
  // Not for destructors: whoever assigns holds the lock.
  Object& operator=(Object other) noexcept {
    if (PyObject* const former = std::exchange(pointer_, other.release())) drop(former);
    return *this;
  }
  ~Object() {
    if (pointer_ != nullptr && attached()) drop(pointer_);
  }

  // Takes over a new reference from the C API; a null one is its way to say that it failed.
  static Object take(PyObject* fresh) {
    if (fresh == nullptr) throw Error{};
    return adopt(fresh);
  }
  // The same where null is an answer and not a failure.
  static Object adopt(PyObject* fresh) {
    Object object;
    object.pointer_ = fresh;
    return object;
  }
  PyObject* release() { return std::exchange(pointer_, nullptr); }

 private:
  static void drop(PyObject* object) {
    if (interpreter::drop(object)) destroy(object);
  }
  static void destroy(PyObject* object) noexcept;
};

// Throws when a C API call answered with an error (a negative number).
inline int checked(int answer) {
  if (answer < 0) throw Error{};
  return answer;
}

// --- names ------------------------------------------------------------------------------

template <std::size_t N>
struct Literal {
  char text[N];
  constexpr Literal(const char (&source)[N]) {
    for (std::size_t i = 0; i < N; ++i) text[i] = source[i];
  }
};

// The interned text, made once. A plain static: a guarded one would hold its lock while another
// thread forks.
template <Literal Name>
Ref interned() {
  static PyObject* name = nullptr;
  if (name == nullptr) {
    name = PyUnicode_InternFromString(Name.text);
    if (name == nullptr) throw Error{};
  }
  return name;
}

template <Literal Name>
Ref operator""_n() {  // "children"_n
  return interned<Name>();
}

template <class T>  // a reference when the value has a name
struct KeywordArgument {
  Ref name;
  const std::remove_reference_t<T>& value;
};

struct Keyword {
  Ref name;
  template <class T>
  KeywordArgument<T> operator=(T&& value) const {
    return {name, value};
  }
};

template <Literal Name>
Keyword operator""_k() {
  return {interned<Name>()};
}

// --- C++ values where an object is expected ---------------------------------------------

template <class T>
Object to_object(const T& value);  // convert.hpp

namespace detail {

template <class T>
inline constexpr bool is_keyword = false;
template <class T>
inline constexpr bool is_keyword<KeywordArgument<T>> = true;

template <class T>
auto hold(const T& value) {
  if constexpr (std::is_base_of_v<Ref, T>)
    return static_cast<Ref>(value);
  else
    return to_object(value);
}

// Whether an argument, of a type as a forwarding reference deduces it, is made by the call itself.
template <class T>
inline constexpr bool is_fresh = std::derived_from<T, Object>;
template <class T>
inline constexpr bool is_fresh<KeywordArgument<T>> = is_fresh<T>;

template <class... A>
inline constexpr bool order_is_open = (0 + ... + is_fresh<A>) > 1;

template <class... A>
constexpr void check_order() {
  static_assert(!order_is_open<A...>,
                "which of these arguments is made first is open: put them in braces");
}

}  // namespace detail

// One argument of a call. Like a `Ref`, it never outlives the expression that it stands in.
class Argument {
 public:
  template <class T>
  Argument(const T& value) {
    if constexpr (std::derived_from<T, Ref>)
      value_ = value;
    else
      value_ = made_ = to_object(value);
  }
  template <class T>
  Argument(const KeywordArgument<T>& argument) : Argument(argument.value) {
    name_ = argument.name;
  }

  Ref name() const { return name_; }  // null for a positional one
  Ref value() const { return value_; }

 private:
  Ref name_;
  Ref value_;
  Object made_;
};

// One that has a name.
class NamedArgument : public Argument {
 public:
  template <class T>
  NamedArgument(const KeywordArgument<T>& argument) : Argument(argument) {}
};

namespace detail {

// Whether some have names: they stand last.
inline bool names_any(Arguments arguments) {
  return arguments.size() > 0 && std::rbegin(arguments)->name();
}

// Writes the arguments to where the interpreter expects them. They stay borrowed.
inline void lay_out(Arguments arguments, PyObject** values) {
  for (const Argument& argument : arguments) *values++ = argument.value().get();
}

}  // namespace detail

template <class... A>
Object Ref::operator()(A&&... arguments) const {
  detail::check_order<A...>();
  return (*this)(Arguments{arguments...});
}

template <class... A>
Object Ref::call(Ref name, A&&... arguments) const {
  detail::check_order<A...>();
  return call(name, Arguments{arguments...});
}

template <class K>
Object Ref::item(const K& key) const {
  if constexpr (std::is_integral_v<K>)
    if ((PyList_CheckExact(pointer_) || PyTuple_CheckExact(pointer_)) && key >= 0 &&
        static_cast<Py_ssize_t>(key) < PySequence_Fast_GET_SIZE(pointer_))
      return Ref{PySequence_Fast_GET_ITEM(pointer_, key)};
  return Object::take(PyObject_GetItem(pointer_, detail::hold(key).get()));
}

template <class T>
bool Ref::contains(const T& item) const {
  return checked(PySequence_Contains(pointer_, detail::hold(item).get())) != 0;
}

template <class T>
void Ref::set_attr(Ref name, const T& value) const {
  checked(PyObject_SetAttr(pointer_, name.get(), detail::hold(value).get()));
}

template <class K, class T>
void Ref::set_item(const K& key, const T& value) const {
  checked(PyObject_SetItem(pointer_, detail::hold(key).get(), detail::hold(value).get()));
}

// --- walking containers -----------------------------------------------------------------

// For loops that call nothing: lets an interrupt end them. Code of the caller may run.
inline void check_signals() { checked(PyErr_CheckSignals()); }

// The same in the `step`th round of a loop, now and then.
inline void check_signals_in(Py_ssize_t step) {
  if (step % 65536 == 65535) check_signals();
}

// for (const Object& item : iterate(anything)), as the host iterates: sound also when the body
// changes a list.
class iterate {
 public:
  explicit iterate(Object iterable)
      : source_(std::move(iterable)),
        indexed_(PyList_CheckExact(source_.get()) || PyTuple_CheckExact(source_.get())) {
    if (!indexed_) source_ = Object::take(PyObject_GetIter(source_.get()));
  }

  class cursor {
   public:
    cursor(Ref source, bool indexed) : source_(source), indexed_(indexed) { ++*this; }
    const Object& operator*() const { return item_; }
    cursor& operator++() {
      check_signals_in(index_);
      if (!indexed_)
        advance();
      else if (index_ < PySequence_Fast_GET_SIZE(source_.get()))
        item_ = Ref{PySequence_Fast_GET_ITEM(source_.get(), index_)};
      else
        item_ = {};
      ++index_;
      return *this;
    }
    bool operator!=(std::nullptr_t) const { return static_cast<bool>(item_); }

   private:
    void advance();

    Ref source_;
    bool indexed_;
    Py_ssize_t index_ = 0;
    Object item_;
  };
  cursor begin() const { return {source_, indexed_}; }
  std::nullptr_t end() const { return nullptr; }

 private:
  Object source_;
  bool indexed_;
};

// for (auto [key, value] : entries(mapping)): the pairs of its items(), in its own order, kept
// alive for the length of the body.
class entries {
 public:
  explicit entries(Ref mapping);

  struct Entry {
    Ref key;
    Ref value;
  };

  class cursor {
   public:
    cursor(Ref dict, Ref iterator) : dict_(dict), iterator_(iterator) {
      if (dict) size_ = PyDict_GET_SIZE(dict.get());
      ++*this;
    }
    Entry operator*() const { return {key_, value_}; }
    cursor& operator++();
    bool operator!=(std::nullptr_t) const { return static_cast<bool>(key_); }

   private:
    void advance();

    Ref dict_;  // set for an exact dict, which is read directly
    Ref iterator_;
    Py_ssize_t size_ = 0;
    Py_ssize_t position_ = 0;
    Object key_;
    Object value_;
  };
  cursor begin() const { return {dict_, iterator_}; }
  std::nullptr_t end() const { return nullptr; }

 private:
  Object dict_;
  Object iterator_;
};

// Stands in every recursion over data that a caller made: too deep ends in RecursionError, and an
// interrupt ends it now and then. As the caller's code may run there, hold what you go on with.
class RecursionGuard {
 public:
  RecursionGuard() {
    if (++entered_ == 0) check_signals();
    if (left_ > 0)
      --left_;
    else if (Py_EnterRecursiveCall(""))
      throw Error{};
  }
  ~RecursionGuard() {
    if (attached()) ++left_;
  }
  RecursionGuard(const RecursionGuard&) = delete;
  RecursionGuard& operator=(const RecursionGuard&) = delete;

 private:
  inline static std::uint16_t entered_ = 0;

  int& left_ = interpreter::depth_left();
};

}  // namespace host
