/*
 * Reads a JSON text into Python objects in one pass, by recursive descent, and notes along the way
 * whether the text is in canonical form. Blanks, escapes, names out of order, a negative zero and
 * numbers with a point or an exponent clear that mark; they do not stop the reading. A text that
 * is faulty, too deep or has a name twice gives no result, so that the caller can turn to the
 * host's decoder. Names of objects are shared through a small table that outlives the single
 * reader.
 */
#include "convert.hpp"
#include "error.hpp"
#include "json.hpp"
#include "json_characters.hpp"

#include <charconv>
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
    // Text left over behind the value, such as the 1 in 01, is found here or by the enclosing
    // container.
    if (!value || at_ != end_) return std::nullopt;
    return JsonValue{value, canonical_};
  }

 private:
  // The null character stands for the end. A real one in the text does no harm, since no caller
  // asks for it.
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
    // Bounds the use of the C++ stack. The outermost value has depth 0, so 101 containers can be
    // nested, and a value inside the innermost is refused.
    if (depth > deepest) return {};
    if (take('"')) {
      const auto text = scan_text();
      return text ? make_text(*text) : Object{};
    }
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
      // A comma before the closing bracket fails here, because no value begins with a bracket that
      // closes.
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
      const auto name = take('"') ? scan_text() : std::nullopt;
      if (!name) return {};
      // Compares bytes, which for UTF-8 is the order of code points. The written form is enough: a
      // name with an escape clears the mark anyway.
      if (former >= name->written) canonical_ = false;
      former = name->written;
      skip_blanks();
      if (!take(':')) return {};
      const Object value = read_value(depth);
      if (!value) return {};
      // Comparing the size before and after finds equal names even when one of them is written
      // with escapes.
      const Py_ssize_t size = PyDict_GET_SIZE(dict.get());
      checked(PyDict_SetItem(dict.get(), make_name(*name).get(), value.get()));
      if (PyDict_GET_SIZE(dict.get()) == size) return {};  // the name stands there twice
    } while (take(','));
    return take('}') ? dict : Object{};
  }

  struct Text {
    std::string_view written;  // without the quotation marks
    bool ascii = true;
    bool escaped = false;
  };

  // The rest of a text whose first quotation mark is read; nothing when it has a fault.
  std::optional<Text> scan_text() {
    Text text;
    // The text is only measured here, not copied: the result is a view into the input, which must
    // outlive it.
    const char* const start = at_;
    for (;;) {
      while (end_ - at_ >= 8 && !may_need_escape(load<std::uint64_t>(at_))) at_ += 8;
      if (at_ == end_) return std::nullopt;
      const auto character = static_cast<unsigned char>(*at_++);
      if (character == '"') break;
      if (character < 0x20) return std::nullopt;
      if (character >= 0x80) text.ascii = false;
      if (character != '\\') continue;
      text.escaped = true;
      if (at_ == end_) return std::nullopt;
      // Skips the character behind the backslash, so an escaped quotation mark does not end the
      // text. Whether the escape is valid is left to unescape.
      ++at_;
    }
    text.written = {start, at_ - 1};
    return text;
  }

  Object make_text(const Text& text) {
    // Escapes come first, since the host's function also handles characters beyond ASCII.
    if (text.escaped) return unescape(text.written);
    if (!text.ascii) return to_object(text.written);
    // A new ASCII string can be filled directly, as nobody else has it yet.
    const Object plain = Object::take(PyUnicode_New(std::ssize(text.written), 0x7f));
    std::memcpy(PyUnicode_DATA(plain.get()), text.written.data(), text.written.size());
    return plain;
  }

  // By the host, which wants to see the last quotation mark.
  Object unescape(std::string_view written) {
    canonical_ = false;
    // One character more takes in the closing quotation mark, which stands right behind the view
    // in the input.
    const std::string_view closed{written.data(), written.size() + 1};
    const Object decoder = Object::take(PyImport_ImportModule("json.decoder"));
    return decoder.call("scanstring"_n, closed, 0).item(0);
  }

  // Names repeat, within a text and from one to the next: those seen last are kept, each at a place
  // of its own.
  Object make_name(const Text& text) {
    constexpr std::size_t places = 256;
    constexpr std::size_t longest = 64;
    // Owns one reference for each filled place and is shared by all readers, so it relies on the
    // interpreter lock.
    static PyObject* known[places];
    const std::string_view name = text.written;
    if (!text.ascii || text.escaped || name.empty() || name.size() > longest)
      return make_text(text);
    // The name id gives 2 * 32 + 105 + 100 * 8 = 969, which is place 201.
    PyObject*& place = known[(name.size() * 32 + name.front() + name.back() * 8) % places];
    // A different name at the same place pushes out the old one; a collision costs a new string,
    // not a wrong result.
    if (place == nullptr || !is(place, name)) Py_XSETREF(place, make_text(text).release());
    return Ref{place};
  }

  static bool is(PyObject* ascii, std::string_view text) {
    // The table holds ASCII names only, so the length in characters is the length in bytes.
    return static_cast<std::size_t>(PyUnicode_GET_LENGTH(ascii)) == text.size() &&
           std::memcmp(PyUnicode_DATA(ascii), text.data(), text.size()) == 0;
  }

  bool skip_digits() {
    const char* const start = at_;
    while (peek() >= '0' && peek() <= '9') ++at_;
    return at_ != start;
  }

  Object read_number() {
    const char* const start = at_;
    take('-');
    // A leading zero stands alone; digits behind it are left unread, which makes the caller refuse
    // the text.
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
    long long number = 0;
    // The short way for integers that fit. Negative and larger ones fall through to the
    // interpreter's conversion below.
    if (whole && *start != '-' && std::from_chars(start, at_, number).ec == std::errc{})
      return to_object(number);
    // The conversions of the interpreter need a terminating null, which the view into the input
    // lacks.
    const std::string digits{start, at_};
    if (whole) {
      // Read as the integer 0, which would be written without the sign.
      if (digits == "-0") canonical_ = false;
      return Object::take(PyLong_FromString(digits.c_str(), nullptr, 10));
    }
    canonical_ = false;  // it may be, but there are many ways to write one number
    double real = 0;
    if (std::from_chars(start, at_, real).ec == std::errc{}) return to_object(real);
    real = PyOS_string_to_double(digits.c_str(), nullptr, nullptr);  // beyond what a double holds
    // -1.0 is also a proper result, so only a set error tells a failure.
    if (real == -1.0 && PyErr_Occurred()) throw Error{};
    return to_object(real);
  }

  // Must stay declared before `end_`, whose initializer uses it.
  const char* at_;
  const char* const end_;
  bool canonical_ = true;
};

}  // namespace

std::optional<JsonValue> read_json(std::string_view text) {
  // A ValueError, which includes faulty UTF-8 and the host's complaint about an escape, counts as
  // text that could not be read here.
  const auto read = attempt({PyExc_ValueError}, [text] { return Reader{text}.read_all(); });
  return read ? *read : std::nullopt;
}

}  // namespace host
