// Instants as stored and signed records write them.
#pragma once

#include <array>
#include <optional>
#include <string_view>

namespace text_forms {

// "2024-05-01T12:00:00.000000Z". All have one width, so that comparing two texts compares their
// instants.
using UtcText = std::array<char, 27>;

// The canonical form of a timestamp that may have no fraction, or one of up to nine digits, of
// which it drops those beyond the sixth. Nothing for a text that is no such timestamp in ASCII.
std::optional<UtcText> canonical_utc(std::string_view text);

}  // namespace text_forms
