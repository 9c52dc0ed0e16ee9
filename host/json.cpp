#include "json.hpp"

#include "convert.hpp"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstdint>
#include <cstring>
#include <vector>

namespace host {
namespace {

template <class Word>
Word load(const char* from) {
  Word word;
  std::memcpy(&word, from, sizeof word);
  return word;
}

// Whether one of eight ASCII characters may be a control character, a quotation mark or a
// backslash.
bool may_need_escape(std::uint64_t characters) {
  constexpr std::uint64_t ones = 0x0101010101010101;
  const auto below = [](std::uint64_t bytes, unsigned limit) {
    return (bytes - ones * limit) & ~bytes;
  };
  return (below(characters, 0x20) | below(characters ^ (ones * '"'), 1) |
          below(characters ^ (ones * '\\'), 1) | below(characters ^ (ones * 0x7f), 1)) &
         (ones * 0x80);
}

char* write_escape(char* to, unsigned unit) {
  *to++ = '\\';
  *to++ = 'u';
  for (int shift = 12; shift >= 0; shift -= 4) *to++ = "0123456789abcdef"[unit >> shift & 15];
  return to;
}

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

char* write_character(char* to, Py_UCS4 character, bool ascii) {
  constexpr std::string_view named = "\"\\\n\r\t\b\f";
  if (character < 0x80) {
    if (const auto at = named.find(static_cast<char>(character)); at != named.npos) {
      *to++ = '\\';
      *to++ = "\"\\nrtbf"[at];
      return to;
    }
    if (character >= 0x20 && !(ascii && character == 0x7f)) {
      *to++ = static_cast<char>(character);
      return to;
    }
    return write_escape(to, character);
  }
  if (!ascii) return write_utf8(to, character);
  if (character < 0x10000) return write_escape(to, character);
  to = write_escape(to, 0xd7c0 + (character >> 10));
  return write_escape(to, 0xdc00 | (character & 0x3ff));
}

// A number with up to four decimals, which needs no search for its shortest digits: one text of
// at most fifteen digits reads back as it. Null for any other.
char* write_short_double(char* to, double value) {
  if (value >= 1e11) return nullptr;
  const auto scaled = static_cast<std::int64_t>(value * 1e4 + 0.5);
  if (static_cast<double>(scaled) / 1e4 != value) return nullptr;
  to = std::to_chars(to, to + 16, scaled / 10000).ptr;
  *to++ = '.';
  int rest = static_cast<int>(scaled % 10000);
  do {
    *to++ = static_cast<char>('0' + rest / 1000);
    rest = rest % 1000 * 10;
  } while (rest != 0);
  return to;
}

// The host's layout of the shortest digits: exponent form below 1e-4 and from 1e16 on.
char* write_double(char* to, double value) {
  if (std::signbit(value)) *to++ = '-';
  value = std::abs(value);
  if (char* const end = write_short_double(to, value)) return end;

  char digits[32];
  char* const end =
      std::to_chars(digits, std::end(digits), value, std::chars_format::scientific).ptr;
  char* const mantissa_end = std::find(digits, end, 'e');
  int exponent = 0;
  std::from_chars(mantissa_end + (mantissa_end[1] == '+' ? 2 : 1), end, exponent);
  if (exponent < -4 || exponent >= 16) return std::copy(digits, end, to);

  const char* rest = std::min(digits + 2, mantissa_end);  // behind the first digit and the point
  if (exponent < 0) {
    to = std::copy_n("0.000", 1 - exponent, to);
    *to++ = digits[0];
    return std::copy(rest, static_cast<const char*>(mantissa_end), to);
  }
  *to++ = digits[0];
  for (; exponent > 0; --exponent) *to++ = rest != mantissa_end ? *rest++ : '0';
  *to++ = '.';
  if (rest == mantissa_end) *to++ = '0';
  return std::copy(rest, static_cast<const char*>(mantissa_end), to);
}

struct Member {
  PyObject* key;
  PyObject* value;
};

bool stands_before(const Member& left, const Member& right) {
  if (!PyUnicode_IS_COMPACT_ASCII(left.key) || !PyUnicode_IS_COMPACT_ASCII(right.key))
    return PyUnicode_Compare(left.key, right.key) < 0;
  const auto text = [](PyObject* key) { return static_cast<const char*>(PyUnicode_DATA(key)); };
  if (*text(left.key) != *text(right.key)) return *text(left.key) < *text(right.key);
  const Py_ssize_t left_size = PyUnicode_GET_LENGTH(left.key);
  const Py_ssize_t right_size = PyUnicode_GET_LENGTH(right.key);
  const int order = std::memcmp(text(left.key), text(right.key), std::min(left_size, right_size));
  return order != 0 ? order < 0 : left_size < right_size;
}

// Every value is written with a comma behind it, which the end of its container replaces.
class Writer {
 public:
  explicit Writer(JsonStyle style) : style_(style), thread_(PyThreadState_Get()) {}

