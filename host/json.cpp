/*
 * Writes a Python value as compact JSON with sorted keys, straight into one growing buffer. Writer
 * handles the plain built-in types by itself and gives up with null on whatever else it meets.
 * dump_json then starts over with Python's own json module, which either writes the value or
 * raises the fitting error. Every write function takes the current end of the text and returns the
 * new one, because the buffer may move whenever room is made.
 */
#include "json.hpp"

#include "convert.hpp"
#include "json_characters.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <vector>

namespace host {
namespace {

char* write_escape(char* to, unsigned unit) {
  *to++ = '\\';
  *to++ = 'u';
  for (int shift = 12; shift >= 0; shift -= 4) *to++ = "0123456789abcdef"[unit >> shift & 15];
  return to;
}

// Only called for characters from 0x80 on, so the one-byte form is absent. For 0xe9 the lead byte
// is 0xc0 | 3 = 0xc3, and the last one 0x80 | 0x29 = 0xa9.
char* write_utf8(char* to, Py_UCS4 character) {
  const auto rest = [character](int shift) {
    return static_cast<char>(0x80 | (character >> shift & 0x3f));
  };
  if (character < 0x800) {
    *to++ = static_cast<char>(0xc0 | character >> 6);
  } else if (character < 0x10000) {
    *to++ = static_cast<char>(0xe0 | character >> 12);
    *to++ = rest(6);
  } else {
    *to++ = static_cast<char>(0xf0 | character >> 18);
    *to++ = rest(12);
    *to++ = rest(6);
  }
  *to++ = rest(0);
  return to;
}

// Writes at most twelve bytes, for a surrogate pair; write_characters reckons its room by that.
char* write_character(char* to, Py_UCS4 character, bool ascii) {
  // The order must match that of the letters below, since the position found here picks the letter
  // there.
  constexpr std::string_view named = "\"\\\n\r\t\b\f";
  if (character < 0x80) {
    if (const auto at = named.find(static_cast<char>(character)); at != named.npos) {
      *to++ = '\\';
      *to++ = "\"\\nrtbf"[at];
      return to;
    }
    // DEL is escaped in ASCII style only, as Python's encoder does it.
    if (character >= 0x20 && !(ascii && character == 0x7f)) {
      *to++ = static_cast<char>(character);
      return to;
    }
    return write_escape(to, character);
  }
  if (!ascii) return write_utf8(to, character);
  if (character < 0x10000) return write_escape(to, character);
  // 0xd7c0 is 0xd800 less 0x10000 >> 10, which saves subtracting 0x10000 first. U+1F600 gives
  // 0xd7c0 + 0x7d = 0xd83d, and then 0xdc00 | 0x200 = 0xde00.
  to = write_escape(to, 0xd7c0 + (character >> 10));
  return write_escape(to, 0xdc00 | (character & 0x3ff));
}

// A number with up to four decimals, which needs no search for its shortest digits: one text of
// at most fifteen digits reads back as it. Null for any other.
char* write_short_double(char* to, double value) {
  // The value must be finite and not negative. Below this limit the scaled number has at most
  // fifteen digits and fits the integer easily.
  if (value >= 1e11) return nullptr;
  const auto scaled = static_cast<std::int64_t>(value * 1e4 + 0.5);
  // Dividing back shows whether four decimals are enough: 2.5 gives 25000 and passes, while
  // 0.00001 gives 0 and fails.
  if (static_cast<double>(scaled) / 1e4 != value) return nullptr;
  to = std::to_chars(to, to + 16, scaled / 10000).ptr;
  *to++ = '.';
  int rest = static_cast<int>(scaled % 10000);
  // Writes the decimals without trailing zeros, but at least one. For 0.05 the rest is 500, which
  // gives 0, then 5000, which gives 5; for 2.0 the rest is 0 and a single 0 is written.
  do {
    *to++ = static_cast<char>('0' + rest / 1000);
    rest = rest % 1000 * 10;
  } while (rest != 0);
  return to;
}

// The host's layout of the shortest digits: exponent form below 1e-4 and from 1e16 on.
char* write_double(char* to, double value) {
  // signbit rather than a comparison, so that negative zero keeps its sign and becomes -0.0.
  if (std::signbit(value)) *to++ = '-';
  value = std::abs(value);
  if (char* const end = write_short_double(to, value)) return end;

  char digits[32];
  char* const end =
      std::to_chars(digits, std::end(digits), value, std::chars_format::scientific).ptr;
  char* const mantissa_end = std::find(digits, end, 'e');
  int exponent = 0;
  // from_chars refuses a plus sign, so that is skipped; a minus sign is left for it to read.
  std::from_chars(mantissa_end + (mantissa_end[1] == '+' ? 2 : 1), end, exponent);
  if (exponent < -4 || exponent >= 16) return std::copy(digits, end, to);

  const char* rest = std::min(digits + 2, mantissa_end);  // behind the first digit and the point
  if (exponent < 0) {
    // For 1.2345678e-3 this copies four characters, 0.00, and the digits behind them make
    // 0.0012345678. The lowest exponent here, -4, uses the whole literal.
    to = std::copy_n("0.000", 1 - exponent, to);
    *to++ = digits[0];
    return std::copy(rest, static_cast<const char*>(mantissa_end), to);
  }
  *to++ = digits[0];
  // Moves the point to the right and fills up with zeros: 1.5e12 takes the 5 and eleven zeros,
  // then gets .0 behind it.
  for (; exponent > 0; --exponent) *to++ = rest != mantissa_end ? *rest++ : '0';
  *to++ = '.';
  if (rest == mantissa_end) *to++ = '0';
  return std::copy(rest, static_cast<const char*>(mantissa_end), to);
}

// Orders keys by code point, as Python sorts strings. Two ASCII keys are compared as bytes, most
// often decided by the first.
bool stands_before(PyObject* left, PyObject* right) {
  if (!PyUnicode_IS_COMPACT_ASCII(left) || !PyUnicode_IS_COMPACT_ASCII(right))
    return PyUnicode_Compare(left, right) < 0;
  const auto* const left_text = static_cast<const char*>(PyUnicode_DATA(left));
  const auto* const right_text = static_cast<const char*>(PyUnicode_DATA(right));
  // An empty key is no special case: its data ends in a null character, which can be read.
  if (*left_text != *right_text) return *left_text < *right_text;
  const Py_ssize_t left_size = PyUnicode_GET_LENGTH(left);
  const Py_ssize_t right_size = PyUnicode_GET_LENGTH(right);
  const int order = std::memcmp(left_text, right_text, std::min(left_size, right_size));
  return order != 0 ? order < 0 : left_size < right_size;
}

// Borrowed references, which hold because no code runs during the writing that could change the
// dictionary.
struct Member {
  PyObject* key;
  PyObject* value;
};

// Every function writes from `to` on and gives the new end, or null for what it cannot write. A
// value has a comma behind it, which the end of its container replaces.
class Writer {
 public:
  explicit Writer(JsonStyle style) : style_(style), thread_(PyThreadState_Get()) {}

