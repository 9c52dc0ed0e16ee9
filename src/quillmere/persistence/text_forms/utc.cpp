/*
 * Checks a UTC timestamp and brings it to one fixed form with six decimals. canonical_utc tests
 * the shape first, then the calendar, then the fraction; the helpers that read digits rely on the
 * shape having been tested.
 */
#include "utc.hpp"

#include <algorithm>

namespace text_forms {
namespace {

constexpr std::string_view pattern = "0000-00-00T00:00:00.000000Z";
constexpr std::size_t to_the_second = 19;

bool is_digit(char character) { return character >= '0' && character <= '9'; }

// Whether a text has digits where the pattern has them, and the same characters elsewhere.
bool fits(std::string_view text, std::string_view pattern) {
  return std::equal(
      text.begin(), text.end(), pattern.begin(), pattern.end(),
      [](char given, char wanted) { return wanted == '0' ? is_digit(given) : given == wanted; });
}

int two_digits(const char* at) { return (at[0] - '0') * 10 + at[1] - '0'; }

int days_in_month(int year, int month) {
  // 2000 and 2024 have 29 days here, 1900 has 28.
  if (month == 2) return year % 4 == 0 && (year % 100 != 0 || year % 400 == 0) ? 29 : 28;
  return month == 4 || month == 6 || month == 9 || month == 11 ? 30 : 31;
}

bool is_real(const char* text) {
  const int year = two_digits(text) * 100 + two_digits(text + 2);
  const int month = two_digits(text + 5);
  const int day = two_digits(text + 8);
  // No leap seconds: 23:59:60 is refused.
  return year >= 1 && month >= 1 && month <= 12 && day >= 1 && day <= days_in_month(year, month) &&
         two_digits(text + 11) < 24 && two_digits(text + 14) < 60 && two_digits(text + 17) < 60;
}

}  // namespace

std::optional<UtcText> canonical_utc(std::string_view text) {
  if (text.size() <= to_the_second || text.back() != 'Z' ||
      !fits(text.substr(0, to_the_second), pattern.substr(0, to_the_second)) ||
      !is_real(text.data()))
    return std::nullopt;
  // From the dot up to the Z: .5 for 00.5Z, empty for 00Z.
  std::string_view fraction = text.substr(to_the_second, text.size() - to_the_second - 1);
  if (!fraction.empty()) {
    fraction.remove_prefix(1);
    // One to nine digits pass; a dot alone does not.
    if (text[to_the_second] != '.' || fraction.empty() || fraction.size() > 9 ||
        !std::all_of(fraction.begin(), fraction.end(), is_digit))
      return std::nullopt;
  }
  UtcText canonical;
  // The pattern supplies the zeros, the dot and the Z. A fraction .5 becomes .500000, and .1234567
  // is cut to .123456, not rounded.
  std::copy(pattern.begin(), pattern.end(), canonical.begin());
  std::copy_n(text.begin(), to_the_second, canonical.begin());
  std::copy_n(fraction.begin(), std::min<std::size_t>(fraction.size(), 6),
              canonical.begin() + to_the_second + 1);
  return canonical;
}

}  // namespace text_forms
