// What the files of this room have for each other.
#pragma once

#include "sql.hpp"
#include "upload/upload.hpp"

namespace belvassor {

// records.cpp
extern const Record upload_batch;
// Of a row that begins with the event's id, wallet, instance, sequence, envelope and its digest.
Object read_upload_event(Ref row);
void bind_upload_records(Module& module);

// lease.cpp
struct Holder {
  Ref directory;
  Ref owner;
  Ref epoch;  // None for any
};
// The row of the lease, with its epoch and its end, or None when it is not held now.
Object find_live_lease(const Sql& sql, const Holder& holder, Ref now, RowLock lock);
extern Function<void(Ref, Ref, Ref, Ref)> require_upload_batch_lease;
void bind_lease(Module& module);

// claim.cpp
void bind_claim(Module& module);

// sending.cpp
void bind_sending(Module& module);

// status_polls.cpp
void bind_status_polls(Module& module);

// compaction.cpp
void bind_compaction(Module& module);

// health.cpp
void bind_health(Module& module);

// uploader_state.cpp
void bind_uploader_state(Module& module);

// local_status.cpp
void bind_local_status(Module& module);

}  // namespace belvassor
