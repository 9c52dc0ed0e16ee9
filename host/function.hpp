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

// The values of a call as the parameters of its code want them, but for those before `First`. They
// are converted in braces: from first to last.
template <class Parameters, std::size_t First, std::size_t... I>
auto converted(PyObject* const* values, std::index_sequence<I...>) {
  return std::tuple<std::remove_cvref_t<std::tuple_element_t<First + I, Parameters>>...>{
      from_object<std::remove_cvref_t<std::tuple_element_t<First + I, Parameters>>>(values[I])...};
}

template <class R, class... A>
Object run_with(R (*code)(A...), PyObject* const* values) {
  return as_object<R>([&] {
    return std::apply(code,
                      converted<std::tuple<A...>, 0>(values, std::index_sequence_for<A...>{}));
  });
}

// The signature of code that captures nothing.
template <class Code>
struct SignatureOf : SignatureOf<decltype(&Code::operator())> {};
template <class Code, class R, class... A>
struct SignatureOf<R (Code::*)(A...) const> {
  using type = R(A...);
};

}  // namespace detail

// Reads the text of a body; it lasts as long as the process.
const Declaration& declare(const Body& body);

Object make_callable(const Declaration& declaration, Body* body);
Object make_callable(const Declaration& declaration, std::unique_ptr<Body> body);  // its own

// The names of the module that this library is, as a dictionary; set when the module loads.
extern PyObject* module_names;

// Whether the documentation of its functions, though not of methods, begins with their signature.
// Without it, only a function that has no other documentation shows its signature.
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
  // Calls what is bound now: as declared when the call gives one value a parameter, as it says
  // when it names some or leaves some out.
  Object call_bound(Arguments arguments) const;
  // Writes the value of each parameter, if the call gives them in their places; what it leaves out
  // has its default.
  bool lay_in_order(Arguments arguments, PyObject** values) const;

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
    return own() ? run_code(arguments...) : run_bound(arguments...);
  }

  // In braces, for what the call itself makes.
  R operator()(Arguments arguments) const {
    PyObject* values[sizeof...(A) + 1];
    if (!own() || !lay_in_order(arguments, values)) return from_object<R>(call_bound(arguments));
    return std::apply([this](auto&&... each) {
      return run_code(std::move(each)...);
    }, detail::converted<std::tuple<A...>, 0>(values, std::index_sequence_for<A...>{}));
  }

  template <class... B>
    requires(sizeof...(B) < sizeof...(A) || detail::order_is_open<B...> ||
             (detail::is_keyword<std::remove_cvref_t<B>> || ...))
  R operator()(B&&... arguments) const {
    detail::check_order<B...>();
    return (*this)(Arguments{arguments...});
  }

 private:
  // Apart from the way that nearly all calls take, which stays short.
  [[gnu::cold, gnu::noinline]] R run_bound(A... arguments) const {
    return from_object<R>(call_bound({arguments...}));
  }
  R run_code(A... arguments) const {
    try {
      return code_(arguments...);
    } catch (const Error&) {
      add_to_traceback();
      throw;
    }
  }
  Object run(PyObject* const* values) override { return detail::run_with(code_, values); }
  std::size_t arity() const override { return sizeof...(A); }

  Code code_;
};

template <class Code>
Function(const char*, Code) -> Function<typename detail::SignatureOf<Code>::type>;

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
  Object run(PyObject* const* values) override { return detail::run_with(code_, values); }
  std::size_t arity() const override { return sizeof...(A); }

  Code code_;
};

template <class Code>
Method(const char*, Code) -> Method<typename detail::SignatureOf<Code>::type>;

}  // namespace host
