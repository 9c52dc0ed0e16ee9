// What this room binds, in order.

#include "delivery_status/parts.hpp"

namespace belvassor {

void bind_delivery_status(Module& module) {
  bind_status_items(module);
  bind_classification(module);
  bind_resolver(module);
  bind_trust_store(module);
  bind_signed_rejections(module);
  bind_manifests(module);
  bind_reconciliation(module);
  bind_recovery(module);
}

}  // namespace belvassor