  std::optional<JsonText> write_all(PyObject* value) {
    // Starts with no buffer at all: both pointers are null, so the first request for room
    // allocates.
    const char* const end = write(value, nullptr);
    if (end == nullptr) return std::nullopt;
    // The last value has a comma behind it too, which is left out of the size.
    const std::size_t size = end - data_.get() - 1;
    return JsonText{std::move(data_), size};
  }

 private:
  char* write(PyObject* value, char* to) {
    // Exact types only. An instance of a subclass may be meant to look different, so it is left to
    // the json module; True and False have a type of their own and are found further down.
    PyTypeObject* const type = Py_TYPE(value);
    if (type == &PyUnicode_Type) return write_text(value, ',', to);
    if (type == &PyDict_Type) return write_nested<&Writer::write_dict>(value, to);
    if (type == &PyList_Type || type == &PyTuple_Type)
      return write_nested<&Writer::write_items>(value, to);
    if (type == &PyFloat_Type) return write_float(PyFloat_AS_DOUBLE(value), to);
    if (type == &PyLong_Type) return write_integer(value, to);
    if (value == Py_None) return add("null,", to);
    if (value == Py_True) return add("true,", to);
    if (value == Py_False) return add("false,", to);
    return nullptr;
  }

  // The result replaces `to`; the old pointer may lead into a freed buffer.
  char* make_room(std::size_t size, char* to) {
    return static_cast<std::size_t>(end_ - to) < size ? grow(size, to) : to;
  }

