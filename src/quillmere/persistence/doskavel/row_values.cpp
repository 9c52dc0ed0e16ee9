/*
 * Reads single columns out of database rows and decodes those that hold JSON. The three stricter
 * readers go through json_value and differ in what they accept of its result: an object, an object
 * or None, a list or None.
 */
#include "row_values.hpp"

namespace doskavel {

Function<Object(Ref, Ref, std::optional<long long>)> row_get{
    "_row_get(row: Any, name: str, index: int | None = None) -> Any",
    [](Ref row, Ref name, std::optional<long long> index) {
  const Object keys = row.find_attr("keys"_n);
  // A row without keys, such as a plain tuple, or one that lacks the name is read by index.
  if (keys && keys().contains(name)) return row.item(name);
  if (!index) raise_object(Ref{PyExc_KeyError}(name));
  return row.item(*index);
}};

Function<Object(Ref)> json_value{"_json_value(value: Any) -> Any", [](Ref value) -> Object {
  if (value.equals(None) || value.equals(""_n)) return None;
  if (PyDict_Check(value.get()) || PyList_Check(value.get())) return value;
  const auto decoded = attempt({PyExc_TypeError, PyExc_ValueError}, [&] {
    return bound("json"_n).call("loads"_n, is_text(value) ? Object{value} : to_text(value));
  });
  // A text such as abc comes back unchanged, and the stricter readers then refuse it by its type.
  return decoded ? *decoded : to_text(value);
}};

namespace {

Object require_object(Ref decoded) {
  if (!PyDict_Check(decoded.get()))
    raise(PyExc_ValueError, "retained contributor source must decode to an object");
  return decoded;
}

}  // namespace

// An empty or null column is refused here, as json_value turns it into None.
Function<Object(Ref)> json_object{"_json_object(value: Any) -> dict[str, Any]",
                                  [](Ref value) { return require_object(json_value(value)); }};

Function<Object(Ref)> nullable_json_object{
    "_nullable_json_object(value: Any) -> dict[str, Any] | None", [](Ref value) {
  const Object decoded = json_value(value);
  return decoded.is_none() ? decoded : require_object(decoded);
}};

Function<Object(Ref)> nullable_json_list{"_nullable_json_list(value: Any) -> list[Any] | None",
                                         [](Ref value) {
  const Object decoded = json_value(value);
  if (!decoded.is_none() && !PyList_Check(decoded.get()))
    raise(PyExc_ValueError, "retained contributor source must decode to an array");
  return decoded;
}};

}  // namespace doskavel
