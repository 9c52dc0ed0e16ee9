// Bytes as stored and signed records write them: digests in lower-case hexadecimal, keys and
// signatures in base64url without padding.
#pragma once

#include <algorithm>
#include <array>
#include <string_view>

namespace text_forms {

constexpr bool is_lower_hex(std::string_view text, std::size_t size) {
  if (text.size() != size) return false;
  unsigned char others = 0;  // no way out of the loop: many characters are looked at at once
  for (const unsigned char digit : text)
    others |= !((digit >= '0' && digit <= '9') | (digit >= 'a' && digit <= 'f'));
  return others == 0;
}

constexpr bool is_sha256(std::string_view text) { return is_lower_hex(text, 64); }

namespace detail {

inline constexpr auto base64url_values = [] {
  constexpr std::string_view alphabet =
      "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789-_";
  std::array<signed char, 256> values{};
  values.fill(-1);
  for (std::size_t value = 0; value < alphabet.size(); ++value)
    values[static_cast<unsigned char>(alphabet[value])] = static_cast<signed char>(value);
  return values;
}();

constexpr int base64url_value(char digit) {
  return base64url_values[static_cast<unsigned char>(digit)];
}

}  // namespace detail

constexpr bool is_base64url(std::string_view text) {
  return !text.empty() && std::all_of(text.begin(), text.end(), [](char digit) {
    return detail::base64url_value(digit) >= 0;
  });
}

constexpr std::size_t base64url_bytes(std::size_t digits) { return digits * 3 / 4; }

// Writes what a text stands for. False when it is not the one encoding of any bytes.
constexpr bool decode_base64url(std::string_view text, char* to) {
  unsigned bits = 0;
  unsigned count = 0;  // of bits that no byte has taken yet
  for (const char digit : text) {
    const int value = detail::base64url_value(digit);
    if (value < 0) return false;
    bits = bits << 6 | static_cast<unsigned>(value);
    count += 6;
    if (count < 8) continue;
    count -= 8;
    *to++ = static_cast<char>(bits >> count & 0xff);
  }
  return count < 6 && (bits & ((1u << count) - 1)) == 0;
}

}  // namespace text_forms