  bool write(PyObject* value) {
    PyTypeObject* const type = Py_TYPE(value);
    if (type == &PyUnicode_Type) return write_text(value, ',');
    if (type == &PyDict_Type) return write_nested(value, &Writer::write_dict);
    if (type == &PyList_Type || type == &PyTuple_Type)
      return write_nested(value, &Writer::write_items);
    if (type == &PyFloat_Type) return write_float(PyFloat_AS_DOUBLE(value));
    if (type == &PyLong_Type) return write_integer(value);
    if (value == Py_None) return add("null,");
    if (value == Py_True) return add("true,");
    if (value == Py_False) return add("false,");
    return false;
  }

  JsonText finish() {
    const std::size_t size = to_ - data_.get() - 1;
    return {std::move(data_), size};
  }

 private:
  void make_room(std::size_t size) {
    if (static_cast<std::size_t>(end_ - to_) < size) grow(size);
  }

  void grow(std::size_t size) {
    const std::size_t used = to_ - data_.get();
    const std::size_t capacity = 2 * used + size + 4000;
    std::unique_ptr<char[]> larger{new char[capacity]};
    std::copy_n(data_.get(), used, larger.get());
    data_ = std::move(larger);
    to_ = data_.get() + used;
    end_ = data_.get() + capacity;
  }

  bool add(std::string_view text) {
    make_room(text.size());
    to_ = std::copy(text.begin(), text.end(), to_);
    return true;
  }

  bool write_text(PyObject* value, char separator) {
    const Py_ssize_t size = PyUnicode_GET_LENGTH(value);
    const int kind = PyUnicode_KIND(value);
    const void* const data = PyUnicode_DATA(value);
    make_room(size * (kind == PyUnicode_4BYTE_KIND ? 12 : 6) + 3);
    char* to = to_;
    *to++ = '"';
    Py_ssize_t at = 0;
    if (PyUnicode_IS_ASCII(value)) at = copy_plain(static_cast<const char*>(data), size, to);
    for (; at < size; ++at) {
      const Py_UCS4 character = PyUnicode_READ(kind, data, at);
      if (!style_.ascii && Py_UNICODE_IS_SURROGATE(character)) return false;
      to = write_character(to, character, style_.ascii);
    }
    *to++ = '"';
    *to++ = separator;
    to_ = to;
    return true;
  }

  // Copies as far as it is sure that nothing needs an escape; the last word overlaps the one
  // before it.
  static Py_ssize_t copy_plain(const char* text, Py_ssize_t size, char*& to) {
    if (size >= 8) {
      for (Py_ssize_t at = 0;; at = std::min(at + 8, size - 8)) {
        const auto word = load<std::uint64_t>(text + at);
        if (may_need_escape(word)) return to += at, at;
        std::memcpy(to + at, &word, 8);
        if (at == size - 8) break;
      }
    } else if (size >= 4) {
      const auto first = load<std::uint32_t>(text);
      const auto last = load<std::uint32_t>(text + size - 4);
      if (may_need_escape(std::uint64_t{last} << 32 | first)) return 0;
      std::memcpy(to, &first, 4);
      std::memcpy(to + size - 4, &last, 4);
    } else {
      return 0;
    }
    to += size;
    return size;
  }

