// The checks that every value from outside passes before it is trusted.

#include "ambrecott.hpp"
#include "encoded_bytes.hpp"
#include "utc.hpp"

#include <algorithm>

namespace ambrecott {
namespace {

// The characters of a text that is ASCII throughout; of any other, none.
std::string_view ascii(Ref text) {
  // The empty view stands for both an empty text and one that is not ASCII, so a caller that must
  // tell them apart has to look at the text itself.
  if (!PyUnicode_IS_ASCII(text.get())) return {};
  // The view points into the text object without copying and is valid only while that object
  // lives.
  return {static_cast<const char*>(PyUnicode_DATA(text.get())),
          static_cast<std::size_t>(PyUnicode_GET_LENGTH(text.get()))};
}

// One of the module's regular expressions, which a test in C++ stands for until it is replaced.
class Pattern {
 public:
  using Test = bool (*)(std::string_view);
  // Nothing is compiled yet; the expression is only kept until bind runs.
  Pattern(const char* name, const char* expression, Test test)
      : global_(name), expression_(expression), test_(test) {}

  void bind() {
    // The reference is never given back, so the address that own compares cannot pass to another
    // object.
    own_ = bound("re"_n).call("compile"_n, expression_).release();  // kept for good
    global_.set(Ref{own_});
  }
  // This is a test of identity: an equal expression compiled by somebody else counts as a
  // replacement.
  bool own() const { return global_.get().is(own_); }
  bool matches(Ref value) const {
    if (!is_text(value)) return false;
    // Asked anew at each call, so a replaced pattern takes effect at once. The C++ test must
    // accept exactly what fullmatch would, which refuses a trailing newline although "$" alone
    // would allow it.
    return test_ != nullptr && own() ? test_(ascii(value))
                                     : global_.get().call("fullmatch"_n, value).truth();
  }

