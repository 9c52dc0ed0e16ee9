/*
 * Measures all columns of a two-dimensional array in one pass over its buffer. The element format
 * selects a reader, which widens one row at a time to doubles, and the row is then tallied two
 * columns at a time in vector lanes. Afterwards each lane is taken out as the tally of one column
 * and reduced to its count, extremes and mean.
 */
#include "matrix.hpp"

#include "array_view.hpp"

#include <cmath>
#include <cstring>

namespace calderun {
namespace {

using Pair = double __attribute__((vector_size(16)));
using PairCount = long long __attribute__((vector_size(16)));
using PairTally = Tally<Pair, PairCount>;

using ReadRow = void (*)(const char* from, Py_ssize_t stride, Py_ssize_t count, double* to);

template <class T>
void read_row(const char* from, Py_ssize_t stride, Py_ssize_t count, double* to) {
  for (Py_ssize_t at = 0; at < count; ++at, from += stride) {
    T number;
    // Copied bytewise because a stride may place a number at an unaligned address.
    std::memcpy(&number, from, sizeof number);
    to[at] = static_cast<double>(number);
  }
}

// Only one-letter formats have a reader. A format with a byte-order prefix, such as ">d", is two
// characters long and gets none.
ReadRow reader_of(const char* format) {
  if (std::strlen(format) != 1) return nullptr;
  switch (*format) {
    case 'd':
      return read_row<double>;
    case 'f':
      return read_row<float>;
    case 'b':
      return read_row<signed char>;
    case 'B':
      return read_row<unsigned char>;
    case 'h':
      return read_row<short>;
    case 'H':
      return read_row<unsigned short>;
    case 'i':
      return read_row<int>;
    case 'I':
      return read_row<unsigned>;
    case 'l':
      return read_row<long>;
    case 'L':
      return read_row<unsigned long>;
    case 'q':
      return read_row<long long>;
    case 'Q':
      return read_row<unsigned long long>;
    default:
      return nullptr;
  }
}

}  // namespace

Measures measures(const ColumnTally& tally) {
  // Once the sum overflows, the error term is no longer finite, and adding infinity to minus
  // infinity would turn the mean into NaN.
  const double sum = std::isfinite(tally.error) ? tally.sum + tally.error : tally.sum;
  return {static_cast<Py_ssize_t>(tally.finite), tally.smallest, tally.largest,
          sum / static_cast<double>(tally.finite)};
}

std::optional<MatrixMeasures> measure_matrix(Ref matrix) {
  const array_view::ArrayView view{matrix};
  if (!view.is_open() || view->ndim != 2) return std::nullopt;
  const ReadRow read = reader_of(view->format);
  if (read == nullptr) return std::nullopt;

  const Py_ssize_t rows = view->shape[0];
  const Py_ssize_t columns = view->shape[1];
  // An odd count is rounded up: 5 columns take 3 pairs and a row of 6 doubles. The spare one stays
  // 0 and its lane is never read out.
  std::vector<PairTally> pairs((columns + 1) / 2);
  std::vector<double> row(2 * pairs.size());
  for (Py_ssize_t index = 0; index < rows; ++index) {
    const char* const from = static_cast<const char*>(view->buf) + index * view->strides[0];
    read(from, view->strides[1], columns, row.data());
    for (std::size_t at = 0; at < pairs.size(); ++at) {
      Pair values;
      std::memcpy(&values, &row[2 * at], sizeof values);
      pairs[at].add(values);
    }
  }

  MatrixMeasures result{rows, {}};
  for (Py_ssize_t at = 0; at < columns; ++at) {
    const PairTally& pair = pairs[at / 2];
    const int side = at % 2;
    result.columns.push_back(measures({pair.finite[side], pair.smallest[side], pair.largest[side],
                                       pair.sum[side], pair.error[side]}));
  }
  return result;
}

}  // namespace calderun
