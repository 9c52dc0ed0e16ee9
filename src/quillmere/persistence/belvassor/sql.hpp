// SQL that runs alike on SQLite and PostgreSQL, inside a unit of work that the Store has opened:
//
//   const Sql sql{cursor, dialect};
//   const Object row = sql.one(read_sequence, wallet, instance);
//   row_value(row, "next_sequence"_n, 0);
#pragma once

#include "host/host.hpp"

namespace belvassor {

using namespace host;

enum class RowLock { none, for_update };  // until the end of the transaction; on PostgreSQL only

// A statement, written once with "?" for each value.
class Statement {
 public:
  constexpr explicit Statement(const char* text, RowLock lock = RowLock::none)
      : text_(text), lock_(lock) {}

  Object in(Ref dialect) const;  // its text there; the same object every time

 private:
  const char* text_;
  RowLock lock_;
  mutable PyObject* texts_ = nullptr;  // by the dialect's marker; held for the life of the process
};

extern Function<Object(Ref, Ref)> repo_transaction;
extern Function<Object(Ref, Ref)> repo_read;
extern Function<Object(Ref)> placeholder;
extern Function<Object(Ref, Ref, Ref)> execute;
extern Function<Object(Ref, Ref, Ref)> fetchone;  // None when there is no row
extern Function<Object(Ref, Ref, Ref)> fetchall;
extern Function<long long(Ref)> rowcount;  // -1 when unknown
extern Function<Object(Ref, Ref, Ref)> row_value;
extern Function<Object(Ref)> optional_text;

class Sql {
 public:
  Sql(Ref cursor, Ref dialect) : cursor_(cursor), dialect_(dialect) {}

  template <class... V>
  Object execute(const Statement& statement, const V&... values) const {
    return belvassor::execute(cursor_, statement.in(dialect_), make_tuple(values...));
  }
  template <class... V>
  Object one(const Statement& statement, const V&... values) const {
    return fetchone(cursor_, statement.in(dialect_), make_tuple(values...));
  }
  template <class... V>
  Object all(const Statement& statement, const V&... values) const {
    return fetchall(cursor_, statement.in(dialect_), make_tuple(values...));
  }

 private:
  Ref cursor_;
  Ref dialect_;
};

void bind_sql(Module& module);

}  // namespace belvassor
