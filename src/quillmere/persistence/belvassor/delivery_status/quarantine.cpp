// Setting a part aside: its events are left alone until its rejections can be believed. They are
// kept as they came, to be checked again when the keys change.

#include "delivery_status/parts.hpp"
#include "sql.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

const Statement quarantine_part{
    "UPDATE contributor_status_range_work SET state = 'quarantined', last_error_code = ? "
    "WHERE wallet_address = ? AND instance_id = ? AND root_sequence_start = ? "
    "AND root_sequence_end = ? AND sequence_start = ? AND sequence_end = ? AND state = 'pending'"};
// As often as a part is asked about, one rejection is kept for each place in the lane.
const Statement forget_former{
    "DELETE FROM contributor_quarantined_rejections WHERE wallet_address = ? AND instance_id = ? "
    "AND instance_sequence = ? AND event_id <> ?"};
// An answer may name any event. What is kept of one is replaced only by an answer about that event.
const Statement keep_rejection{
    "INSERT INTO contributor_quarantined_rejections(event_id, wallet_address, instance_id, "
    "instance_sequence, root_sequence_start, root_sequence_end, range_sequence_start, "
    "range_sequence_end, canonical_status_item_bytes, status_item_sha256, quarantine_code, "
    "observed_at_utc) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?) "
    "ON CONFLICT(event_id) DO UPDATE SET "
    "canonical_status_item_bytes = excluded.canonical_status_item_bytes, "
    "status_item_sha256 = excluded.status_item_sha256, "
    "quarantine_code = excluded.quarantine_code, observed_at_utc = excluded.observed_at_utc "
    "WHERE contributor_quarantined_rejections.wallet_address = excluded.wallet_address "
    "AND contributor_quarantined_rejections.instance_id = excluded.instance_id "
    "AND contributor_quarantined_rejections.instance_sequence = excluded.instance_sequence"};
const Statement quarantine_events{
    "UPDATE contributor_event_outbox SET state = 'quarantined', quarantine_code = ? "
    "WHERE event_id IN (SELECT event_id FROM contributor_events WHERE wallet_address = ? "
    "AND instance_id = ? AND instance_sequence BETWEEN ? AND ?)"};

// The beginning of an item that is too long to be believed tells as much, and fills no disk.
constexpr Py_ssize_t most_kept = most_believed_bytes + 1;

// Its sequence, its event and its bytes. Behind a rejection without trust, an item may hold what
// cannot be kept. Then this fails, and the part is not set aside but asked about again: only what
// is kept shows that new keys have to bring something back.
Object to_keep(Ref item) {
  const Object sequence = to_int(item.item_or("instance_sequence"_n, None));
  const Object given = item.item_or("event_id"_n, None);
  const Object event_id = given.truth() ? to_text(given) : Object{""_n};
  const Object bytes = canonical_json_bytes(item);
  return make_tuple(sequence, event_id,
                    Object::take(PySequence_GetSlice(bytes.get(), 0, most_kept)));
}

Object rejections_to_keep(Ref items) {
  const Object kept = make_list();
  for (const Object& item : iterate(items))
    if (is_text(item.item_or("delivery_status"_n, None), "signed_rejected"))
      append(kept, to_keep(item));
  return kept;
}

// PostgreSQL has no text with a U+0000, and no key that fills a third of a page.
void require_key(Ref event_id, Ref dialect) {
  const std::string_view id = utf8(event_id);
  if (is_text(dialect, "postgres") && (id.size() > 2600 || id.find('\0') != id.npos))
    raise(PyExc_ValueError, "no event has this id");
}

}  // namespace

Method<void(Ref, Ref, Ref, Ref, Ref, Ref, Ref)> quarantine_range{
    "DeliveryStatusRangeResolver._quarantine_range(self, root_lo: int, root_hi: int, "
    "part_lo: int, part_hi: int, reason: str, *, items: Sequence[Mapping[str, Any]] = ()) -> None",
    [](Ref self, Ref root_lo, Ref root_hi, Ref part_lo, Ref part_hi, Ref reason, Ref items) {
  // Before the transaction: a long answer takes a while.
  const Object kept = rejections_to_keep(items);
  in_transaction(self.attr("_repository"_n), self, root_lo, root_hi, part_lo, part_hi, reason, kept,
                 [](Ref self, Ref root_lo, Ref root_hi, Ref part_lo, Ref part_hi, Ref reason,
                    Ref kept, Ref cursor, Ref dialect) {
    self.call("_fence_transaction"_n, cursor, dialect);
    const Sql sql{cursor, dialect};
    const Object wallet = self.attr("_wallet"_n);
    const Object instance = self.attr("_instance"_n);
    sql.execute(quarantine_part, reason, wallet, instance, root_lo, root_hi, part_lo, part_hi);
    for (const Object& rejection : iterate(kept)) {
      const auto [sequence, event_id, bytes] = unpacked<3>(rejection);
      require_key(event_id, dialect);
      sql.execute(forget_former, wallet, instance, sequence, event_id);
      sql.execute(keep_rejection, {event_id, wallet, instance, sequence, root_lo, root_hi, part_lo,
                                   part_hi, bytes, sha256_hex(bytes), reason, utc_now()});
    }
    sql.execute(quarantine_events, reason, wallet, instance, part_lo, part_hi);
  });
}};

}  // namespace belvassor
