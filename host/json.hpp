// The JSON text that stands for a value: one for each, with sorted keys and no white space.
#pragma once

#include "object.hpp"

namespace host {

// Written by the calling module's own `json`; takes further options of its encoder.
template <class... Options>
Object canonical_json(Ref json, Ref value, Options... options) {
  return json.call("dumps"_n, value, "sort_keys"_k = true, "separators"_k = make_tuple(",", ":"),
                   options...);
}

}  // namespace host
