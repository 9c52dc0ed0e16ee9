// Functions: a text that declares one and a C++ body behind it, as an object that callers can
// call, inspect, pickle and replace.
//
//   Function<bool(Ref)> is_finite_number{"_is_finite_number(value)", [](Ref value) { … }};
//
// C++ calls it like a function, by name: what is bound in the module under that name at this
// moment is what runs. As long as that is the function itself, the body runs directly.
//
//   fresh_graphs(ctx, 3, rng);           a replacement gets them as the declaration says
//   fresh_graphs(ctx, 3, "rng"_k = rng); as this call says, as in the host's language
//   fresh_graphs(ctx);                   the same; the rest has defaults
#pragma once

#include "collector.hpp"
#include "convert.hpp"
#include "error.hpp"
#include "signature.hpp"

#include <cstdint>
#include <memory>

namespace host {

// The C++ side of a callable: its declaration, which must last as long as the process, and its
// code. Values come in declared order, borrowed.
class Body {
 public:
  Body(const char* text, Place place) : text_(text), place_(place) {}
  virtual ~Body() = default;
  Body(const Body&) = delete;
  Body& operator=(const Body&) = delete;

  const char* text() const { return text_; }
  virtual Object run(PyObject* const* values) = 0;
  virtual std::size_t arity() const = 0;
  virtual void visit(Visit, void*) const {}

  void add_to_traceback() const { host::add_to_traceback(text_, place_); }

 private:
  const char* text_;
  Place place_;
};

namespace detail {

template <class T>
const T& value_of(const T& argument) {
  return argument;
}
template <class T>
const T& value_of(const KeywordArgument<T>& argument) {
  return argument.value;
}

template <class T>
Ref name_of(const T&) {
  return {};
}
template <class T>
Ref name_of(const KeywordArgument<T>& argument) {
  return argument.name;
}

// Whether a value only points into an object, or holds something that does.
template <class T>
inline constexpr bool is_view = false;
template <>
inline constexpr bool is_view<Ref> = true;
template <>
inline constexpr bool is_view<std::string_view> = true;
template <template <class...> class Holder, class... T>
inline constexpr bool is_view<Holder<T...>> = (is_view<T> || ...);

// What the host gets from code that returns an R.
template <class R, class Run>
Object as_object(Run run) {
  if constexpr (std::same_as<R, void>) {
    run();
    return None;
  } else {
    return to_object<R>(run());
  }
}

template <class R, class... A, std::size_t... I>
Object run_with(R (*code)(A...), PyObject* const* values, std::index_sequence<I...>) {
  return as_object<R>([&] { return code(from_object<std::remove_cvref_t<A>>(values[I])...); });
}

}  // namespace detail

// Reads the text of a body; it lasts as long as the process.
const Declaration& declare(const Body& body);

Object make_callable(const Declaration& declaration, Body* body);
Object make_callable(const Declaration& declaration, std::unique_ptr<Body> body);  // its own

// The names of the module that this library is, as a dictionary; set when the module loads.
extern PyObject* module_names;

// Whether the documentation of its functions begins with their signature. Without it, only a
// function that has no other documentation shows its signature.
extern bool documentation_shows_signatures;

// Changes whenever any of the module's names is bound anew.
inline std::uint64_t names_version() { return interpreter::version_of(module_names); }

// A function of the module, reached by its name once it is bound there.
class NamedFunction : public Body {
 public:
  using Body::Body;

  Object make();  // a new callable; from now on it is the module's own

  // Whether the module's name still stands for this function. Code that does the work of
  // several functions at once may do so only while all of them are their own.
  bool own() const { return seen_version_ == names_version() || look_up(); }

 protected:
  Object now_bound() const;
  // Calls what is bound now, with one value a parameter.
  Object call_bound(PyObject* const* values) const;
  // Whether a call with these names, null for a positional argument, gives every parameter in
  // its place.
  bool in_order(std::initializer_list<Ref> names) const;

 private:
  bool look_up() const;

  PyObject* callable_ = nullptr;            // held for the life of the process
  mutable std::uint64_t seen_version_ = 0;  // of the module's names, when last found in place
};

template <class... F>
bool all_own(const F&... functions) {
  return (functions.own() && ...);
}

template <class Signature>
class Function;

template <class R, class... A>
class Function<R(A...)> final : public NamedFunction {
  static_assert(!detail::is_view<R>, "what a replacement returns lives only as an Object");

 public:
  using Code = R (*)(A...);
  Function(const char* text, Code code, Place place = Place::current())
      : NamedFunction(text, place), code_(code) {}

  R operator()(A... arguments) const {
    if (own()) return run_code(arguments...);
    return [this](const auto&... held) {
      PyObject* const values[] = {held.get()..., nullptr};
      return from_object<R>(call_bound(values));
    }(detail::hold(arguments)...);
  }

  template <class... B>
    requires(sizeof...(B) < sizeof...(A) || (detail::is_keyword<B> || ...))
  R operator()(const B&... arguments) const {
    if constexpr (sizeof...(B) == sizeof...(A))
      if (own() && in_order({detail::name_of(arguments)...}))
        return run_code(detail::value_of(arguments)...);
    return from_object<R>(now_bound()(arguments...));
  }

 private:
  R run_code(A... arguments) const {
    try {
      return code_(arguments...);
    } catch (const Error&) {
      add_to_traceback();
      throw;
    }
  }
  Object run(PyObject* const* values) override {
    return detail::run_with(code_, values, std::index_sequence_for<A...>{});
  }
  std::size_t arity() const override { return sizeof...(A); }

  Code code_;
};

// A method, declared as "Class.name(self, …)"; the first parameter is there for one that gets the
// instance or the class. C++ calls it through these, so that a subclass or the instance itself can
// have another one.
template <class Signature>
class Method;

template <class R, class... A>
class Method<R(A...)> final : public Body {
 public:
  using Code = R (*)(A...);
  Method(const char* text, Code code, Place place = Place::current())
      : Body(text, place), code_(code) {}

  Object make() { return make_callable(declare(*this), this); }

 private:
  Object run(PyObject* const* values) override {
    return detail::run_with(code_, values, std::index_sequence_for<A...>{});
  }
  std::size_t arity() const override { return sizeof...(A); }

  Code code_;
};

}  // namespace host
