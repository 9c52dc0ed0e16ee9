/*
 * Reads and builds parts of a result dictionary; a missing "passes" entry counts as false, so an
 * unjudged graph does not pass.
 */
#include "result.hpp"

namespace genetic {

bool passes(Ref result) { return result.item_or("passes"_n, Py_False).truth(); }

Object failure_item(Ref reason, Ref detail) {
  return make_dict("reason"_k = reason, "detail"_k = detail);
}

Object short_failure_item(Ref reason, Ref detail) {
  return detail.is_none() ? make_dict("reason"_k = reason) : failure_item(reason, detail);
}

}  // namespace genetic