  char* grow(std::size_t size, const char* to) {
    const std::size_t used = to - data_.get();
    // Doubling what is used keeps the copying in proportion to the length of the text. A first
    // request for 5 bytes gives 16005.
    const std::size_t capacity = 2 * used + size + 16000;
    std::unique_ptr<char[]> larger{new char[capacity]};
    std::copy_n(data_.get(), used, larger.get());
    data_ = std::move(larger);
    end_ = data_.get() + capacity;
    return data_.get() + used;
  }

  char* add(std::string_view text, char* to) {
    return std::copy(text.begin(), text.end(), make_room(text.size(), to));
  }

  char* write_text(PyObject* value, char separator, char* to) {
    const Py_ssize_t size = PyUnicode_GET_LENGTH(value);
    switch (PyUnicode_KIND(value)) {
      case PyUnicode_1BYTE_KIND:
        return write_characters(PyUnicode_1BYTE_DATA(value), size, separator, to);
      case PyUnicode_2BYTE_KIND:
        return write_characters(PyUnicode_2BYTE_DATA(value), size, separator, to);
      default:
        return write_characters(PyUnicode_4BYTE_DATA(value), size, separator, to);
    }
  }

  template <class Character>
  char* write_characters(const Character* text, Py_ssize_t size, char separator, char* to) {
    // Room for the worst case, made once, so that the loop needs no checks: six bytes for an
    // escape, twelve where a character may need a surrogate pair, and three for the quotation
    // marks and the separator.
    to = make_room(size * (sizeof(Character) == 4 ? 12 : 6) + 3, to);
    *to++ = '"';
    Py_ssize_t at = 0;
    if constexpr (sizeof(Character) == 1) at = copy_plain(text, size, to);
    to += at;
    for (; at < size; ++at) {
      // A lone surrogate has no UTF-8 form; in ASCII style it can still be written as an escape.
      if (!style_.ascii && Py_UNICODE_IS_SURROGATE(text[at])) return nullptr;
      to = write_character(to, text[at], style_.ascii);
    }
    *to++ = '"';
    *to++ = separator;
    return to;
  }

  // Copies as far as it is sure that nothing needs an escape, and says how far that was. The last
  // word overlaps the one before it.
  static Py_ssize_t copy_plain(const unsigned char* text, Py_ssize_t size, char* to) {
    if (size >= 8) {
      // With 11 characters the words start at 0 and at min(8, 3) = 3, so the second one ends
      // exactly at the end.
      for (Py_ssize_t at = 0;; at = std::min(at + 8, size - 8)) {
        const auto word = load<std::uint64_t>(text + at);
        // What was copied before this word stands; the caller goes on from here one character at a
        // time.
        if (may_need_escape(word)) return at;
        std::memcpy(to + at, &word, 8);
        if (at == size - 8) return size;
      }
    }
    if (size < 4) return 0;
    const auto first = load<std::uint32_t>(text);
    const auto last = load<std::uint32_t>(text + size - 4);
    // Four to seven characters are covered by two overlapping halves, tested together as one word.
    if (may_need_escape(std::uint64_t{last} << 32 | first)) return 0;
    std::memcpy(to, &first, 4);
    std::memcpy(to + size - 4, &last, 4);
    return size;
  }

  char* write_float(double value, char* to) {
    if (std::isfinite(value)) {
      // 32 bytes hold the longest form, with sign, seventeen digits and exponent, and the comma.
      to = write_double(make_room(32, to), value);
      *to++ = ',';
      return to;
    }
    if (style_.non_finite == NonFinite::refused) return nullptr;
    return add(",", add(std::isnan(value) ? "NaN" : value > 0 ? "Infinity" : "-Infinity", to));
  }

  char* write_integer(PyObject* value, char* to) {
    int overflow = 0;
    const long long number = PyLong_AsLongLongAndOverflow(value, &overflow);
    if (overflow == 0) {
      to = make_room(24, to);
      to = std::to_chars(to, end_, number).ptr;
      *to++ = ',';
      return to;
    }
    // Beyond 64 bits the integer type's own repr writes the digits. It fails for numbers above the
    // interpreter's limit of digits; the error is cleared, because null already leaves the value
    // to the json module.
    const Object digits = Object::adopt(PyLong_Type.tp_repr(value));
    if (!digits) {
      PyErr_Clear();
      return nullptr;
    }
    return add(",", add(utf8(digits), to));
  }

