/*
 * Runs a statement and hands back whichever object holds its rows.
 */
#include "execute.hpp"

namespace database {

Object execute(Ref cursor, Ref statement, Ref values) {
  const Object result = cursor.call("execute"_n, statement, values);
  return result.is_none() ? Object{cursor} : result;
}

}  // namespace database
