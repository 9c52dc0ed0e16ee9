// What this room binds, in order.

#include "delivery_status/parts.hpp"

namespace belvassor {

void bind_delivery_status(Module& module) {
  bind_status_items(module);
  bind_classification(module);
  bind_resolver(module);
}

}  // namespace belvassor
