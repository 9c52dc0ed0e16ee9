/*
 * Runs a statement after replacing each "?" by "%s" for dialects other than sqlite, literals
 * included.
 */
#include "sql.hpp"

#include "execute.hpp"

namespace doskavel {

Object execute(Ref cursor, Ref dialect, std::string_view statement, Ref values) {
  const Ref marker = dialect.equals("sqlite"_n) ? "?"_n : "%s"_n;
  return database::execute(cursor, to_object(statement).call("replace"_n, "?", marker), values);
}

}  // namespace doskavel
