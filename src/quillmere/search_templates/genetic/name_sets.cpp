/*
 * Numbers names in the order they are first seen and keeps each set as one bit per number. Two
 * sets can be compared only if the same NameNumbers filled both; otherwise equal bits may mean
 * different names.
 */
#include "name_sets.hpp"

#include <algorithm>
#include <bit>

using namespace host;

namespace genetic {

void NameNumbers::add(Ref name, NameSet& set) {
  const Object known = numbers_.item_or(name, None);
  const auto number = known.is_none() ? numbers_.size() : to_integer(known);
  if (known.is_none()) numbers_.set_item(name, number);
  // Number 70 is bit 6 of word 1.
  const std::size_t word = number / 64;
  if (word >= set.bits.size()) set.bits.resize(word + 1);
  const std::uint64_t bit = std::uint64_t{1} << (number % 64);
  // Counted before the bit is set, so adding a name twice counts it once.
  if ((set.bits[word] & bit) == 0) ++set.count;
  set.bits[word] |= bit;
}

long long common_names(const NameSet& left, const NameSet& right) {
  long long common = 0;
  // Words that only the longer set has cannot hold common names.
  for (std::size_t i = 0; i < std::min(left.bits.size(), right.bits.size()); ++i)
    common += std::popcount(left.bits[i] & right.bits[i]);
  return common;
}

double overlap(long long common, long long left, long long right) {
  if (common == 0) return 0.0;
  return static_cast<double>(common) / static_cast<double>(left + right - common);
}

}  // namespace genetic
