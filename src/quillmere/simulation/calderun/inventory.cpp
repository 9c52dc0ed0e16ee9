// The inventory of a result matrix: for each declared column, what was really there.

#include "calderun.hpp"
#include "matrix.hpp"

namespace calderun {
namespace {

// Text and bytes are sequences to Python too. Without these exclusions the string "abc" would pass
// for a column of three malformed values.
bool is_series(Ref value) {
  return is_sequence(value) && !is_text(value) && !PyBytes_Check(value.get()) &&
         !PyByteArray_Check(value.get());
}

// Finite, nonfinite, null and malformed counts together make up the rows, and nonfinite is what
// remains: 5 rows with 2 finite, 1 null and 1 malformed leave 1. Callers must therefore count no
// row twice.
Object series_record(Py_ssize_t rows, Py_ssize_t nulls, Py_ssize_t malformed,
                     const Measures& numbers) {
  // With no finite number the tally still holds its starting infinities and the mean is 0 divided
  // by 0, so all three are left without a value.
  const auto known = [&numbers](double value) {
    return numbers.finite > 0 ? std::optional{value} : std::nullopt;
  };
  return make_dict("row_count"_k = rows, "finite_count"_k = numbers.finite,
                   "nonfinite_count"_k = rows - numbers.finite - nulls - malformed,
                   "null_count"_k = nulls, "malformed_count"_k = malformed, "truncated_count"_k = 0,
                   "stale_count"_k = 0, "min"_k = known(numbers.smallest),
                   "max"_k = known(numbers.largest), "mean"_k = known(numbers.mean));
}

// A NaN or infinity is handed to the tally, which does not count it as finite, so it surfaces in
// the nonfinite remainder. For [1.0, None, "x", NaN] that is 4 - 1 - 1 - 1 = 1.
Object record_of_series(Ref values) {
  Py_ssize_t rows = 0;
  Py_ssize_t nulls = 0;
  Py_ssize_t malformed = 0;
  ColumnTally numbers;
  for (const Object& value : iterate(values)) {
    ++rows;
    if (value.is_none())
      ++nulls;
    else if (is_number(value))
      numbers.add(to_double(value));
    else
      ++malformed;
  }
  return series_record(rows, nulls, malformed, measures(numbers));
}

// Copies a record that was measured earlier, taking only the known fields and dropping other keys.
// Records built in this file pass through here as well when a matrix inventory is assembled.
Object record_of_counts(Ref measured) {
  const Object rows = entry(measured, "row_count"_n);
  if (!is_count(rows)) refuse("per-column row_count must be a non-negative integer");
  Object record = make_dict("row_count"_k = rows);
  for (const Object& field : iterate(count_fields.get())) {
    // An absent count is refused and not read as zero, since zero would claim a measurement.
    if (!measured.contains(field)) refuse("measured per-column record requires explicit ", field);
    const Object count = entry(measured, field);
    if (!is_count(count)) refuse("per-column ", field, " must be a non-negative integer");
    record.set_item(field, count);
  }
  for (const Ref name : {"min"_n, "max"_n, "mean"_n, "correlation"_n, "pnl_mi"_n, "blocker"_n})
    if (measured.contains(name)) record.set_item(name, json_ready(entry(measured, name)));
  return record;
}

// None in a count says that nothing was measured, which differs from a measured 0. The malformed
// count is the caller's choice: None when there was no value, 1 when there was one of an unusable
// kind.
Object unmeasured_record(Ref malformed, Ref blocker) {
  return make_dict("row_count"_k = None, "finite_count"_k = None, "nonfinite_count"_k = None,
                   "null_count"_k = None, "malformed_count"_k = malformed,
                   "truncated_count"_k = None, "stale_count"_k = None, "blocker"_k = blocker);
}

[[noreturn]] void refuse_unlabelled() {
  refuse("matrix contains columns without declared column labels");
}

std::vector<Object> records_of_array(const MatrixMeasures& matrix, std::size_t labels) {
  // Surplus columns matter only if there are rows. An empty array of shape 0 by 5 passes with two
  // labels, just as the row path would find no cell to object to.
  if (matrix.rows > 0 && matrix.columns.size() > labels) refuse_unlabelled();
  std::vector<Object> records;
  // A label beyond the last column gets a record in which every row is malformed: with 10 rows, 0
  // finite, 0 null, 10 malformed and so 0 nonfinite.
  for (std::size_t at = 0; at < labels; ++at)
    records.push_back(at < matrix.columns.size()
                          ? series_record(matrix.rows, 0, 0, matrix.columns[at])
                          : series_record(matrix.rows, 0, matrix.rows, {}));
  return records;
}

// Where a row ends early, the columns behind its end count a malformed value.
std::vector<Object> records_of_rows(Ref matrix, std::size_t labels) {
  if (!is_series(matrix)) refuse("matrix must be a two-dimensional sequence");
  std::vector<Object> columns;
  for (std::size_t at = 0; at < labels; ++at) columns.push_back(make_list());
  Py_ssize_t rows = 0;
  for (const Object& row : iterate(matrix)) {
    if (!is_series(row)) refuse("matrix rows must be sequences");
    ++rows;
    std::size_t at = 0;
    for (const Object& cell : iterate(row)) {
      // Tested before the append, so the index stays within the columns. A row with exactly as
      // many cells as labels never gets here with a surplus.
      if (at == labels) refuse_unlabelled();
      append(columns[at++], cell);
    }
  }
  std::vector<Object> records;
  for (const Object& column : columns) {
    const Object& record = records.emplace_back(inventory_record(column));
    // Short rows leave a column list shorter than the matrix. With 3 rows of which one ends early,
    // the list has 2 cells, so row_count rises to 3 and malformed_count by 1, and the counts still
    // add up.
    const Py_ssize_t missing = rows - PyList_GET_SIZE(column.get());
    record.set_item("row_count"_n, rows);
    record.set_item("malformed_count"_n, to_integer(record.item("malformed_count"_n)) + missing);
  }
  return records;
}

std::vector<Object> records_of_matrix(Ref matrix, std::size_t labels) {
  // The array path does not call inventory_record, so it is taken only while own() holds.
  // Otherwise, or when the array cannot be measured directly, the row path calls it for each
  // column.
  if (inventory_record.own())
    if (const auto measured = measure_matrix(matrix)) return records_of_array(*measured, labels);
  const Object to_list = matrix.find_attr("tolist"_n);
  return records_of_rows(to_list ? to_list() : Object{matrix}, labels);
}

// No mapping, or a mapping without this label, means a count of 0. A given value must pass the
// same count check as measured ones.
void set_given_count(Ref record, Ref field, Ref counts, Ref label) {
  const Object count = counts.is_none() ? to_object(0) : counts.call("get"_n, label, 0);
  if (!is_count(count)) refuse(field, " must be a non-negative integer");
  record.set_item(field, count);
}

}  // namespace

// The order of the tests matters: a mapping with row_count is a finished record, a series is
// counted, and anything else becomes an unmeasured record with a blocker.
Function<Object(Ref)> inventory_record{"_inventory_record(value: Any) -> dict[str, Any]",
                                       [](Ref value) {
  if (is_mapping(value) && value.contains("row_count"_n)) return record_of_counts(value);
  if (is_series(value)) return record_of_series(value);
  return unmeasured_record(value.is_none() ? Object{None} : to_object(1),
                           make_dict("type"_k = "column_inventory_unavailable"));
}};

Function<Object(Ref, Ref)> build_column_inventory{
    "build_column_inventory(expected_columns: Sequence[str], per_column_stats: Mapping[str, Any])"
    " -> dict[str, Any]\n"
    "Build a complete versioned inventory for the declared column universe.\n"
    "\n"
    "    Values may be actual series (counts are derived) or already-measured count\n"
    "    records. Missing columns remain explicit with a typed blocker.\n"
    "    ",
    [](Ref expected_columns, Ref per_column_stats) {
  const Object columns = validate_expected_columns(expected_columns);
  if (!is_mapping(per_column_stats)) refuse("per_column_stats must be a mapping");
  const Object records = make_dict();
  for (const Object& name : iterate(columns)) {
    const auto missing = [&name] {
      return make_dict("type"_k = "missing_column_stats", "column"_k = name);
    };
    // The declared columns drive the result: one without statistics stays visible with a blocker,
    // while statistics for an undeclared name are left out.
    records.set_item(name, per_column_stats.contains(name)
                               ? inventory_record(per_column_stats.item(name))
                               : unmeasured_record(None, missing()));
  }
  return make_dict("version"_k = inventory_version.get(), "expected_columns"_k = columns,
                   "columns"_k = records);
}};

// The labels describe the matrix and the expected columns describe the result. An expected column
// that is not a label ends up as missing, and a label that is not expected is dropped.
Function<Object(Ref, Ref, Ref, Ref, Ref)> build_matrix_column_inventory{
    "build_matrix_column_inventory(matrix: Any, column_labels: Sequence[str], *, "
    "expected_columns: Sequence[str] | None = None, "
    "truncated_counts: Mapping[str, int] | None = None, "
    "stale_counts: Mapping[str, int] | None = None) -> dict[str, Any]\n"
    "Derive complete evidence from an actual matrix and explicit labels.",
    [](Ref matrix, Ref column_labels, Ref expected_columns, Ref truncated_counts,
       Ref stale_counts) {
  const Object labels = validate_expected_columns(column_labels);
  const Object expected =
      expected_columns.is_none() ? labels : validate_expected_columns(expected_columns);
  const auto columns = records_of_matrix(matrix, labels.size());
  const Object records = make_dict();
  auto column = columns.begin();
  // Both ways of measuring return one record per label in label order, which lets the iterator
  // advance in step with the labels.
  for (const Object& label : iterate(labels)) {
    const Object& record = *column++;
    set_given_count(record, "truncated_count"_n, truncated_counts, label);
    set_given_count(record, "stale_count"_n, stale_counts, label);
    records.set_item(label, record);
  }
  return build_column_inventory(expected, records);
}};

}  // namespace calderun
