#include "convert.hpp"
#include "error.hpp"
#include "json.hpp"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <string>

namespace host {
namespace {

// Every function reads from `at_` on. A null object says that the text is left to the host's
// decoder, for whatever reason.
class Reader {
 public:
  explicit Reader(std::string_view text) : at_(text.data()), end_(at_ + text.size()) {}

  std::optional<JsonValue> read_all() {
    const Object value = read_value(0);
    if (!value || at_ != end_) return std::nullopt;
    return JsonValue{value, canonical_};
  }

 private:
  char peek() const { return at_ != end_ ? *at_ : '\0'; }

  bool take(char expected) {
    if (peek() != expected) return false;
    ++at_;
    return true;
  }

  bool take(std::string_view expected) {
    if (!std::string_view{at_, end_}.starts_with(expected)) return false;
    at_ += expected.size();
    return true;
  }

  void skip_blanks() {
    for (; peek() == ' ' || peek() == '\n' || peek() == '\r' || peek() == '\t'; ++at_)
      canonical_ = false;
  }

  // A value and the blanks around it.
  Object read_value(int depth) {
    skip_blanks();
    Object value = read_bare_value(depth);
    skip_blanks();
    return value;
  }

  Object read_bare_value(int depth) {
    constexpr int deepest = 100;
    if (depth > deepest) return {};
    if (take('"')) return read_text();
    if (take('{')) return read_object(depth + 1);
    if (take('[')) return read_array(depth + 1);
    if (take("true")) return Ref{Py_True};
    if (take("false")) return Ref{Py_False};
    if (take("null")) return None;
    return read_number();
  }

  Object read_array(int depth) {
    Object list = make_list();
    skip_blanks();
    if (take(']')) return list;
    do {
      const Object item = read_value(depth);
      if (!item) return {};
      append(list, item);
    } while (take(','));
    return take(']') ? list : Object{};
  }

  Object read_object(int depth) {
    Object dict = make_dict();
    skip_blanks();
    if (take('}')) return dict;
    std::string_view former;
    do {
      skip_blanks();
      if (!take('"')) return {};
      const char* const start = at_;
      const Object name = read_name();
      if (!name) return {};
      const std::string_view written{start, at_ - 1};
      if (former >= written) canonical_ = false;
      former = written;
      skip_blanks();
      if (!take(':')) return {};
      const Object value = read_value(depth);
      if (!value) return {};
      const Py_ssize_t size = PyDict_GET_SIZE(dict.get());
      dict.set_item(name, value);
      if (PyDict_GET_SIZE(dict.get()) == size) return {};  // the name stands there twice
    } while (take(','));
    return take('}') ? dict : Object{};
  }

  // The rest of a text whose first quotation mark is read.
  Object read_text() {
    const char* const start = at_;
    bool ascii = true;
    bool escaped = false;
    for (; !take('"'); ++at_) {
      if (at_ == end_ || static_cast<unsigned char>(*at_) < 0x20) return {};
      ascii &= static_cast<unsigned char>(*at_) < 0x80;
      if (*at_ == '\\') {
        escaped = true;
        if (++at_ == end_) return {};
      }
    }
    const std::string_view text{start, at_ - 1};
    if (escaped) return unescape({start, at_});
    if (!ascii) return to_object(text);
    const Object plain = Object::take(PyUnicode_New(std::ssize(text), 0x7f));
    std::memcpy(PyUnicode_DATA(plain.get()), text.data(), text.size());
    return plain;
  }

  // By the host; the text ends with its quotation mark.
  Object unescape(std::string_view text) {
    canonical_ = false;
    const Object decoder = Object::take(PyImport_ImportModule("json.decoder"));
    return decoder.call("scanstring"_n, text, 0).item(0);
  }

  // Names repeat from object to object: those seen last are kept, each at a place of its own.
  Object read_name() {
    const char* const quote = std::find(at_, end_, '"');
    if (quote == at_ || quote == end_) return read_text();
    const std::string_view name{at_, quote};
    Object& known = names_[(name.size() * 4 + name.front() + name.back() * 8) % names_.size()];
    if (known && utf8(known) == name) {
      at_ = quote + 1;
      return known;
    }
    Object fresh = read_text();
    if (fresh && PyUnicode_IS_COMPACT_ASCII(fresh.get()) && utf8(fresh) == name) known = fresh;
    return fresh;
  }

  bool skip_digits() {
    const char* const start = at_;
    while (peek() >= '0' && peek() <= '9') ++at_;
    return at_ != start;
  }

  Object read_number() {
    const char* const start = at_;
    take('-');
    if (!take('0') && !skip_digits()) return {};
    bool whole = true;
    if (take('.')) {
      whole = false;
      if (!skip_digits()) return {};
    }
    if (take('e') || take('E')) {
      whole = false;
      if (!take('+')) take('-');
      if (!skip_digits()) return {};
    }
    const std::string digits{start, at_};
    if (whole) {
      if (digits == "-0") canonical_ = false;
      return Object::take(PyLong_FromString(digits.c_str(), nullptr, 10));
    }
    canonical_ = false;  // it may be, but there are many ways to write one number
    const double number = PyOS_string_to_double(digits.c_str(), nullptr, nullptr);
    if (number == -1.0 && PyErr_Occurred()) throw Error{};
    return to_object(number);
  }

  const char* at_;
  const char* const end_;
  bool canonical_ = true;
  std::array<Object, 64> names_;
};

}  // namespace

std::optional<JsonValue> read_json(std::string_view text) {
  const auto read = attempt({PyExc_ValueError}, [text] { return Reader{text}.read_all(); });
  return read ? *read : std::nullopt;
}

}  // namespace host