  bool write_float(double value) {
    if (std::isfinite(value)) {
      make_room(32);
      to_ = write_double(to_, value);
      *to_++ = ',';
      return true;
    }
    if (style_.non_finite == NonFinite::refused) return false;
    const std::string_view quote = style_.non_finite == NonFinite::quoted ? "\"" : "";
    add(quote);
    add(std::isnan(value) ? "NaN" : value > 0 ? "Infinity" : "-Infinity");
    add(quote);
    return add(",");
  }

  bool write_integer(PyObject* value) {
    int overflow = 0;
    const long long number = PyLong_AsLongLongAndOverflow(value, &overflow);
    if (overflow == 0) {
      make_room(24);
      to_ = std::to_chars(to_, end_, number).ptr;
      *to_++ = ',';
      return true;
    }
    const Object digits = Object::adopt(PyLong_Type.tp_repr(value));
    if (!digits) {
      PyErr_Clear();
      return false;
    }
    add(utf8(digits));
    return add(",");
  }

  bool write_nested(PyObject* value, bool (Writer::*write)(PyObject*)) {
    if (thread_->c_recursion_remaining <= 0) return false;
    --thread_->c_recursion_remaining;
    const bool written = (this->*write)(value);
    ++thread_->c_recursion_remaining;
    return written;
  }

  void close(char bracket) {
    make_room(2);
    if (to_[-1] == ',') --to_;
    *to_++ = bracket;
    *to_++ = ',';
  }

  bool write_items(PyObject* value) {
    const Py_ssize_t size = PySequence_Fast_GET_SIZE(value);
    PyObject* const* const items = PySequence_Fast_ITEMS(value);
    add("[");
    for (Py_ssize_t at = 0; at < size; ++at)
      if (!write(items[at])) return false;
    close(']');
    return true;
  }

  bool write_dict(PyObject* value) {
    constexpr Py_ssize_t few = 8;
    if (PyDict_GET_SIZE(value) > few) return write_large_dict(value);
    Member members[few];
    Member* end = members;
    Member member;
    for (Py_ssize_t position = 0; PyDict_Next(value, &position, &member.key, &member.value);) {
      if (Py_TYPE(member.key) != &PyUnicode_Type) return false;
      Member* at = end++;
      for (; at != members && stands_before(member, at[-1]); --at) *at = at[-1];
      *at = member;
    }
    return write_members(members, end);
  }

  bool write_large_dict(PyObject* value) {
    std::vector<Member> members;
    members.reserve(PyDict_GET_SIZE(value));
    Member member;
    for (Py_ssize_t position = 0; PyDict_Next(value, &position, &member.key, &member.value);) {
      if (Py_TYPE(member.key) != &PyUnicode_Type) return false;
      members.push_back(member);
    }
    std::sort(members.begin(), members.end(), stands_before);
    return write_members(members.data(), members.data() + members.size());
  }

  bool write_members(const Member* member, const Member* end) {
    add("{");
    for (; member != end; ++member)
      if (!write_text(member->key, ':') || !write(member->value)) return false;
    close('}');
    return true;
  }

  JsonStyle style_;
  PyThreadState* thread_;
  std::unique_ptr<char[]> data_;
  char* to_ = nullptr;
  char* end_ = nullptr;
};

}  // namespace

std::optional<JsonText> plain_json(Ref value, JsonStyle style) {
  Writer writer{style};
  if (!writer.write(value.get())) return std::nullopt;
  return writer.finish();
}

Object dump_json(Ref value, JsonStyle style) {
  if (const auto text = plain_json(value, style)) return to_object<std::string_view>(*text);
  const Object json = Object::take(PyImport_ImportModule("json"));
  return json.call("dumps"_n, value, "ensure_ascii"_k = style.ascii,
                   "allow_nan"_k = style.non_finite == NonFinite::bare, "sort_keys"_k = true,
                   "separators"_k = make_tuple(",", ":"));
}

}  // namespace host
