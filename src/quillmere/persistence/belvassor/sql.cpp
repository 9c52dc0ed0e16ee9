/*
 * Lets one SQL text, written with question marks, run on SQLite and PostgreSQL. Statement and
 * Query turn it into the form of a dialect: the value markers are replaced, and a row lock is
 * appended on postgres if asked for. The functions below then run a text through a cursor and
 * smooth over differences in what comes back, such as a missing result object, an unknown row
 * count or rows without names. Work against a repository goes through its own read and transaction
 * runners.
 */
#include "sql.hpp"

#include "execute.hpp"
#include "limits.hpp"

namespace belvassor {
namespace {

// A statement without values is the same everywhere.
Object marker_in(Ref dialect, std::string_view written) {
  return written.find('?') == written.npos ? Object{"?"_n} : to_text(placeholder(dialect));
}

bool takes_lock(Ref dialect, RowLock lock) {
  return lock == RowLock::for_update && is_text(dialect, "postgres");
}

Object text_with(Ref marker, std::string_view written, bool locks) {
  // Each question mark is replaced, even one inside a quoted literal, so a text must not use it
  // for anything but a value.
  return text(to_object(written).call("replace"_n, "?", marker), locks ? " FOR UPDATE" : "");
}

}  // namespace

// Keeps the finished texts per statement, in one dict with and one without the lock, by marker. On
// postgres lock_event is kept in texts_[1] under %s, on sqlite in texts_[0] under ?.
Object Statement::in(Ref dialect) const {
  const Object marker = marker_in(dialect, text_);
  const bool locks = takes_lock(dialect, lock_);
  PyObject*& known_texts = texts_[locks];
  if (known_texts == nullptr) known_texts = make_dict().release();
  const Ref texts = known_texts;
  if (PyObject* const known = PyDict_GetItemWithError(texts.get(), marker.get())) return Ref{known};
  const Object here = text_with(marker, text_, locks);
  texts.set_item(marker, here);
  return here;
}

// Three values add (?, ?, ?): the first item goes without a comma, later ones bring their own. An
// empty list adds ().
void Query::add_list(Ref values) {
  add("(");
  const char* item = "?";
  for (const Object& value : iterate(values)) {
    add(item, value);
    item = ", ?";
  }
  add(")");
}

Object Query::in(Ref dialect, RowLock lock) const {
  const Object marker = marker_in(dialect, text_);
  return text_with(marker, text_, takes_lock(dialect, lock));
}

// An unknown count is -1 and so does not equal an expected count of zero or more.
bool has_changed(long long rows, Ref result) { return rowcount(result).equals(to_object(rows)); }

void require_changed(long long rows, Ref result, const char* message) {
  if (!has_changed(rows, result)) conflict(message);
}

Function<Object(Ref, Ref)> repo_transaction{
    "_repo_transaction(repository: object, operation: Callable[..., Any]) -> Any",
    [](Ref repository, Ref operation) {
  return repository.attr("_run_contributor_transaction"_n)(operation);
}};

Function<Object(Ref, Ref)> repo_read{
    "_repo_read(repository: object, operation: Callable[..., Any]) -> Any",
    [](Ref repository, Ref operation) {
  return repository.attr("_run_contributor_read"_n)(operation);
}};

Function<Object(Ref)> placeholder{"_placeholder(dialect: str) -> str", [](Ref dialect) -> Object {
  if (is_text(dialect, "sqlite")) return "?"_n;
  if (is_text(dialect, "postgres")) return "%s"_n;
  raise(PyExc_ValueError, "unsupported contributor persistence dialect ", to_repr(dialect));
}};

Function<Object(Ref, Ref, Ref)> execute{
    "_execute(cursor: Any, sql: str, params: Sequence[object]) -> Any",
    [](Ref cursor, Ref sql, Ref params) {
  return database::execute(cursor, sql, to_tuple(params));
}};

Function<Object(Ref, Ref, Ref)> fetchone{
    "_fetchone(cursor: Any, sql: str, params: Sequence[object]) -> Any",
    [](Ref cursor, Ref sql, Ref params) {
  const Object result = execute(cursor, sql, params);
  // Some drivers return nothing from execute; the row is then fetched from the cursor itself.
  return (result.is_none() ? cursor : Ref{result}).call("fetchone"_n);
}};

Function<Object(Ref, Ref, Ref)> fetchall{
    "_fetchall(cursor: Any, sql: str, params: Sequence[object]) -> list[Any]",
    [](Ref cursor, Ref sql, Ref params) {
  const Object result = execute(cursor, sql, params);
  return to_list((result.is_none() ? cursor : Ref{result}).call("fetchall"_n));
}};

Function<Object(Ref)> rowcount{"_rowcount(result: Any) -> int", [](Ref result) {
  const Object count = result.attr_or("rowcount"_n, None);
  return count.is_none() ? to_object(-1) : to_int(count);
}};

Function<Object(Ref, Ref, Ref)> row_value{"_row_value(row: Any, key: str, index: int = 0) -> Any",
                                          [](Ref row, Ref key, Ref index) {
  // Rows differ by driver: a plain tuple answers a name with TypeError, sqlite3.Row an unknown
  // name with IndexError, a dict with KeyError. In these cases the index decides.
  const auto named =
      attempt({PyExc_KeyError, PyExc_IndexError, PyExc_TypeError}, [&] { return row.item(key); });
  return named ? *named : row.item(index);
}};

Function<Object(Ref)> optional_text{
    "_optional_text(value: object) -> str | None",
    [](Ref value) -> Object { return value.is_none() || is_text(value) ? value : to_text(value); }};

void bind_sql(Module& module) {
  module.bind(repo_transaction, repo_read, placeholder, execute, fetchone, fetchall, rowcount,
              row_value, optional_text);
}

}  // namespace belvassor
