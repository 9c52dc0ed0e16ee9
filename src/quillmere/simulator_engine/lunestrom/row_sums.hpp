// The two sums behind a day's liquidity.
#pragma once

#include <cstddef>

namespace lunestrom {

struct RowSums {
  double weights = 0.0;   // of the absolute targets
  double weighted = 0.0;  // of the values, each times its absolute target
};

// Leaves out what is NaN, and adds up in the same order as NumPy's nansum, so that the results
// are the same to the last bit. What is out of the ordinary shows in the floating-point flags: the
// caller tests them, which is why this has a file of its own, across which no compiler moves
// arithmetic.
RowSums sum_row(const double* targets, const double* values, std::size_t size);

}  // namespace lunestrom