 private:
  Global global_;
  const char* expression_;
  Test test_;
  PyObject* own_ = nullptr;
};

Pattern hash_pattern{"_HASH_RE", "^[0-9a-f]{64}$", text_forms::is_sha256};
Pattern wallet_pattern{"_WALLET_RE", "^0x[0-9a-f]{40}$", [](std::string_view text) {
  // The prefix test comes first because substr throws when the text is shorter than two
  // characters.
  return text.starts_with("0x") && text_forms::is_lower_hex(text.substr(2), 40);
}};
Pattern ascii_pattern{"_ASCII_RE", R"(^[\x20-\x7e]+$)", [](std::string_view text) {
  // The test for emptiness is needed because all_of is true of an empty range, whereas the "+"
  // asks for at least one character.
  return !text.empty() &&
         std::all_of(text.begin(), text.end(), [](char c) { return c >= ' ' && c <= '~'; });
}};
Pattern base64url_pattern{"_B64URL_RE", "^[A-Za-z0-9_-]+$", text_forms::is_base64url};

// Any script's digits pass, of which the host's reader takes some: no test of our own.
Pattern utc_pattern{"_UTC_RE", R"(^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(?:\.\d{1,9})?Z$)", nullptr};

const Constant<unsigned long long> max_uint64{"MAX_UINT64", ~0ull};
// Counts decoded bytes, not digits: 8192 bytes take 10923 digits.
const Constant<long long> max_decoded_bytes{"MAX_DECODED_B64_BYTES", 8 * 1024};

// An ASCII text has one byte per character, so its length will do; any other has to be encoded to
// be measured.
std::size_t utf8_size(Ref text) {
  return PyUnicode_IS_ASCII(text.get()) ? PyUnicode_GET_LENGTH(text.get()) : utf8(text).size();
}

// The error with which the host's decoder refuses a text.
[[noreturn]] void refuse_undecodable(Ref value, Ref field) {
  try {
    // The decoder is run for its error alone, which becomes the cause of the refusal. The added
    // "===" keeps missing padding from being what it complains of.
    bound("base64"_n).call("urlsafe_b64decode"_n, text(value, "==="));
  } catch (const Error&) {
    const Caught error;
    // Anything but a ValueError, such as a lack of memory, says nothing about the text and is
    // passed on.
    if (!error.is(PyExc_ValueError)) error.rethrow();
    refuse_because(error, field, " is invalid base64url");
  }
  // Reached when the decoder accepts the text after all; the refusal stands.
  refuse(field, " is invalid base64url");
}

}  // namespace

void bind_value_limits(Module& module) {
  module.bind(max_uint64, max_decoded_bytes);
  // Until this has run, own_ is null and the patterns are not ready for use.
  for (Pattern* const pattern :
       {&hash_pattern, &wallet_pattern, &ascii_pattern, &base64url_pattern, &utc_pattern})
    pattern->bind();
}

Function<Object(Ref, Ref)> bounded_utf8{"_bounded_utf8(value: object, field: str) -> str",
                                        [](Ref value, Ref field) -> Object {
  if (!is_text(value)) refuse(field, " must be a string");
  const std::size_t size = utf8_size(value);
  // Bytes are counted, not characters: 128 letters of two bytes each just fit, and 129 do not.
  if (size < 1 || size > 256) refuse(field, " must be 1-256 UTF-8 bytes");
  return value;
}};

Function<Object(Ref, Ref)> bounded_ascii{"_bounded_ascii(value: object, field: str) -> str",
                                         [](Ref value, Ref field) -> Object {
  if (!ascii_pattern.matches(value)) refuse(field, " must be printable ASCII");
  // The pattern has already refused the empty text, so only the upper limit is left to test.
  if (PyUnicode_GET_LENGTH(value.get()) > 128) refuse(field, " must be 1-128 ASCII bytes");
  return value;
}};

Function<Object(Ref, Ref)> lower_hash{"_lower_hash(value: object, field: str) -> str",
                                      [](Ref value, Ref field) -> Object {
  if (!hash_pattern.matches(value)) refuse(field, " must be 64 lowercase hex characters");
  return value;
}};

Function<Object(Ref, Ref)> positive_uint64{"_positive_uint64(value: object, field: str) -> int",
                                           [](Ref value, Ref field) -> Object {
  // The exact type test keeps out True, which is an integer equal to 1 in Python.
  if (!PyLong_CheckExact(value.get()) || value.less(to_object(1)) ||
      value.greater(max_uint64.get()))
    refuse(field, " must be a positive unsigned 64-bit integer");
  return value;
}};

Function<Object(Ref)> normalized_wallet{"_normalized_wallet(value: object) -> str", [](Ref value) {
  if (!is_text(value)) refuse("wallet_address must be a string");
  // Lowered before the test, so capitals are accepted; callers must go on with the returned text,
  // not with their own.
  const Object wallet = value.call("lower"_n);
  if (!wallet_pattern.matches(wallet)) refuse("wallet_address is invalid");
  return wallet;
}};

Function<Object(Ref)> parse_utc{"parse_utc(value: str) -> datetime", [](Ref value) {
  if (!utc_pattern.matches(value)) refuse("timestamp must be canonical UTC RFC3339");
  // The pattern guarantees a final "Z", which gives way to an offset: "2024-01-02T03:04:05Z" is
  // read as "2024-01-02T03:04:05+00:00".
  const Object local =
      Object::take(PyUnicode_Substring(value.get(), 0, PyUnicode_GET_LENGTH(value.get()) - 1));
  try {
    // The pattern checks shape alone; a month of 13 gets through it and is refused here.
    return bound("datetime"_n).call("fromisoformat"_n, text(local, "+00:00"));
  } catch (const Error&) {
    const Caught error;
    if (!error.is(PyExc_ValueError)) error.rethrow();
    refuse_because(error, "timestamp is invalid");
  }
}};

Function<Object(Ref, Ref)> canonical_utc{"canonical_utc(value: object, field: str) -> str",
                                         [](Ref value, Ref field) -> Object {
  if (!is_text(value) || utf8_size(value) > 35) refuse(field, " must be a bounded UTC timestamp");
  // The short way is open only while neither the function nor its pattern has been replaced. When
  // it yields nothing, the long way below decides and supplies the error.
  if (parse_utc.own() && utc_pattern.own()) {
    if (const auto canonical = text_forms::canonical_utc(ascii(value)))
      return to_object(std::string_view{canonical->data(), canonical->size()});
  }
  const Object instant = parse_utc(value);
  // The fraction is written with six digits even when it is zero, so "03:04:05Z" ends as
  // "03:04:05.000000Z".
  return instant.call("isoformat"_n, "timespec"_k = "microseconds")
      .call("replace"_n, "+00:00", "Z");
}};

Function<Object(Ref, Ref)> decode_b64url{"decode_b64url(value: object, field: str) -> bytes",
                                         [](Ref value, Ref field) {
  if (!base64url_pattern.matches(value)) refuse(field, " must be unpadded base64url");
  const std::string_view digits = ascii(value);
  // A single digit left over carries six bits, too few for a byte, so no such length can be
  // decoded.
  if (digits.size() % 4 == 1) refuse_undecodable(value, field);
  const std::size_t size = text_forms::base64url_bytes(digits.size());
  // The size follows from the number of digits, 86 giving 64 bytes, so the limit is applied before
  // memory is taken.
  if (to_object(size).greater(max_decoded_bytes.get()))
    refuse(field, " is not canonical base64url");
  // The bytes object may be written in place because nobody else has seen it yet.
  const Object decoded = Object::take(PyBytes_FromStringAndSize(nullptr, size));
  if (!text_forms::decode_base64url(digits, PyBytes_AS_STRING(decoded.get())))
    refuse(field, " is not canonical base64url");
  return decoded;
}};

}  // namespace ambrecott
