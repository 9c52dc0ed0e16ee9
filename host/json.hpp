// The JSON text that stands for a value: one for each, with sorted keys and no white space.
#pragma once

#include "object.hpp"

namespace host {

// Takes further options of the host's encoder.
template <class... Options>
Object canonical_json(Ref value, Options... options) {
  const Object json = Object::take(PyImport_ImportModule("json"));
  return json.call("dumps"_n, value, "sort_keys"_k = true, "separators"_k = make_tuple(",", ":"),
                   options...);
}

}  // namespace host
