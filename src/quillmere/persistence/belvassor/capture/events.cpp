// Storing prepared events inside an open transaction. An event that is there already is answered
// from its row; a new one gets the next number of its lane, which is one instance of one wallet.

#include "capture/parts.hpp"
#include "limits.hpp"
#include "sql.hpp"
#include "values.hpp"

#include <array>

namespace belvassor {
namespace {

// Turns prepared events into stored rows through the cursor it is given. The prepared bytes are
// checked first, then the event is looked up; a match is answered from its row, and a new event is
// given a lane number, finalized with it, checked again and inserted together with its outbox row.
// Nothing here commits or rolls back: a failure after the number was taken leaves earlier writes
// in the caller's transaction, which has to undo them. Events of a bundle go through one by one,
// in the order given.
Object attribute(Ref object, Ref name) { return object.attr_or(name, None); }

// --- what was prepared ------------------------------------------------------------------

struct PreparedEvent {
  // These fields stand in the same order as the tuple from prepared_identity, which is unpacked
  // into them by position. Four of the five have the same type, so a swap would compile and go
  // unnoticed.
  Object metadata;
  Object metadata_bytes;
  Object payload_bytes;
  Object payload_sha256;
  Object fingerprint;

  Object value(Ref name) const { return metadata.item(name); }
};

// read_metadata demands these keys up front, because the lookups and the insert later read them
// through value() without asking whether they exist.
std::array<Ref, 9> identity_names() {
  return {"event_id"_n,        "event_type"_n,         "event_schema_version"_n,
          "wallet_address"_n,  "instance_id"_n,        "occurred_at_utc"_n,
          "observed_at_utc"_n, "source_record_type"_n, "source_record_id"_n};
}

Object read_metadata(Ref metadata_bytes) {
  Object metadata;
  try {
    metadata = strict_json_object(metadata_bytes);
  } catch (const Error&) {
    const Caught error;
    // Only a ValueError says something about the content. Anything else, such as a lack of memory,
    // goes on as it is and is not reported as a conflict.
    if (!error.is(PyExc_ValueError)) error.rethrow();
    raise_from(error.value(), bound("ContributorEventIntegrityConflict"_n)(
                                  "prepared contributor metadata is not canonical JSON"));
  }
  // The metadata is written out again and compared byte for byte. Text that parses but is written
  // in another form is refused, since the fingerprint is taken over the bytes and would differ for
  // equal content.
  if (!canonical_json_bytes(metadata).equals(metadata_bytes))
    conflict("prepared contributor metadata bytes are not canonical");
  for (const Ref name : identity_names())
    if (!metadata.contains(name))
      conflict("prepared contributor metadata is missing persistence identity");
  return metadata;
}

// Hashes the metadata, a zero byte and the payload's hex digest. JSON allows no raw zero byte in
// its text, so the separator is unambiguous. The %s format also reads only up to the first zero
// byte, so read_metadata must have accepted the bytes before.
Object fingerprint_of(Ref metadata_bytes, Ref payload_sha256) {
  return sha256_hex(Object::take(PyBytes_FromFormat(
      "%s%c%s", PyBytes_AS_STRING(metadata_bytes.get()), 0, utf8(payload_sha256).data())));
}

// Uploads and the service know a wallet in lower case only: what is written otherwise would be sent
// for ever.
void refuse_other_spelling(Ref wallet) {
  // Only the spelling is judged here. A wallet that normalizes to 0xab but arrives as 0xAB is
  // refused; one that cannot be normalized at all gives no value to compare and passes this step.
  const auto known = attempt({PyExc_ValueError}, [&] { return normalized_wallet(wallet); });
  if (known && !known->equals(wallet))
    conflict("prepared contributor wallet_address is not in lower case");
}

using Identity = std::tuple<Object, Object, Object, Object, Object>;

Function prepared_identity{
    "_prepared_identity(prepared: object) -> tuple[dict[str, Any], bytes, bytes, str, str]",
    [](Ref prepared) {
  const Object metadata_bytes = attribute(prepared, "metadata_bytes"_n);
  const Object payload_bytes = attribute(prepared, "payload_bytes"_n);
  const Object payload_sha256 = attribute(prepared, "payload_sha256"_n);
  // An absent attribute arrives as None and fails these type checks, so it ends as a conflict and
  // not as an AttributeError.
  if (!PyBytes_Check(metadata_bytes.get()))
    conflict("prepared contributor metadata_bytes must be bytes");
  if (!PyBytes_Check(payload_bytes.get()))
    conflict("prepared contributor payload_bytes must be bytes");
  if (!is_hash(payload_sha256)) conflict("prepared contributor payload_sha256 is invalid");
  // The digest is computed again from the payload, because the fingerprint, the replay check and
  // the stored row go by the digest.
  if (!sha256_hex(payload_bytes).equals(payload_sha256))
    conflict("prepared contributor payload digest does not match its bytes");
  const Object metadata = read_metadata(metadata_bytes);
  return Identity{metadata, metadata_bytes, payload_bytes, payload_sha256,
                  fingerprint_of(metadata_bytes, payload_sha256)};
}};

// --- the lane's next number -------------------------------------------------------------

const Statement reserve_lane{
    "INSERT INTO contributor_event_sequences(wallet_address, instance_id, next_sequence) "
    "VALUES (?, ?, ?) ON CONFLICT (wallet_address, instance_id) DO NOTHING"};
const Statement create_lane{
    "INSERT INTO contributor_event_sequences(wallet_address, instance_id, next_sequence) "
    "VALUES (?, ?, ?)"};
// The row lock lasts until the transaction ends, so a second writer of the lane reads the number
// only after the first has committed or rolled back.
const Statement read_lane{
    "SELECT next_sequence FROM contributor_event_sequences "
    "WHERE wallet_address = ? AND instance_id = ?",
    RowLock::for_update};
const Statement advance_lane{
    "UPDATE contributor_event_sequences SET next_sequence = ? "
    "WHERE wallet_address = ? AND instance_id = ?"};

// The stored next_sequence is the number to be given out next, not the last one given. Since the
// row changes in the caller's transaction, a rollback gives the number back.
Function allocate_instance_sequence{
    "_allocate_instance_sequence(cursor: Any, *, dialect: str, wallet_address: str, "
    "instance_id: str) -> int",
    [](Ref cursor, Ref dialect, Ref wallet, Ref instance) {
  const Sql sql{cursor, dialect};
  // Two transactions may reach a new lane at once: one creates the row, both wait for its lock.
  const bool shared = is_text(dialect, "postgres");
  // A new lane starts at 1 here, and the steps below read 1, store 2 and return 1. If the row
  // exists already, the insert does nothing and its number stands.
  if (shared) sql.execute(reserve_lane, wallet, instance, 1);
  const Object row = sql.one(read_lane, wallet, instance);
  if (row.is_none()) {
    if (shared) conflict("contributor instance sequence row disappeared after allocation");
    // Without the shared path the row is first created here, with 2 in it since 1 is given out at
    // once. Both paths so leave the same row behind.
    sql.execute(create_lane, wallet, instance, 2);
    return to_object(1);
  }
  const Object sequence = to_int(row_value(row, "next_sequence"_n, to_object(0)));
  // The limit itself is never given out. The last number is one below it, so the successor stored
  // next is at most the limit.
  if (!sequence.greater(to_object(0)) || !sequence.less(bound("_MAX_UINT64"_n)))
    conflict("contributor instance sequence is exhausted");
  sql.execute(advance_lane, successor(sequence), wallet, instance);
  return sequence;
}};

// --- one event --------------------------------------------------------------------------

const Statement find_event{
    "SELECT event_id, event_type, event_schema_version, wallet_address, instance_id, "
    "instance_sequence, payload_sha256, semantic_fingerprint, final_envelope_sha256, "
    "final_envelope_bytes FROM contributor_events WHERE event_id = ? OR (wallet_address = ? "
    "AND instance_id = ? AND source_record_type = ? AND source_record_id = ? AND event_type = ? "
    "AND event_schema_version = ?)"};
const Statement find_outbox_row{"SELECT event_id FROM contributor_event_outbox WHERE event_id = ?"};
// The fourteen columns stand in the order in which persist_prepared_event passes its values; a
// change to one needs the same change in the other.
const Statement insert_event{
    "INSERT INTO contributor_events(event_id, event_type, event_schema_version, wallet_address, "
    "instance_id, occurred_at_utc, observed_at_utc, source_record_type, source_record_id, "
    "instance_sequence, payload_sha256, semantic_fingerprint, final_envelope_sha256, "
    "final_envelope_bytes) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)"};
const Statement insert_outbox_row{
    "INSERT INTO contributor_event_outbox(event_id, state) VALUES (?, 'pending')"};

// The event's id, its number, and the length of its envelope.
using Stored = std::tuple<Object, Object, Py_ssize_t>;

// The contract module is imported when it is first needed, not when this code is loaded; later
// calls get the module Python has kept.
Object event_contract() {
  return import_from("importlib", "import_module")("quillmere.persistence.contributor_events");
}

Object claims_of(Ref envelope, Ref digest, const PreparedEvent& event) {
  return event_contract().call("validate_final_envelope"_n, "final_envelope_bytes"_k = envelope,
                               "final_envelope_sha256"_k = digest,
                               "authenticated_wallet"_k = event.value("wallet_address"_n));
}

// Nothing when the event has no outbox row.
std::optional<Stored> answer_replay(const Sql& sql, const PreparedEvent& event, Ref row) {
  // The index is the column's place in find_event's SELECT list, for rows that are read by
  // position. Whoever reorders that list must change the indexes too.
  const auto column = [row](Ref name, int index) { return row_value(row, name, to_object(index)); };
  const Object event_id = event.value("event_id"_n);
  // The query also matches by source identity, so the row may carry another event id. It counts as
  // a replay only if id, fingerprint and payload digest all agree.
  if (!column("event_id"_n, 0).equals(event_id) ||
      !column("semantic_fingerprint"_n, 7).equals(event.fingerprint) ||
      !column("payload_sha256"_n, 6).equals(event.payload_sha256))
    conflict("existing contributor event differs from semantic replay");

  const Object envelope = to_bytes(column("final_envelope_bytes"_n, 9));
  // The stored envelope is validated again before its number is handed out, and its claims are
  // held against the prepared event, so a row whose columns and envelope disagree is not answered
  // as a replay.
  const Object claims = claims_of(envelope, to_text(column("final_envelope_sha256"_n, 8)), event);
  if (!claims.item_or("payload_sha256"_n, None).equals(event.payload_sha256) ||
      !claims.item_or("event_id"_n, None).equals(event_id))
    conflict("stored final envelope disagrees with semantic replay");
  if (sql.one(find_outbox_row, event_id).is_none()) return std::nullopt;
  return Stored{to_text(event_id), to_int(column("instance_sequence"_n, 5)), envelope.size()};
}

// The event as it is stored, or nothing when it is new.
std::optional<Stored> find_stored(const Sql& sql, Ref dialect, const PreparedEvent& event) {
  // On PostgreSQL it may be compacted between two statements; then it is not there a second time.
  for (int looks = is_text(dialect, "postgres") ? 2 : 1; looks > 0; --looks) {
    const Object rows =
        sql.all(find_event, {event.value("event_id"_n), event.value("wallet_address"_n),
                             event.value("instance_id"_n), event.value("source_record_type"_n),
                             event.value("source_record_id"_n), event.value("event_type"_n),
                             event.value("event_schema_version"_n)});
    // The id may match one row and the source identity another. Neither can then be the answer,
    // and choosing one would hide the clash.
    if (rows.size() > 1)
      conflict("event ID and semantic source identity resolve to different rows");
    if (rows.size() == 0) return std::nullopt;
    // An event without an outbox row is looked up once more on PostgreSQL. If it is gone by then,
    // it counts as new; if it is still there without one, the loop runs out and the conflict below
    // is raised. Other dialects look once.
    if (const auto stored = answer_replay(sql, event, rows.item(0))) return stored;
  }
  conflict("existing contributor event is missing its outbox reference");
}

struct Envelope {
  Object bytes;
  Object digest;
};

// The event with its number in it, as the contract makes it, checked.
Envelope finalize(Ref prepared, const PreparedEvent& event, Ref sequence) {
  const Object final_event = event_contract().call("finalize_contributor_event"_n, prepared,
                                                   "instance_sequence"_k = sequence);
  const Envelope envelope{attribute(final_event, "final_envelope_bytes"_n),
                          attribute(final_event, "final_envelope_sha256"_n)};
  if (!PyBytes_Check(envelope.bytes.get())) conflict("final contributor envelope must be bytes");
  // An envelope of exactly the limit passes. The size can be judged only now, since the number is
  // part of the envelope.
  if (envelope.bytes.size() > max_final_event_bytes)
    fail("ContributorCaptureSizeError"_n, "final contributor event exceeds 64 KiB");
  if (!is_hash(envelope.digest) || !sha256_hex(envelope.bytes).equals(envelope.digest))
    conflict("final contributor envelope digest does not match its bytes");
  // Finalizing may add the number but must leave the payload as it was: the row stores the
  // prepared digest beside the final envelope, and a later replay compares the two.
  if (!attribute(final_event, "payload_sha256"_n).equals(event.payload_sha256) ||
      !attribute(final_event, "payload_bytes"_n).equals(event.payload_bytes))
    conflict("final contributor envelope changed prepared payload content");
  const Object claims = claims_of(envelope.bytes, envelope.digest, event);
  // The number inside the envelope must be the one taken from the lane, because the row's own
  // column is filled from the latter.
  if (!claims.item_or("instance_sequence"_n, None).equals(sequence))
    conflict("final contributor envelope changed allocated sequence");
  return envelope;
}

Function persist_prepared_event{
    "_persist_prepared_event(cursor: Any, *, dialect: str, prepared: object) "
    "-> tuple[str, int, int]",
    [](Ref cursor, Ref dialect, Ref prepared) -> Stored {
  const PreparedEvent event = std::make_from_tuple<PreparedEvent>(prepared_identity(prepared));
  const Sql sql{cursor, dialect};
  const Object event_id = event.value("event_id"_n);
  // A replay returns before a number is taken, so repeating an event leaves no gap in its lane.
  // The wallet's spelling is checked for new events only.
  if (const auto stored = find_stored(sql, dialect, event)) return *stored;

  const Object wallet = to_text(event.value("wallet_address"_n));
  // This comes before the allocation, so that a refused spelling does not create a lane of its
  // own.
  refuse_other_spelling(wallet);
  const Object sequence =
      allocate_instance_sequence({cursor, dialect, wallet, to_text(event.value("instance_id"_n))});
  const Envelope envelope = finalize(prepared, event, sequence);
  sql.execute(insert_event,
              {event_id, event.value("event_type"_n), event.value("event_schema_version"_n),
               event.value("wallet_address"_n), event.value("instance_id"_n),
               event.value("occurred_at_utc"_n), event.value("observed_at_utc"_n),
               event.value("source_record_type"_n), event.value("source_record_id"_n), sequence,
               event.payload_sha256, event.fingerprint, envelope.digest, envelope.bytes});
  // Both rows belong to one transaction. An event without its outbox row would be refused as a
  // conflict when it is replayed.
  sql.execute(insert_outbox_row, event_id);
  return {to_text(event_id), sequence, envelope.bytes.size()};
}};

}  // namespace

// --- a bundle ---------------------------------------------------------------------------

Function<Object(Ref, Ref, Ref)> persist_prepared_events{
    "persist_prepared_events(cursor: Any, *, dialect: str, prepared_events: Sequence[object]) "
    "-> ContributorCaptureResult\n"
    "Persist final envelopes inside an already-open source transaction.",
    [](Ref cursor, Ref dialect, Ref prepared_events) {
  // The events are gathered first, so that an empty bundle is refused before anything is written.
  const Object events = to_tuple(prepared_events);
  if (events.size() == 0) raise(PyExc_ValueError, "prepared_events must not be empty");
  const Object event_ids = make_list();
  const Object sequences = make_list();
  Py_ssize_t total = 0;
  for (const Object& prepared : iterate(events)) {
    const auto [event_id, sequence, size] = persist_prepared_event(cursor, dialect, prepared);
    append(event_ids, event_id);
    append(sequences, sequence);
    total += size;
    // Replayed envelopes count towards the total as well. By the sizes named in the messages,
    // sixteen envelopes of 64 KiB fill 1 MiB exactly and pass, and one more byte fails. The event
    // that goes over has been written by then, so the caller must roll back.
    if (total > max_final_bundle_bytes)
      fail("ContributorCaptureSizeError"_n, "final contributor event bundle exceeds 1 MiB");
  }
  return capture_result({to_tuple(event_ids), to_tuple(sequences)});
}};

void bind_event_persistence(Module& module) {
  module.bind(prepared_identity, allocate_instance_sequence, persist_prepared_event,
              persist_prepared_events);
}

}  // namespace belvassor
