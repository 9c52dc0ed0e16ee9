// What is captured, and what becomes of it.

#include "capture/parts.hpp"
#include "limits.hpp"
#include "values.hpp"

namespace belvassor {

// Defines the frozen records that pass between capture and its callers, and measures a bundle
// before it is admitted. A bundle pairs one callable that changes the source with its prepared
// events and a size, which are checked when it is built; the result lists event ids and lane
// numbers side by side. The size is worked out by a separate function, and the bundle itself does
// not compare it with its events.
const Record capture_result{
    "ContributorCaptureResult(event_ids: tuple[str, ...], instance_sequences: tuple[int, ...])",
    {.frozen = true}};

namespace {

const Record event_record{
    "ContributorEventRecord(event_id: str, event_type: str, event_schema_version: str, "
    "wallet_address: str, instance_id: str, instance_sequence: int, payload_sha256: str, "
    "final_envelope_sha256: str, final_envelope_bytes: bytes)",
    {.frozen = true}};

const Record outbox_record{
    "ContributorOutboxRecord(event_id: str, state: str, lease_owner_id: str | None, "
    "lease_expires_at_utc: str | None, attempt_count: int, next_attempt_at_utc: str | None, "
    "next_status_poll_at_utc: str | None, last_error_code: str | None, "
    "quarantine_code: str | None)",
    {.frozen = true}};

Method check_bundle{"ContributorCaptureBundle.__post_init__(self) -> None", [](Ref self) {
  // Only the kind of value is checked here. The mutation is not called and the events are not
  // opened, so a fault in either shows up later.
  if (!is_callable(self.attr("source_mutation"_n)))
    raise(PyExc_TypeError, "source_mutation must be callable");
  if (!self.attr("prepared_events"_n).truth())
    raise(PyExc_ValueError, "prepared_events must not be empty");
  // The lower bound is 1, so a bundle cannot claim to take up no room.
  if (!is_exact_integer(self.attr("admission_size_bytes"_n), 1))
    raise(PyExc_ValueError, "admission_size_bytes must be a positive integer");
}};

}  // namespace

const Record capture_bundle{
    "ContributorCaptureBundle(source_mutation: Callable[[Any], object], "
    "prepared_events: tuple[object, ...], admission_size_bytes: int)\n"
    "One authoritative source mutation and its prepared event bundle.",
    {.frozen = true},
    [](ClassBody& body) { body.methods(check_bundle); }};

namespace {

Function capture_bundle_admission_bytes{
    "capture_bundle_admission_bytes(prepared_events: Sequence[object]) -> int",
    [](Ref prepared_events) {
  constexpr Py_ssize_t overhead = 1024;  // of an event, beside its content
  const Object events = to_tuple(prepared_events);
  if (events.size() == 0) raise(PyExc_ValueError, "prepared_events must not be empty");
  Py_ssize_t total = 0;
  for (const Object& event : iterate(events)) {
    const Object metadata = event.attr_or("metadata_bytes"_n, None);
    const Object payload = event.attr_or("payload_bytes"_n, None);
    // Sizes are taken from the bytes as they will be hashed and stored. Text is refused, since its
    // length counts characters and may be less than its encoded size.
    if (!PyBytes_Check(metadata.get()) || !PyBytes_Check(payload.get()))
      conflict("prepared event must expose canonical metadata/payload bytes");
    // Metadata of 300 bytes and a payload of 700 count as 300 + 700 + 1024 = 2024.
    total += metadata.size() + payload.size() + overhead;
  }
  return to_object(total);
}};

}  // namespace

void bind_records(Module& module) {
  module.bind(capture_result, event_record, outbox_record, capture_bundle,
              capture_bundle_admission_bytes);
}

}  // namespace belvassor
