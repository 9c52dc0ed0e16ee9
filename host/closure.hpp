// Functions made while the program runs, each with values of its own, like the host's nested
// functions:
//
//   make_closure("on_error(error)", errors, [](Ref errors, Ref error) { append(errors, error); });
//
// The values stand between the declaration and the code, which gets them before the arguments of
// the call. They live as long as the function and stay as they are; what is to change stands in a
// list, a dictionary or an object. The code itself captures nothing (that does not compile), so
// the garbage collector sees every reference, and callbacks may lead back to their owner.
#pragma once

#include "collector.hpp"
#include "function.hpp"

#include <tuple>

namespace host {

namespace detail {

// How a value is kept: a reference as an owned one.
template <class T>
using Kept = std::conditional_t<std::constructible_from<Ref, T>, Object, std::decay_t<T>>;

template <class Code, class... K>
class ClosureBody;

template <class R, class... P, class... K>
class ClosureBody<R (*)(P...), K...> final : public Body {
  static_assert(!((is_view<K> || std::is_pointer_v<K>) || ...), "it may outlive what it shows");
  static constexpr std::size_t parameters = sizeof...(P) - sizeof...(K);

 public:
  using Code = R (*)(P...);
  ClosureBody(const char* text, Place place, Code code, K... kept)
      : Body(text, place), code_(code), kept_(std::move(kept)...) {}

  void visit(Visit show, void* context) const override {
    std::apply([&](const K&... kept) { (show_held(kept, show, context), ...); }, kept_);
  }
  std::size_t arity() const override { return parameters; }

 private:
  Object run(PyObject* const* values) override {
    return std::apply([&](const K&... kept) {
      return as_object<R>([&] {
        return std::apply([&](auto&&... given) { return code_(kept..., std::move(given)...); },
                          converted<std::tuple<P...>, sizeof...(K)>(
                              values, std::make_index_sequence<parameters>{}));
      });
    }, kept_);
  }

  Code code_;
  std::tuple<K...> kept_;
};

}  // namespace detail

// The text of a declaration, and where it stands.
struct DeclaredHere {
  consteval DeclaredHere(const char* text, Place place = Place::current())
      : text(text), place(place) {}
  const char* text;
  Place place;
};

template <class... A>
Object make_closure(DeclaredHere declared, const A&... kept_and_code) {
  constexpr std::size_t kept = sizeof...(A) - 1;
  const auto given = std::tie(kept_and_code...);
  using Given = std::tuple<A...>;
  static_assert(std::is_empty_v<std::tuple_element_t<kept, Given>>,
                "the code is a lambda that captures nothing: hand the values over before it");
  // Read once for every place in the program: each lambda has a type of its own.
  static const Declaration* declaration = nullptr;

  return [&]<std::size_t... I>(std::index_sequence<I...>) {
    const auto code = +std::get<kept>(given);
    using Made = detail::ClosureBody<std::remove_const_t<decltype(code)>,
                                     detail::Kept<std::tuple_element_t<I, Given>>...>;
    auto body = std::make_unique<Made>(declared.text, declared.place, code, std::get<I>(given)...);
    if (declaration == nullptr) declaration = &declare(*body);
    return make_callable(*declaration, std::move(body));
  }(std::make_index_sequence<kept>{});
}

}  // namespace host
