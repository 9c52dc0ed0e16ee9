// What the files of this room have for each other.
#pragma once

#include "capture/capture.hpp"

namespace belvassor {

// records.cpp
extern const Record capture_result;
extern const Record capture_bundle;
void bind_records(Module& module);

// sqlite_settings.cpp
void bind_sqlite_settings(Module& module);

// events.cpp
void bind_event_persistence(Module& module);

// admission_queue.cpp
void bind_admission_queue(Module& module);

// disk_reserve.cpp
void require_policy(Ref policy);
void bind_disk_reserve(Module& module);

// coordinator.cpp
void require_transaction_owner(Ref owner);
void bind_coordinator(Module& module);

// router.cpp
void bind_router(Module& module);

// runtime.cpp
void bind_runtime(Module& module);

}  // namespace belvassor
