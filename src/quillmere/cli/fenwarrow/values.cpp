// Any result as plain data: dictionaries with text keys, lists, and single values.

#include "fenwarrow.hpp"

namespace fenwarrow {
namespace {

// is_dataclass also holds for dataclass types, but asdict takes instances only, hence the type
// test.
bool is_dataclass_instance(Ref value) {
  return !PyType_Check(value.get()) && bound("is_dataclass"_n)(value).truth();
}

// Keys that are not text are converted, so 1 and "1" fall on the same name and the later entry
// wins.
Object normalized_entries(Ref mapping) {
  Object plain = make_dict();
  for (const auto [key, item] : entries(mapping)) {
    const Object name = is_text(key) ? Object{key} : to_text(key);
    plain.set_item(name, normalize(item));
  }
  return plain;
}

// A text, a number or an error: shown by what it says, not by its attributes.
bool speaks_for_itself(Ref value) {
  return is_text(value) || PyLong_Check(value.get()) || PyFloat_Check(value.get()) ||
         PyExceptionInstance_Check(value.get());
}

}  // namespace

// Tries the most specific form first: scalar, dataclass, dict, list or tuple, model_dump, then
// plain attributes. The order matters, since dataclass instances usually have a __dict__ as well.
// What fits none of these is returned unchanged.
Function<Object(Ref)> normalize{"_normalize(value)", [](Ref value) -> Object {
  if (is_plain_scalar(value)) return value;
  // Containers call back into this function for their items, so the depth is guarded.
  const RecursionGuard guard;
  if (is_dataclass_instance(value)) return bound("asdict"_n)(value);
  if (PyDict_Check(value.get())) return normalized_entries(value);
  if (is_list_or_tuple(value)) {
    Object plain = make_list();
    for (const Object& item : iterate(value)) append(plain, normalize(item));
    return plain;
  }
  if (const Object dump = value.find_attr("model_dump"_n)) return dump();
  // A type's __dict__ holds its methods and class attributes, not data, so types are kept out.
  if (!PyType_Check(value.get()) && !speaks_for_itself(value))
    if (const Object attributes = value.find_attr("__dict__"_n))
      return normalized_entries(attributes);
  return value;
}};

// The empty dict lets views look up entries in any value and get None.
Function<Object(Ref)> as_mapping{"_as_mapping(value)", [](Ref value) {
  return PyDict_Check(value.get()) ? Object{value} : make_dict();
}};

Function<Object(Ref, Ref)> text_of{"_text(value, default='')",
                                   [](Ref value, Ref fallback) -> Object {
  if (value.is_none()) return fallback;
  // Booleans need their own case: Python's own text would be "True" and "False".
  if (PyBool_Check(value.get())) return value.is(Py_True) ? "true"_n : "false"_n;
  return is_text(value) ? Object{value} : to_text(value);
}};

}  // namespace fenwarrow
