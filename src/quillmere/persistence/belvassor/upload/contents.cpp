// What this room binds, in order.

#include "upload/parts.hpp"

namespace belvassor {

void bind_upload(Module& module) {
  bind_upload_records(module);
  bind_lease(module);
  bind_claim(module);
  bind_sending(module);
  bind_status_polls(module);
  bind_compaction(module);
  bind_health(module);
  bind_uploader_state(module);
  bind_local_status(module);
}

}  // namespace belvassor
