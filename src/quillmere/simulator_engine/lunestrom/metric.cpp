// The mean over all days of the liquidity that each day's targets meet.

#include "array_view.hpp"
#include "lunestrom.hpp"
#include "row_sums.hpp"

#include <algorithm>
#include <cfenv>
#include <cstdint>
#include <string_view>
#include <vector>

namespace lunestrom {
namespace {

using array_view::ArrayView;

// The functions of NumPy whose work the sums in C++ do, until somebody replaces one.
Object numpy_sums() {
  const Object np = numpy;
  return make_tuple({np.attr("abs"_n), np.attr("nansum"_n)});
}
// The functions as they were when remember_numpy_sums ran. day_values compares them with the
// current ones, so that replacing np.abs or np.nansum switches the C++ sums off.
PyObject* own_sums = nullptr;

// Computes one day. Targets [1, -3] and liquidity [0.5, 0.1] give weights [1, 3], a total of 4 and
// a weighted sum of 0.8, hence 0.2.
double value_by_numpy(Ref liquidity, Ref targets) {
  const Object np = numpy;
  const Object weights = np.call("abs"_n, targets);
  const double total = to_double(np.call("nansum"_n, weights));
  // Written as a negation so that a NaN total ends here as well as zero. A day without weight is
  // worth 0.0 and is never divided by.
  if (!(total > 0.0)) return 0.0;
  // A NaN liquidity drops out of this sum while its weight stays in the total: [0.5, NaN] with
  // weights [1, 3] gives 0.5 / 4 = 0.125.
  const Object weighted = times(weights, liquidity);
  return to_double(np.call("nansum"_n, weighted)) / total;
}

// Rows reads the memory through pointers to double, which needs this exact format and an aligned
// start and strides. is_open comes first, because the other tests read the view.
bool is_matrix_of_doubles(const ArrayView& view) {
  constexpr Py_ssize_t alignment = alignof(double);
  return view.is_open() && view->ndim == 2 && std::string_view{view->format} == "d" &&
         reinterpret_cast<std::uintptr_t>(view->buf) % alignment == 0 &&
         view->strides[0] % alignment == 0 && view->strides[1] % alignment == 0;
}

// The rows of a matrix one after the other, each without gaps.
class Rows {
 public:
  explicit Rows(const ArrayView& view) : view_(view) {}

  // The pointer may lead into copy_, which the next call overwrites, so use a row before asking
  // for another. This is why the two matrices have a Rows object each.
  const double* row(Py_ssize_t index) {
    const char* from = static_cast<const char*>(view_->buf) + index * view_->strides[0];
    const Py_ssize_t stride = view_->strides[1];
    if (stride == sizeof(double)) return reinterpret_cast<const double*>(from);
    copy_.resize(view_->shape[1]);
    for (double& number : copy_) {
      number = *reinterpret_cast<const double*>(from);
      from += stride;
    }
    return copy_.data();
  }

 private:
  // Only a reference, so the view must outlive this object.
  const ArrayView& view_;
  std::vector<double> copy_;
};

// Infinities and overflows are NumPy's to warn of or to refuse, as its caller has set it: a row
// that raised a floating-point flag is computed again by it.
std::vector<double> values_of_doubles(Ref liquidity, const ArrayView& liquidity_view, Ref targets,
                                      const ArrayView& target_view) {
  // Inexact is left out because ordinary rounding raises it, which would send nearly all rows to
  // NumPy.
  constexpr int watched = FE_ALL_EXCEPT & ~FE_INEXACT;
  Rows liquidity_rows{liquidity_view};
  Rows target_rows{target_view};
  // As many days as the shorter matrix has, like the zip in day_values. The values start at 0.0,
  // which is what a day without weight keeps.
  std::vector<double> values(std::min(liquidity_view->shape[0], target_view->shape[0]));
  // Flags stay set until cleared, so one left from earlier work would be blamed on the first row.
  std::feclearexcept(FE_ALL_EXCEPT);
  for (std::size_t at = 0; at < values.size(); ++at) {
    check_signals();
    const RowSums sums =
        sum_row(target_rows.row(at), liquidity_rows.row(at), liquidity_view->shape[1]);
    if (std::fetestexcept(watched) != 0) {
      values[at] = value_by_numpy(liquidity.item(at), targets.item(at));
      // NumPy's own computation may have raised flags again; without this the next row would be
      // recomputed for no reason.
      std::feclearexcept(FE_ALL_EXCEPT);
    } else if (sums.weights > 0.0) {
      values[at] = sums.weighted / sums.weights;
    }
  }
  return values;
}

std::vector<double> day_values(Ref liquidity, Ref targets) {
  const ArrayView liquidity_view{liquidity};
  const ArrayView target_view{targets};
  // The row widths must agree, since sum_row takes one length for both. Unequal widths go to
  // NumPy, which broadcasts or refuses them.
  if (numpy_sums().equals(own_sums) && is_matrix_of_doubles(liquidity_view) &&
      is_matrix_of_doubles(target_view) && liquidity_view->shape[1] == target_view->shape[1])
    return values_of_doubles(liquidity, liquidity_view, targets, target_view);
  std::vector<double> values;
  for (const Object& pair : iterate(Ref{&PyZip_Type}(liquidity, targets)))
    values.push_back(value_by_numpy(pair.item(0), pair.item(1)));
  return values;
}

Object to_doubles(Ref matrix) {
  return numpy.get().call("asarray"_n, matrix, "dtype"_k = numpy.get().attr("float64"_n));
}

}  // namespace

void remember_numpy_sums() { own_sums = numpy_sums().release(); }  // kept for good

Function<double(Ref, Ref, Ref, Ref)> compute_metric{
    "compute_liquidity_metric_value(*, masked_liquidity: Any, target_values: Any, "
    "transform_name: str, transform_params: Mapping[str, Any] | None) -> float\n"
    "Return the mean liquidity of the target values, weighted by their size.",
    [](Ref masked_liquidity, Ref target_values, Ref transform_name, Ref transform_params) {
  const Object masked = to_doubles(masked_liquidity);
  // None and an empty mapping both become an empty dict, so transformed_values is given a dict in
  // either case.
  const Object params = transform_params.truth() ? to_dict(transform_params) : make_dict();
  // Only the liquidity is transformed; the targets enter as weights just as they were given.
  const Object liquidity = transformed_values(masked, transform_name, params);
  const Object targets = to_doubles(target_values);
  const std::vector<double> values = day_values(liquidity, targets);
  // The mean of nothing would be NaN with a warning from NumPy, so no days give 0.0. Days without
  // weight do count: values 0.2 and 0.0 give 0.1.
  return values.empty() ? 0.0 : to_double(numpy.get().call("mean"_n, values));
}};

}  // namespace lunestrom
