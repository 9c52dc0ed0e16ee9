// Stored attempts as callers read them: how many at once, and in what shape.

#include "calderun.hpp"

#include <charconv>

namespace calderun {
namespace {

// Both limit functions refuse through this one, so a caller sees the same message whatever was
// wrong with the limit.
[[noreturn]] void refuse_limit() { raise(PyExc_ValueError, limit_error.get()); }

// A stored row as a new dictionary. A row without names of its own has the values of `columns`;
// a database row is a sequence with names.
Object named_values(Ref row, const Global& columns) {
  // zip stops at the shorter side, so a row with fewer values than `columns` gives a dictionary
  // without the last names.
  if (row.find_attr("keys"_n)) return to_dict(row);
  return to_dict(Ref{&PyZip_Type}(columns.get(), row));
}

}  // namespace

Function<Object(Ref)> validate_read_limit{
    "validate_attempt_read_limit(limit: Any) -> int\n"
    "Validate the one public/direct attempt-list bound without coercion.",
    [](Ref limit) -> Object {
  // The truth test refuses zero, while most_attempts itself is still accepted.
  if (!is_count(limit) || !limit.truth() || limit.greater(most_attempts)) refuse_limit();
  return limit;
}};

Function<Object(Ref)> parse_read_limit{
    "parse_attempt_read_limit(value: Any) -> int\n"
    "Parse one HTTP integer lexeme, then apply the canonical direct bound.",
    [](Ref value) {
  // Values that are not text get the direct check and are not converted, so 5.0 does not pass as
  // 5.
  if (!is_text(value)) return validate_read_limit(value);
  if (!is_filled_text(value) || !PyUnicode_IS_ASCII(value.get())) refuse_limit();
  const std::string_view digits = utf8(value);
  // With only the digits 0 to 9 let through, signs, blanks and underscores are refused. "007" is
  // read as 7.
  if (digits.find_first_not_of("0123456789") != digits.npos) refuse_limit();
  long long limit = 0;
  const auto [end, error] = std::from_chars(digits.data(), digits.data() + digits.size(), limit);
  // Digits beyond the range of long long end here as an ordinary refusal and do not wrap around.
  if (error != std::errc{}) refuse_limit();
  return validate_read_limit(to_object(limit));
}};

Function<Object(Ref, Ref)> public_attempt_row{
    "public_attempt_row(row: Any, *, json_values_decoded: bool = False) -> dict[str, Any]\n"
    "Project one SQLite/PostgreSQL attempt row into the public JSON shape.",
    [](Ref row, Ref json_values_decoded) {
  // The flag is compared with True by identity below, so a 1 would silently count as false.
  if (!PyBool_Check(json_values_decoded.get()))
    raise(PyExc_TypeError, "json_values_decoded must be bool");
  Object attempt = named_values(row, attempt_columns);
  // The names are copied first because the loop removes and adds keys, which a dictionary does not
  // allow while it is being iterated.
  const Object names = Object::take(PyDict_Keys(attempt.get()));
  for (const Object& name : iterate(names)) {
    if (!name.call("endswith"_n, "_json").truth()) continue;
    // A column such as "payload_json" gives way to "payload", which holds the decoded value.
    const Object stored = attempt.call("pop"_n, name);
    attempt.set_item(name.call("removesuffix"_n, "_json"),
                     json_values_decoded.is(Py_True) ? stored : decode_json(stored));
  }
  attempt.set_item("backtest_completed"_n, attempt.item("backtest_completed"_n).truth());
  // Starts empty so that attach_attempt_transmissions has a list to append to.
  attempt.set_item("transmissions"_n, make_list());
  return attempt;
}};

Function<void(Ref, Ref)> attach_attempt_transmissions{
    "attach_attempt_transmissions(attempts: list[dict[str, Any]], rows: Sequence[Any]) -> None\n"
    "Attach ordered transmission rows to their exact parent attempts.",
    [](Ref attempts, Ref rows) {
  // The index holds the attempts themselves, so appending below changes the caller's dictionaries.
  // They need the "transmissions" list that public_attempt_row sets.
  const Object by_id = make_dict();
  for (const Object& attempt : iterate(attempts))
    by_id.set_item(attempt.item("attempt_id"_n), attempt);
  for (const Object& row : iterate(rows)) {
    const Object stored = named_values(row, transmission_columns);
    const Object attempt = entry(by_id, stored.item("attempt_id"_n));
    // Rows of attempts outside this list are passed over. The others are appended in the order
    // given; nothing is sorted here.
    if (attempt.is_none()) continue;
    const Object transmission = make_dict("ordinal"_k = stored.item("transmission_ordinal"_n));
    for (const Ref name : {"method"_n, "url"_n, "body_text"_n, "transmitted_at"_n})
      transmission.set_item(name, stored.item(name));
    attempt.item("transmissions"_n).call("append"_n, transmission);
  }
}};

}  // namespace calderun
