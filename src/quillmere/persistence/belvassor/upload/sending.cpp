// An attempt is marked before its request goes out, and finished with what became of it: the
// service's word for each event, no answer at all, or quarantine.

#include "capture/capture.hpp"
#include "upload/parts.hpp"
#include "values.hpp"

namespace belvassor {
namespace {

// Brackets the request to the service with two transactions: one moves the attempt from prepared
// to sending, the other stores the outcome. Each checks the batch's lease before it writes, so an
// uploader that has lost it changes nothing. For the outcome, finish_attempt picks one of three
// functions; these rewrite the outbox rows through change_event and return the state with which
// the attempt itself is then closed.
const Statement mark_sending{
    "UPDATE contributor_upload_attempts SET state = 'sending', compressed_bytes = ?, "
    "attempt_count = attempt_count + 1, updated_at_utc = ? WHERE attempt_id = ? "
    "AND state = 'prepared' AND lease_owner_id = ? AND lease_epoch = ?"};

Function mark_upload_attempt_sending{
    "mark_upload_attempt_sending(*, repository: object, batch: ContributorUploadBatch, "
    "compressed_bytes: int, now_utc: str) -> None",
    [](Ref repository, Ref batch, Ref compressed_bytes, Ref now_utc) {
  require_repository(repository);
  if (!is_exact_integer(compressed_bytes, 1))
    raise(PyExc_ValueError, "compressed_bytes must be positive");
  const Object now = canonical_utc(now_utc, "now_utc"_n);
  in_transaction(repository, batch, compressed_bytes, now,
                 [](Ref batch, Ref compressed_bytes, Ref now, Ref cursor, Ref dialect) {
    // Has to come first: it locks the lease row, so that the epoch cannot change between this
    // check and the update.
    require_upload_batch_lease(cursor, dialect, batch, now);
    // The attempt must still be prepared. A second call for one that is already sending matches no
    // row and raises, and attempt_count is not raised twice.
    Sql{cursor, dialect}.change_one("upload attempt is not in prepared state", mark_sending,
                                    {compressed_bytes, now, batch.attr("attempt_id"_n),
                                     batch.attr("lease_owner_id"_n), batch.attr("lease_epoch"_n)});
  });
}};

// --- the service's words ----------------------------------------------------------------

// The service holds the event for good. Whether it accepts it is learnt later.
bool is_durable(Ref word) {
  // A rejection counts as well: the service has the event, so it is to be asked about and not sent
  // again.
  return is_text(word, "publish_pending") || is_text(word, "durably_queued") ||
         is_text(word, "durably_rejected");
}

// The count must agree because answer_events matches words to events by position alone. An unknown
// word is refused here, as further on everything that is not durable would be taken for
// "retryable".
void check_words(Ref words, Ref events) {
  if (words.size() != events.size())
    raise(PyExc_ValueError, "upload response item count differs from request");
  for (const Object& word : iterate(words))
    if (!is_durable(word) && !is_text(word, "retryable"))
      raise(PyExc_ValueError, "upload response contains unsupported state");
}

// --- what becomes of the events, and of their attempt -----------------------------------

struct Finish {
  Object batch;
  Object words;  // None when no answer came
  Object now;
  // May be None; then the events and the attempt are stored without a time for the next try.
  Object retry_at;
  Object error_code;
  // Goes before the words: when set, they are not looked at.
  bool quarantine;

