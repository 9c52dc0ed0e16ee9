// Sets of names as bits, so that what two of many have in common is counted by the word.
#pragma once

#include "genetic.hpp"

#include <cstdint>
#include <vector>

namespace genetic {

struct NameSet {
  std::vector<std::uint64_t> bits;
  long long count = 0;
};

class NameNumbers {
 public:
  void add(Ref name, NameSet& set);

 private:
  Object numbers_ = host::make_dict();
};

long long common_names(const NameSet& left, const NameSet& right);

// The share of all names that two sets have in common.
double overlap(long long common, long long left, long long right);

}  // namespace genetic
