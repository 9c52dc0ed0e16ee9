// Looks at the characters of JSON texts eight at a time, for the writer and the reader.
#pragma once

#include <cstdint>
#include <cstring>

namespace host {

template <class Word>
Word load(const void* from) {
  Word word;
  std::memcpy(&word, from, sizeof word);
  return word;
}

// Whether one of eight characters may need an escape: a control character, a quotation mark, a
// backslash, DEL, or what is no ASCII character. Each term sets the highest bit of such a byte.
inline bool may_need_escape(std::uint64_t characters) {
  constexpr std::uint64_t ones = 0x0101010101010101;
  const std::uint64_t found = (characters - ones * 0x20) | ((characters ^ (ones * '"')) - ones) |
                              ((characters ^ (ones * '\\')) - ones) | (characters + ones) |
                              characters;
  return (found & (ones * 0x80)) != 0;
}

}  // namespace host
