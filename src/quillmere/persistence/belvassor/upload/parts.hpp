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
  Ref epoch;
};
// A row with this column of the lease, or None when it is not held now: in whatever epoch, if that
// of the holder is None, or in just this one, for what must not be done in another.
Object find_live_lease(const Sql& sql, std::string_view column, const Holder& holder, Ref now,
                       RowLock lock);
Object find_lease_of_epoch(const Sql& sql, std::string_view column, const Holder& holder, Ref now);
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
