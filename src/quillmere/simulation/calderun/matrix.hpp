// The finite numbers of a column, and the sweep that measures all columns of an array at once.
#pragma once

#include "host/object.hpp"

#include <limits>
#include <optional>
#include <vector>

namespace calderun {

using namespace host;

// Written once for a number and for a vector of numbers side by side, whose comparisons give a
// mask. The sum is the host's sum(): rounding errors are added up apart.
template <class Number, class Count>
struct Tally {
  static constexpr double infinity = std::numeric_limits<double>::infinity();

  Count finite = Count{};
  Number smallest = Number{} + infinity;
  Number largest = Number{} - infinity;
  Number sum = Number{};
  Number error = Number{};

  void add(Number value) {
    const auto is_finite = value - value == Number{};
    finite += is_finite ? Count{} + 1 : Count{};
    const Number low = is_finite ? value : Number{} + infinity;
    const Number high = is_finite ? value : Number{} - infinity;
    smallest = low < smallest ? low : smallest;
    largest = high > largest ? high : largest;

    const Number term = is_finite ? value : Number{};
    const Number total = sum + term;
    error += magnitude(sum) >= magnitude(term) ? (sum - total) + term : (term - total) + sum;
    sum = total;
  }

 private:
  static Number magnitude(Number value) { return value < Number{} ? -value : value; }
};

struct Measures {
  Py_ssize_t finite;  // the rest is defined only when there are some
  double smallest;
  double largest;
  double mean;
};

using ColumnTally = Tally<double, long long>;
Measures measures(const ColumnTally& tally);

struct MatrixMeasures {
  Py_ssize_t rows;
  std::vector<Measures> columns;
};

// For a NumPy array of two dimensions that holds floats or integers in the machine's own form;
// nothing for any other value.
std::optional<MatrixMeasures> measure_matrix(Ref matrix);

}  // namespace calderun
