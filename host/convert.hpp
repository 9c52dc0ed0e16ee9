// Between C++ values and the interpreter's, by the host's own rules.
#pragma once

#include "object.hpp"

#include <array>
#include <concepts>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <tuple>
#include <vector>

namespace host {

// --- from C++ ---------------------------------------------------------------------------

namespace detail {
template <class T>
inline constexpr bool is_optional = false;
template <class T>
inline constexpr bool is_optional<std::optional<T>> = true;
template <class T>
inline constexpr bool is_vector = false;
template <class T>
inline constexpr bool is_vector<std::vector<T>> = true;
template <class T>
concept TupleLike = requires { std::tuple_size<T>::value; };
}  // namespace detail

// These, and `text` below, take their items as a call does: in braces when several are made there.
Object make_tuple(Arguments items);
template <class... A>
  requires(true)  // so that std::make_tuple, which some arguments bring along, stands back
Object make_tuple(A&&... items) {
  detail::check_order<A...>();
  return make_tuple(Arguments{items...});
}

template <class T>
void append(Ref list, const T& item) {
  checked(PyList_Append(list.get(), detail::hold(item).get()));
}

Object make_list(Arguments items);
template <class... A>
Object make_list(A&&... items) {
  detail::check_order<A...>();
  return make_list(Arguments{items...});
}

template <class T>
void insert(Ref set, const T& item) {
  checked(PySet_Add(set.get(), detail::hold(item).get()));
}

inline Object make_set() { return Object::take(PySet_New(nullptr)); }

template <class... A>
Object make_frozen_set(A&&... items) {
  return Object::take(PyFrozenSet_New(make_tuple(std::forward<A>(items)...).get()));
}

using Entries = std::initializer_list<NamedArgument>;

// make_dict("name"_k = value, …), in this order.
Object make_dict(Entries entries);
template <class... T>
Object make_dict(KeywordArgument<T>... entries) {
  detail::check_order<T...>();
  return make_dict(Entries{entries...});
}

// A copy of a dictionary with these entries in place of its own: for dictionaries that are made by
// the thousand and have some values in common, this is quicker than making each anew.
Object copy_with(Ref pattern, Entries entries);
template <class... T>
Object copy_with(Ref pattern, KeywordArgument<T>... entries) {
  detail::check_order<T...>();
  return copy_with(pattern, Entries{entries...});
}

// Booleans, numbers, texts; an optional as itself or None; a vector as a list; a pair or tuple
// as a tuple. A module's own type takes part when it converts to an Object and, for the way back,
// can be made from a Ref.
template <class T>
Object to_object(const T& value) {
  if constexpr (std::convertible_to<T, Object> || std::constructible_from<Ref, T>) {
    return static_cast<Object>(value);
  } else if constexpr (std::same_as<T, bool>) {
    return Ref{value ? Py_True : Py_False};
  } else if constexpr (std::signed_integral<T>) {
    return Object::take(PyLong_FromLongLong(value));
  } else if constexpr (std::unsigned_integral<T>) {
    return Object::take(PyLong_FromUnsignedLongLong(value));
  } else if constexpr (std::floating_point<T>) {
    return Object::take(PyFloat_FromDouble(value));
  } else if constexpr (std::convertible_to<T, std::string_view>) {
    const std::string_view text = value;
    return Object::take(PyUnicode_FromStringAndSize(text.data(), std::ssize(text)));
  } else if constexpr (detail::is_optional<T>) {
    return value ? to_object(*value) : Object{None};
  } else if constexpr (detail::is_vector<T>) {
    Object list = Object::take(PyList_New(std::ssize(value)));
    Py_ssize_t index = 0;
    for (const auto& item : value) PyList_SET_ITEM(list.get(), index++, to_object(item).release());
    return list;
  } else {
    static_assert(detail::TupleLike<T>, "no conversion from this type");
    return std::apply([](const auto&... items) { return make_tuple(items...); }, value);
  }
}

// --- to C++ -----------------------------------------------------------------------------

Object to_int(Ref value);         // int(x)
double to_double(Ref value);      // float(x)
Object to_text(Ref value);        // str(x)
Object as_text(Ref value);        // the same, but for a text of a subclass its own characters
Object to_repr(Ref value);        // repr(x)
Object to_list(Ref value);        // list(x)
Object to_tuple(Ref value);       // tuple(x)
Object to_dict(Ref value);        // dict(x)
long long to_integer(Ref value);  // an integer object as a C++ one; OverflowError beyond 64 bits
long long saturated(Ref value);   // the same; beyond 64 bits, the nearest

// a + b, a - b and a * b, as the host computes them: no integer is too large.
template <class A, class B>
Object plus(A&& a, B&& b) {
  detail::check_order<A, B>();
  return Object::take(PyNumber_Add(detail::hold(a).get(), detail::hold(b).get()));
}
template <class A, class B>
Object minus(A&& a, B&& b) {
  detail::check_order<A, B>();
  return Object::take(PyNumber_Subtract(detail::hold(a).get(), detail::hold(b).get()));
}
template <class A, class B>
Object times(A&& a, B&& b) {
  detail::check_order<A, B>();
  return Object::take(PyNumber_Multiply(detail::hold(a).get(), detail::hold(b).get()));
}

// The bytes of a text, valid as long as the text lives.
std::string_view utf8(Ref text);

template <class T>
T from_object(Ref value) {
  if constexpr (std::same_as<T, void>) {
    return;
  } else if constexpr (std::same_as<T, Ref> || std::same_as<T, Object>) {
    return value;
  } else if constexpr (std::same_as<T, bool>) {
    return value.truth();
  } else if constexpr (std::integral<T>) {
    const long long number = to_integer(value);
    if (!std::in_range<T>(number)) {
      PyErr_SetString(PyExc_OverflowError, "integer is out of range");
      throw Error{};
    }
    return static_cast<T>(number);
  } else if constexpr (std::floating_point<T>) {
    return to_double(value);
  } else if constexpr (std::same_as<T, std::string_view>) {
    return utf8(value);
  } else if constexpr (std::same_as<T, std::string>) {
    return std::string{utf8(value)};
  } else if constexpr (detail::is_optional<T>) {
    if (value.is_none()) return std::nullopt;
    return from_object<typename T::value_type>(value);
  } else if constexpr (detail::is_vector<T>) {
    T items;
    for (const Object& item : iterate(value))
      items.push_back(from_object<typename T::value_type>(item));
    return items;
  } else if constexpr (!detail::TupleLike<T>) {
    static_assert(std::constructible_from<T, Ref>, "no conversion to this type");
    return T{value};
  } else {
    return [value]<std::size_t... I>(std::index_sequence<I...>) {
      return T{from_object<std::tuple_element_t<I, T>>(value.item(I))...};
    }(std::make_index_sequence<std::tuple_size_v<T>>{});
  }
}

Object exactly(std::size_t count, Ref iterable);  // its items, if they are so many

// `a, b = value`: const auto [a, b] = unpacked<2>(value);
template <std::size_t N>
std::array<Object, N> unpacked(Ref value) {
  const Object items = exactly(N, value);
  return [&]<std::size_t... I>(std::index_sequence<I...>) {
    return std::array<Object, N>{items.item(I)...};
  }(std::make_index_sequence<N>{});
}

// separator.join(texts)
Object joined(Ref separator, std::span<const Object> texts);

// What an object or a C++ value shows as within a text.
class Piece : public Object {
 public:
  template <class T>
  Piece(const T& value) : Object(to_text(detail::hold(value))) {}
};
using Pieces = std::initializer_list<Piece>;

// text("worker ", pid, " ended"): literals as they stand, everything else by str().
Object text(Pieces pieces);
template <class... A>
Object text(A&&... pieces) {
  detail::check_order<A...>();
  return text(Pieces{pieces...});
}

}  // namespace host