  template <char* (Writer::*write)(PyObject*, char*)>
  char* write_nested(PyObject* value, char* to) {
    // Uses the interpreter's own count of the remaining recursion. A container that holds itself
    // ends here as well, and the json module then reports it.
    if (thread_->c_recursion_remaining <= 0) return nullptr;
    --thread_->c_recursion_remaining;
    char* const end = (this->*write)(value, to);
    // Given back on a null result too, or later calls in this thread would have less depth.
    ++thread_->c_recursion_remaining;
    return end;
  }

  char* open(char bracket, char* to) {
    to = make_room(1, to);
    *to++ = bracket;
    return to;
  }

  char* close(char bracket, char* to) {
    to = make_room(2, to);
    // Turns [1,2, into [1,2], with the new comma belonging to the container. In an empty one the
    // character before is the opening bracket, which stays.
    if (to[-1] == ',') --to;
    *to++ = bracket;
    *to++ = ',';
    return to;
  }

  char* write_items(PyObject* value, char* to) {
    const Py_ssize_t size = PySequence_Fast_GET_SIZE(value);
    PyObject* const* const items = PySequence_Fast_ITEMS(value);
    to = open('[', to);
    for (Py_ssize_t at = 0; at < size; ++at)
      if ((to = write(items[at], to)) == nullptr) return nullptr;
    return close(']', to);
  }

  char* write_dict(PyObject* value, char* to) {
    // Small dictionaries are sorted in place on the stack, without an allocation.
    constexpr Py_ssize_t few = 8;
    const Py_ssize_t size = PyDict_GET_SIZE(value);
    if (size > few) return write_large_dict(value, to);
    Member members[few];
    Member* const end = members + size;
    PyObject* key = nullptr;
    PyObject* item = nullptr;
    Py_ssize_t position = 0;
    for (Member* next = members; next != end; ++next) {
      PyDict_Next(value, &position, &key, &item);
      if (Py_TYPE(key) != &PyUnicode_Type) return nullptr;
      Member* at = next;
      // Insertion sort: larger keys move up one place until the new one fits. Keys of a dictionary
      // differ, so ties cannot occur.
      for (; at != members && stands_before(key, at[-1].key); --at) *at = at[-1];
      *at = {key, item};
    }
    return write_members(members, end, to);
  }

  char* write_large_dict(PyObject* value, char* to) {
    std::vector<Member> members;
    members.reserve(PyDict_GET_SIZE(value));
    PyObject* key = nullptr;
    PyObject* item = nullptr;
    for (Py_ssize_t position = 0; PyDict_Next(value, &position, &key, &item);) {
      if (Py_TYPE(key) != &PyUnicode_Type) return nullptr;
      members.push_back({key, item});
    }
    std::sort(members.begin(), members.end(), [](const Member& left, const Member& right) {
      return stands_before(left.key, right.key);
    });
    return write_members(members.data(), members.data() + members.size(), to);
  }

  char* write_members(const Member* member, const Member* end, char* to) {
    to = open('{', to);
    for (; member != end; ++member) {
      if ((to = write_text(member->key, ':', to)) == nullptr) return nullptr;
      if ((to = write(member->value, to)) == nullptr) return nullptr;
    }
    return close('}', to);
  }

  JsonStyle style_;
  PyThreadState* thread_;
  std::unique_ptr<char[]> data_;
  // One past the allocated buffer, not the end of the text; grow sets it together with `data_`.
  char* end_ = nullptr;
};

}  // namespace

// An empty result does not mean that the value has no JSON form, only that the writer did not
// handle it.
std::optional<JsonText> plain_json(Ref value, JsonStyle style) {
  return Writer{style}.write_all(value.get());
}

Object dump_json(Ref value, JsonStyle style) {
  if (const auto text = plain_json(value, style)) return to_object<std::string_view>(*text);
  const Object json = Object::take(PyImport_ImportModule("json"));
  // These options must produce the same layout as Writer, since callers cannot tell which of the
  // two wrote the text.
  return json.call("dumps"_n, value, "ensure_ascii"_k = style.ascii,
                   "allow_nan"_k = style.non_finite == NonFinite::bare, "sort_keys"_k = true,
                   "separators"_k = make_tuple(",", ":"));
}

}  // namespace host
