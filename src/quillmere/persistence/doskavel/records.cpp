/*
 * Builds the two frozen record classes: one for a retained row with its mutation and prepared
 * events, one for the outcome of a batch. A row's record checks itself once it is constructed, its
 * own fields first and then each event, by decoding the event's metadata and comparing it with the
 * row.
 */
#include "records.hpp"

namespace doskavel {
namespace {

void check_event(Ref record, Ref event) {
  // A missing attribute becomes None, so it meets the same TypeError as one that holds no bytes.
  const Object bytes = event.attr_or("metadata_bytes"_n, None);
  if (!PyBytes_Check(bytes.get()))
    raise(PyExc_TypeError, "prepared backfill event must expose metadata_bytes");
  const Object metadata = bound("json"_n).call("loads"_n, bytes);

  const Object id = record.attr("source_record_id"_n);
  // The id may stand under either name. An absent key gives None, which cannot match, since
  // check_record has refused an empty id before.
  if (!metadata.call("get"_n, "source_record_id"_n).equals(id) &&
      !metadata.call("get"_n, "evaluation_id"_n).equals(id))
    raise(PyExc_ValueError, "prepared backfill event source identity is unstable");
  if (!metadata.call("get"_n, "occurred_at_utc"_n).equals(record.attr("occurred_at_utc"_n)))
    raise(PyExc_ValueError, "prepared backfill event must preserve occurred_at_utc");
}

Method check_record{"ContributorBackfillRecord.__post_init__(self) -> None", [](Ref self) {
  for (const Ref name : {"source_sort_key"_n, "source_record_id"_n})
    if (!self.attr(name).truth()) raise(PyExc_ValueError, name, " must not be empty");
  if (!is_callable(self.attr("source_mutation"_n)))
    raise(PyExc_TypeError, "source_mutation must be callable");
  const Object events = self.attr("prepared_events"_n);
  if (!events.truth()) raise(PyExc_ValueError, "prepared_events must not be empty");
  for (const Object& event : iterate(events)) check_event(self, event);
}};

}  // namespace

const Record backfill_record{
    "ContributorBackfillRecord(source_sort_key: str, source_record_id: str, occurred_at_utc: str, "
    "source_mutation: Callable[[Any], Any], prepared_events: tuple[object, ...])\n"
    "One retained row and the events that it becomes.",
    {.frozen = true},
    [](ClassBody& body) { body.methods(check_record); }};

const Record batch_result{
    "ContributorBackfillBatchResult(captured: int, skipped: int, completed: bool, "
    "last_source_sort_key: str | None)\n"
    "What one batch did, and where its family stands.",
    {.frozen = true}};

}  // namespace doskavel
