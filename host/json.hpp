// Canonical JSON: one text for one value, with sorted keys and no white space. And a reader for
// JSON of any layout, which tells whether a text was canonical.
#pragma once

#include "object.hpp"

#include <memory>
#include <optional>
#include <string_view>

namespace host {

enum class NonFinite { refused, bare };

struct JsonStyle {
  bool ascii = true;  // escapes what is not ASCII; otherwise it stands as UTF-8
  NonFinite non_finite = NonFinite::refused;
};

class JsonText {
 public:
  JsonText(std::unique_ptr<char[]> data, std::size_t size) : data_(std::move(data)), size_(size) {}
  operator std::string_view() const { return {data_.get(), size_}; }

 private:
  std::unique_ptr<char[]> data_;
  std::size_t size_;
};

// The text of a value that is made of exact built-in types with text keys; nothing when it holds
// anything else or what has no JSON form. Runs no code of the caller's.
std::optional<JsonText> plain_json(Ref value, JsonStyle style);

// The text of any value, as the host's encoder writes it or refuses it.
Object dump_json(Ref value, JsonStyle style);

struct JsonValue {
  Object value;
  bool canonical;  // surely the text that is written for this value, with UTF-8 as it stands
};

// The value of a JSON text in UTF-8, as the host's decoder reads it. Nothing for a text with a
// fault, for one that holds NaN or names a member twice, and for very deep ones: what to make of
// those is for the host's decoder and the caller.
std::optional<JsonValue> read_json(std::string_view text);

}  // namespace host
