#include "row_sums.hpp"

#include <cmath>
#include <cstring>

namespace lunestrom {
namespace {

using Pair = double __attribute__((vector_size(16)));
using PairBits = long long __attribute__((vector_size(16)));

Pair load(const double* from) {
  Pair pair;
  std::memcpy(&pair, from, sizeof pair);
  return pair;
}

// By its bits, since comparing a NaN with zero would raise a flag.
Pair magnitude(Pair value) {
  constexpr long long all_but_sign = 0x7fff'ffff'ffff'ffff;
  return reinterpret_cast<Pair>(reinterpret_cast<PairBits>(value) & all_but_sign);
}

Pair without_nan(Pair value) { return value == value ? value : Pair{}; }

// From here on the two sums of a row stand side by side in a pair.

// Eight sums of each kind, joined two by two.
Pair sum_in_eights(const double* targets, const double* values, std::size_t size) {
  Pair weights[4] = {};
  Pair weighted[4] = {};
  for (std::size_t at = 0; at < size; at += 8) {
    for (std::size_t i = 0; i < 4; ++i) {
      const Pair weight = magnitude(load(targets + at + 2 * i));
      weights[i] += without_nan(weight);
      weighted[i] += without_nan(weight * load(values + at + 2 * i));
    }
  }
  const auto joined = [&](int i) {
    return Pair{weights[i][0], weighted[i][0]} + Pair{weights[i][1], weighted[i][1]};
  };
  return (joined(0) + joined(1)) + (joined(2) + joined(3));
}

Pair sum(const double* targets, const double* values, std::size_t size) {
  if (size > 128) {
    const std::size_t half = size / 2 / 8 * 8;
    return sum(targets, values, half) + sum(targets + half, values + half, size - half);
  }
  const std::size_t in_eights = size / 8 * 8;
  Pair sums = sum_in_eights(targets, values, in_eights);
  for (std::size_t at = in_eights; at < size; ++at) {
    const double weight = std::abs(targets[at]);
    sums += without_nan(Pair{weight, weight * values[at]});
  }
  return sums;
}

}  // namespace

RowSums sum_row(const double* targets, const double* values, std::size_t size) {
  const Pair sums = sum(targets, values, size) + 0.0;  // never -0.0
  return {sums[0], sums[1]};
}

}  // namespace lunestrom
