// What this room binds, in order.

#include "capture/parts.hpp"

namespace belvassor {

void bind_capture(Module& module) {
  bind_records(module);
  bind_sqlite_settings(module);
  bind_event_persistence(module);
  bind_admission_queue(module);
  bind_disk_reserve(module);
  bind_coordinator(module);
  bind_router(module);
  bind_runtime(module);
}

}  // namespace belvassor
