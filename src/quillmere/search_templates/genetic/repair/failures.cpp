#include "repair/failures.hpp"

#include "graph.hpp"

using namespace host;
using graph_data::is_map;

namespace genetic {

Function<Object(Ref, Ref, Ref)> field_value{"_field_value(value, key, default=None)",
                                            [](Ref value, Ref key, Ref fallback) {
  return is_map(value) ? value.item_or(key, fallback) : value.attr_or(key, fallback);
}};

}  // namespace genetic
