// The modes in which a SQLite connection may commit captures, and the text of each table.

#include "capture/parts.hpp"
#include "limits.hpp"
#include "sql.hpp"

namespace belvassor {
namespace {

// Sets the modes of a SQLite connection and reads them back into a frozen record. Configuring ends
// with the same reader that is bound for use on its own, so its last checks rest on what the
// connection reports, not on the statements having run. Apart from that, the text that creates one
// table is picked out of a shared list.
const Record writer_settings{
    "SQLiteWriterDurabilitySettings(journal_mode: str, foreign_keys: bool, synchronous: str, "
    "busy_timeout_ms: int, begin_mode: str = 'IMMEDIATE')",
    {.frozen = true}};

Object ask(Ref connection, Ref pragma, Ref column) {
  return row_value({connection.call("execute"_n, pragma).call("fetchone"_n), column, 0});
}

Object name_of_synchronous(Ref level) {
  constexpr const char* names[] = {"OFF", "NORMAL", "FULL", "EXTRA"};
  const long long number = saturated(level);
  return number >= 0 && number < std::ssize(names) ? to_object(names[number]) : to_text(level);
}

Function read_sqlite_writer_durability_settings{
    "read_sqlite_writer_durability_settings(connection: sqlite3.Connection) "
    "-> SQLiteWriterDurabilitySettings",
    [](Ref connection) {
  const Object synchronous = to_int(ask(connection, "PRAGMA synchronous"_n, "synchronous"_n));
  const Object journal_mode = to_text(ask(connection, "PRAGMA journal_mode"_n, "journal_mode"_n));
  const bool foreign_keys = ask(connection, "PRAGMA foreign_keys"_n, "foreign_keys"_n).truth();
  const Object synchronous_name = name_of_synchronous(synchronous);
  return writer_settings(
      "journal_mode"_k = journal_mode, "foreign_keys"_k = foreign_keys,
      "synchronous"_k = synchronous_name,
      "busy_timeout_ms"_k = to_int(ask(connection, "PRAGMA busy_timeout"_n, "timeout"_n)));
}};

Function configure_sqlite_contributor_writer{
    "configure_sqlite_contributor_writer(connection: sqlite3.Connection) "
    "-> SQLiteWriterDurabilitySettings\n"
    "Activate and read back the coordinator's required SQLite modes.",
    [](Ref connection) {
  // Set first, so that the statements below already wait for a busy database.
  connection.call("execute"_n, text("PRAGMA busy_timeout = ", sqlite_busy_timeout_ms.get()));
  connection.call("execute"_n, "PRAGMA foreign_keys = ON");
  // SQLite raises no error when it cannot switch, but answers with the mode still in force: an
  // in-memory database says "memory".
  const Object journal_mode =
      to_text(ask(connection, "PRAGMA journal_mode = WAL"_n, "journal_mode"_n));
  if (!is_text(journal_mode.call("lower"_n), "wal"))
    fail("ContributorPersistenceConfigurationError"_n,
         "SQLite contributor writer requires WAL, got ", to_repr(journal_mode));
  connection.call("execute"_n, "PRAGMA synchronous = FULL");

  // SQLite ignores a change of foreign_keys inside an open transaction, which only this reading
  // reveals.
  const Object settings = read_sqlite_writer_durability_settings(connection);
  if (!settings.attr("foreign_keys"_n).truth() ||
      !is_text(settings.attr("synchronous"_n), "FULL") ||
      !settings.attr("busy_timeout_ms"_n).greater(to_object(0)))
    fail("ContributorPersistenceConfigurationError"_n,
         "SQLite contributor writer durability readback failed");
  return settings;
}};

Function contributor_sqlite_ddl{"contributor_sqlite_ddl(table_name: str) -> str",
                                [](Ref table_name) {
  // The space at the end keeps a table "events" from matching the statement for "events_old".
  const Object marker = text("CREATE TABLE IF NOT EXISTS ", table_name, " ");
  Object found;
  for (const Object& statement : iterate(bound("CONTRIBUTOR_STATS_SQLITE_DDLS"_n))) {
    if (!statement.contains(marker)) continue;
    // A second match clears the first, so an ambiguous name fails below just as an unknown one
    // does.
    if (found) {
      found = {};
      break;
    }
    found = statement;
  }
  if (!found) raise(PyExc_RuntimeError, "canonical SQLite DDL missing for ", table_name);
  return found;
}};

}  // namespace

void bind_sqlite_settings(Module& module) {
  module.bind(writer_settings, configure_sqlite_contributor_writer,
              read_sqlite_writer_durability_settings, contributor_sqlite_ddl);
}

}  // namespace belvassor