  // Shows every object held here; the flag is none. A new Object field has to be added to this
  // list.
  void visit(Visit show, void* context) const {
    for (const Ref held : {batch, words, now, retry_at, error_code}) show(held, context);
  }
};

const Statement close_attempt{
    "UPDATE contributor_upload_attempts SET state = ?, updated_at_utc = ?, next_retry_at_utc = ?, "
    "last_error_code = ? WHERE attempt_id = ? AND lease_owner_id = ? AND lease_epoch = ?"};

// An event that has been delivered and captured again since then has another number.
template <class... V>
void change_event(const Sql& sql, Ref event, std::string_view changes, V&&... values) {
  // The changes are SQL text whose placeholders are filled by the values, in order. Their number
  // comes before the event's id, so the parts must be added in this sequence.
  Query query{"UPDATE contributor_event_outbox SET "};
  query.add(changes, std::forward<V>(values)...);
  query.add(" WHERE event_id = ?", event.attr("event_id"_n));
  // Say the batch holds the event as number 7 and it has since been captured again as 12: a row
  // with another number exists, and the outbox entry, which now belongs to 12, is left alone. An
  // event without an integer number is matched by its id alone.
  if (const Object number = event.attr_or("instance_sequence"_n, None); is_integer(number))
    query.add(
        " AND NOT EXISTS (SELECT 1 FROM contributor_events AS events WHERE "
        "events.event_id = contributor_event_outbox.event_id AND events.instance_sequence <> ?)",
        number);
  // Not change_one, because an event passed over for its new number is no error.
  sql.execute(query);
}

// Each of these returns the attempt's new state.

const char* quarantine_events(const Sql& sql, const Finish& finish, Ref events) {
  // The error code is stored twice, as the reason for the quarantine and as the last error. The
  // retry time is not written to these rows.
  for (const Object& event : iterate(events))
    change_event(sql, event,
                 "state = 'quarantined', lease_owner_id = NULL, lease_expires_at_utc = NULL, "
                 "quarantine_code = ?, last_error_code = ?",
                 finish.error_code, finish.error_code);
  return "quarantined";
}

// Used when no answer came, so nothing is known of single events: the whole batch goes back to
// pending, free of its lease and with one common retry time.
const char* retry_events(const Sql& sql, const Finish& finish, Ref events) {
  for (const Object& event : iterate(events))
    change_event(sql, event,
                 "state = 'pending', lease_owner_id = NULL, lease_expires_at_utc = NULL, "
                 "next_attempt_at_utc = ?, last_error_code = ?",
                 finish.retry_at, finish.error_code);
  return "retryable";
}

// For the words ("publish_pending", "retryable"), the first event waits for its resolution and can
// be polled from now on, while the second is pending again until retry_at. The attempt becomes
// "status_polling", since one durable event is enough for that; without one it stays "retryable".
const char* answer_events(const Sql& sql, const Finish& finish, Ref events) {
  const char* state = "retryable";
  Py_ssize_t index = 0;
  for (const Object& event : iterate(events)) {
    // The index moves along with the events. check_words has made sure that there is a word for
    // each.
    const bool durable = is_durable(finish.words.item(index++));
    if (durable) state = "status_polling";
    change_event(sql, event,
                 "state = ?, lease_owner_id = NULL, lease_expires_at_utc = NULL, "
                 "next_attempt_at_utc = ?, next_status_poll_at_utc = ?, last_error_code = ?",
                 durable ? "queued_waiting_resolution" : "pending",
                 durable ? Ref{None} : Ref{finish.retry_at}, durable ? Ref{finish.now} : Ref{None},
                 finish.error_code);
  }
  return state;
}

void finish_attempt(const Sql& sql, const Finish& finish) {
  const Ref batch = finish.batch;
  const Object events = batch.attr("events"_n);
  // Kept as a string_view so that the comparison with "status_polling" below compares the
  // characters; with a const char* it would compare addresses.
  const std::string_view state = finish.quarantine        ? quarantine_events(sql, finish, events)
                                 : finish.words.is_none() ? retry_events(sql, finish, events)
                                                          : answer_events(sql, finish, events);
  // The attempt's next time is now when it is to be polled, and retry_at otherwise. When no row
  // matches the owner and epoch, this raises inside the transaction in which the events were
  // changed, so they are not left changed on their own.
  sql.change_one("upload attempt changed or its lease epoch was fenced", close_attempt,
                 {state, finish.now, state == "status_polling" ? finish.now : finish.retry_at,
                  finish.error_code, batch.attr("attempt_id"_n), batch.attr("lease_owner_id"_n),
                  batch.attr("lease_epoch"_n)});
}

Function finish_upload_attempt{
    "finish_upload_attempt(*, repository: object, batch: ContributorUploadBatch, "
    "item_statuses: Sequence[str] | None, now_utc: str, retry_at_utc: str | None = None, "
    "error_code: str | None = None, quarantine: bool = False) -> None\n"
    "Record the service's answer, one word for each event; None when the request failed.",
    [](Ref repository, Ref batch, Ref item_statuses, Ref now_utc, Ref retry_at_utc, Ref error_code,
       bool quarantine) {
  require_repository(repository);
  const Object now = canonical_utc(now_utc, "now_utc"_n);
  const Object retry_at = optional_utc(retry_at_utc, "retry_at_utc"_n);
  // Copied into a tuple once, so that the check and the later lookup by position see the same
  // words, whatever the caller does with its sequence.
  const Object words = item_statuses.is_none() ? Object{None} : to_tuple(item_statuses);
  // Done before the transaction begins: a malformed answer raises without having touched the
  // attempt, which stays as it was.
  if (!words.is_none()) check_words(words, batch.attr("events"_n));
  in_transaction(repository, Finish{batch, words, now, retry_at, error_code, quarantine},
                 [](const Finish& finish, Ref cursor, Ref dialect) {
    require_upload_batch_lease(cursor, dialect, finish.batch, finish.now);
    finish_attempt({cursor, dialect}, finish);
  });
}};

}  // namespace

void bind_sending(Module& module) {
  module.bind(mark_upload_attempt_sending, finish_upload_attempt);
}

}  // namespace belvassor
