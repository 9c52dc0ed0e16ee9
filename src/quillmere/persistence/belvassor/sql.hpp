// SQL that runs alike on SQLite and PostgreSQL, inside a unit of work that the Store has opened:
//
//   const Sql sql{cursor, dialect};
//   const Object row = sql.one(read_sequence, wallet, instance);
//   row_value(row, "next_sequence"_n, to_object(0));
#pragma once

#include "host/host.hpp"

#include <array>
#include <string>
#include <string_view>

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
  // Without and with the lock, by the dialect's marker; held for the life of the process.
  mutable PyObject* texts_[2] = {};
};

// A statement that is put together for one use; each piece brings its values.
//
//   Query query{"SELECT 1 FROM contributor_events WHERE wallet_address = ?", wallet};
//   if (limited) query.add(" LIMIT ?", limit);
class Query {
 public:
  template <class... V>
  explicit Query(std::string_view text, const V&... values) : values_(make_list()) {
    add(text, values...);
  }
  template <class First = Arguments, class... V>
  void add(std::string_view text, First&& first = {}, V&&... more) {
    text_ += text;
    const Object values = make_tuple(std::forward<First>(first), std::forward<V>(more)...);
    for (const Object& value : iterate(values)) append(values_, value);
  }
  void add_list(Ref values);  // "(?, ?, …)"

  Object in(Ref dialect, RowLock lock) const;
  Object values() const { return to_tuple(values_); }

 private:
  std::string text_;
  Object values_;
};

extern Function<Object(Ref, Ref)> repo_transaction;
extern Function<Object(Ref, Ref)> repo_read;
extern Function<Object(Ref)> placeholder;
extern Function<Object(Ref, Ref, Ref)> execute;
extern Function<Object(Ref, Ref, Ref)> fetchone;  // None when there is no row
extern Function<Object(Ref, Ref, Ref)> fetchall;
extern Function<Object(Ref)> rowcount;  // -1 when unknown
extern Function<Object(Ref, Ref, Ref)> row_value;
extern Function<Object(Ref)> optional_text;

// The first columns of a row, named in the order in which they were selected.
template <std::size_t N>
std::array<Object, N> columns(Ref row, const Ref (&names)[N]) {
  std::array<Object, N> values;
  for (std::size_t index = 0; index < N; ++index)
    values[index] = row_value(row, names[index], to_object(index));
  return values;
}

bool has_changed(long long rows, Ref result);  // exactly so many
void require_changed(long long rows, Ref result, const char* conflict);

class Sql {
 public:
  Sql(Ref cursor, Ref dialect) : cursor_(cursor), dialect_(dialect) {}

  // The values stand in parentheses or, when several are made there, in braces of their own.
  template <class First = Arguments, class... V>
  Object execute(const Statement& statement, First&& first = {}, V&&... more) const {
    return belvassor::execute({cursor_, statement.in(dialect_),
                               make_tuple(std::forward<First>(first), std::forward<V>(more)...)});
  }
  template <class First = Arguments, class... V>
  Object one(const Statement& statement, First&& first = {}, V&&... more) const {
    return fetchone({cursor_, statement.in(dialect_),
                     make_tuple(std::forward<First>(first), std::forward<V>(more)...)});
  }
  template <class First = Arguments, class... V>
  Object all(const Statement& statement, First&& first = {}, V&&... more) const {
    return fetchall({cursor_, statement.in(dialect_),
                     make_tuple(std::forward<First>(first), std::forward<V>(more)...)});
  }

  Object execute(const Query& query) const {
    return belvassor::execute({cursor_, query.in(dialect_, RowLock::none), query.values()});
  }
  Object one(const Query& query, RowLock lock = RowLock::none) const {
    return fetchone({cursor_, query.in(dialect_, lock), query.values()});
  }
  Object all(const Query& query, RowLock lock = RowLock::none) const {
    return fetchall({cursor_, query.in(dialect_, lock), query.values()});
  }

  // Changes exactly one row, or fails with this conflict.
  template <class First = Arguments, class... V>
  void change_one(const char* conflict, const Statement& statement, First&& first,
                  V&&... more) const {
    require_changed(1, execute(statement, std::forward<First>(first), std::forward<V>(more)...),
                    conflict);
  }

 private:
  Ref cursor_;
  Ref dialect_;
};

// The Store, and where it is asked for a unit of work, which is what a traceback shows.
struct StoreHere {
  StoreHere(Ref store, Place place = Place::current()) : store(store) { operation.place = place; }
  Ref store;
  DeclaredHere operation{"operation(cursor: Any, dialect: str) -> Any"};
};

// Runs code in a unit of work of the Store. As with `make_closure`, the values that it needs stand
// before it:
//
//   in_transaction(repository, wallet, [](Ref wallet, Ref cursor, Ref dialect) { … });
template <class... A>
Object in_transaction(StoreHere repository, const A&... kept_and_code) {
  return repo_transaction(repository.store, make_closure(repository.operation, kept_and_code...));
}
template <class... A>
Object in_read(StoreHere repository, const A&... kept_and_code) {
  return repo_read(repository.store, make_closure(repository.operation, kept_and_code...));
}

void bind_sql(Module& module);

}  // namespace belvassor
