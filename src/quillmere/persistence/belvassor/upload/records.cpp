// What an uploader claims, sends and follows up.

#include "upload/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// Defines the two frozen records that pass between claiming, sending and following up, and builds
// the event record from a database row. Being frozen, a batch keeps naming the lease it was
// claimed under.
const Record upload_event{
    "ContributorUploadEvent(event_id: str, wallet_address: str, instance_id: str, "
    "instance_sequence: int, final_envelope_bytes: bytes, final_envelope_sha256: str)",
    {.frozen = true}};

}  // namespace

// The lease check and the sending code read these fields by name, so renaming one breaks them at
// run time, not when compiling.
const Record upload_batch{
    "ContributorUploadBatch(attempt_id: str, data_directory_id: str, lease_owner_id: str, "
    "lease_epoch: int, lease_expires_at_utc: str, wallet_address: str, instance_id: str, "
    "sequence_start: int, sequence_end: int, events: tuple[ContributorUploadEvent, ...], "
    "attempt_count: int)",
    {.frozen = true}};

// Converts each column to the type its field declares, as a record should not depend on what a
// database driver returns.
Object read_upload_event(Ref row) {
  const auto [id, wallet, instance, sequence, envelope, digest] =
      columns(row, {"event_id"_n, "wallet_address"_n, "instance_id"_n, "instance_sequence"_n,
                    "final_envelope_bytes"_n, "final_envelope_sha256"_n});
  return upload_event(
      {"event_id"_k = to_text(id), "wallet_address"_k = to_text(wallet),
       "instance_id"_k = to_text(instance), "instance_sequence"_k = to_int(sequence),
       "final_envelope_bytes"_k = to_bytes(envelope), "final_envelope_sha256"_k = to_text(digest)});
}

void bind_upload_records(Module& module) { module.bind(upload_event, upload_batch); }

}  // namespace belvassor
