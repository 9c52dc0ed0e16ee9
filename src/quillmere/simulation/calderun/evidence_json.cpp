// Evidence as JSON: the form in which attempts are stored, and the identity of a graph.

#include "calderun.hpp"
#include "host/json.hpp"

#include <cmath>

namespace calderun {
namespace {

bool stays_as_it_is(Ref value) {
  if (PyFloat_CheckExact(value.get())) return std::isfinite(PyFloat_AS_DOUBLE(value.get()));
  return is_plain_scalar(value);
}

bool is_numpy_value(Ref value) {
  const Object module = Ref{value.type()}.find_attr("__module__"_n);
  if (!module || !is_text(module)) return false;
  const std::string_view path = utf8(module);
  return path.substr(0, path.find('.')) == "numpy";
}

// A number that the host has no type for comes back from `tolist` as it is.
bool is_wide_number(Ref value, Ref listed) {
  return listed.type() == value.type() && !listed.find_attr("__len__"_n);
}

Object ready_items(Ref items) {
  Object ready = make_list();
  for (const Object& item : iterate(items)) append(ready, json_ready(item));
  return ready;
}

Object ready_mapping(Ref mapping) {
  Object ready = make_dict();
  for (const auto [key, value] : entries(mapping)) {
    const Object name = to_text(key);
    ready.set_item(name, json_ready(value));
  }
  return ready;
}

}  // namespace

Function<Object(Ref)> json_ready{
    "json_ready(value: Any) -> Any\n"
    "Return a deterministic JSON-safe representation without inventing data.",
    [](Ref value) -> Object {
  if (stays_as_it_is(value)) return value;
  const RecursionGuard guard;
  if (is_numpy_value(value))
    if (const Object to_list = value.find_attr("tolist"_n)) {
      const Object listed = to_list();
      if (!is_wide_number(value, listed)) return json_ready(listed);
    }
  if (PyFloat_Check(value.get())) {
    const double number = PyFloat_AS_DOUBLE(value.get());
    if (std::isfinite(number)) return value;
    return to_object(std::isnan(number) ? "NaN" : number > 0 ? "Infinity" : "-Infinity");
  }
  if (is_mapping(value)) return ready_mapping(value);
  if (is_list_or_tuple(value)) return ready_items(value);
  return value;
}};

Function<Object(Ref)> json_text{"json_text(value: Any | None) -> str | None",
                                [](Ref value) -> Object {
  if (value.is_none()) return None;
  const Object json = bound("json"_n);
  return canonical_json(json, json_ready(value), "allow_nan"_k = false);
}};

Function<Object(Ref)> graph_identity{"graph_identity(graph: Any) -> str", [](Ref graph) {
  const Object text = json_text(graph);
  const Object bytes = (text.is_none() ? "null"_n : Ref{text}).call("encode"_n);
  return bound("hashlib"_n).call("sha256"_n, bytes).call("hexdigest"_n);
}};

Object parse_json(Ref value) {
  // Given bytes, the reader would guess their encoding.
  const bool encoded = PyBytes_Check(value.get()) || PyByteArray_Check(value.get());
  const Object text = encoded ? value.call("decode"_n, "utf-8") : Object{value};
  return bound("json"_n).call("loads"_n, text);
}

Function<Object(Ref)> decode_json{"decode_json(value: Any) -> Any", [](Ref value) -> Object {
  if (value.is_none() || PyDict_Check(value.get()) || PyList_Check(value.get())) return value;
  return parse_json(value);
}};

}  // namespace calderun
