/*
 * Works through one source family batch by batch. run_batch reads the checkpoint, asks
 * load_records for what follows its key, and for each row either captures its events or records a
 * skip; both ways call _upsert_checkpoint with the cursor of the unit of work they are in. Two
 * attributes of the runner tie the steps together: _written holds the key of the last checkpoint
 * write, _reached the key that the stored checkpoint must still have for the next write to count.
 * When it has another key, _Overtaken ends the batch.
 */
#include "runner.hpp"

#include "records.hpp"
#include "sql.hpp"

#include <array>

namespace doskavel {
namespace {

Method init_runner{
    "ContributorEventBackfillRunner.__init__(self, *, repository: object, source_family: str, "
    "consent_gate: ContributorEventConsentGate, "
    "load_records: Callable[[str | None, int], Sequence[ContributorBackfillRecord]], "
    "batch_size: int = 128) -> None",
    [](Ref self, Ref repository, Ref source_family, Ref consent_gate, Ref load_records,
       Ref batch_size) {
  if (!source_family.truth()) raise(PyExc_ValueError, "source_family must not be empty");
  if (!consent_gate.isinstance(bound("ContributorEventConsentGate"_n)))
    raise(PyExc_TypeError, "consent_gate must be ContributorEventConsentGate");
  if (!is_callable(load_records)) raise(PyExc_TypeError, "load_records must be callable");
  // The exact type is asked for, since True is an int to Python and would pass as 1.
  if (!PyLong_CheckExact(batch_size.get()) || saturated(batch_size) < 1 ||
      saturated(batch_size) > 1024)
    raise(PyExc_ValueError, "batch_size must be between 1 and 1024");
  for (const Ref name : {"_run_contributor_transaction"_n, "_run_contributor_read"_n,
                         "capture_contributor_events"_n})
    if (!is_callable(repository.attr_or(name, None)))
      raise(PyExc_TypeError, "repository must be the existing Store transaction owner");

  self.set_attr("repository"_n, repository);
  self.set_attr("source_family"_n, source_family);
  self.set_attr("consent_gate"_n, consent_gate);
  self.set_attr("load_records"_n, load_records);
  self.set_attr("batch_size"_n, batch_size);
}};

// --- checkpoints and skips ----------------------------------------------------------------

Object consent_of(Ref runner) { return runner.attr("consent_gate"_n).attr("consent"_n); }

// By name, or by position where the row knows no names.
std::array<Object, 4> checkpoint_columns(Ref row) {
  // A tuple raises TypeError when asked by name. One failed lookup sends the whole row to
  // unpacking by position, so the SELECT must keep its columns in the order of this array.
  const auto named = attempt({PyExc_KeyError, PyExc_IndexError, PyExc_TypeError}, [&] {
    return std::array<Object, 4>{row.item("last_source_sort_key"_n), row.item("consent_version"_n),
                                 row.item("consent_effective_at_utc"_n), row.item("completed"_n)};
  });
  return named ? *named : unpacked<4>(row);
}

Method checkpoint{"ContributorEventBackfillRunner._checkpoint(self) -> dict[str, Any]",
                  [](Ref self) {
  const Object read = make_closure("read(cursor: Any, dialect: str) -> dict[str, Any]", self,
                                   [](Ref self, Ref cursor, Ref dialect) {
    const Object row =
        execute(cursor, dialect,
                "SELECT last_source_sort_key, consent_version, consent_effective_at_utc, completed "
                "FROM contributor_backfill_checkpoints WHERE source_family = ?",
                make_tuple(self.attr("source_family"_n)))
            .call("fetchone"_n);
    // A family with no checkpoint starts before its first row; no checkpoint is stored until a
    // record or the completion is written.
    if (row.is_none()) return make_dict("last_source_sort_key"_k = None, "completed"_k = false);
    const auto [last_key, version, effective_at_utc, completed] = checkpoint_columns(row);
    const Object consent = consent_of(self);
    // A checkpoint counts only for the consent version and effective time it was written under.
    // With another, run_batch fails here, before it loads or writes a row.
    if (!version.equals(consent.attr("consent_version"_n)) ||
        !effective_at_utc.equals(consent.attr("effective_at_utc"_n)))
      raise(PyExc_ValueError, "backfill checkpoint belongs to a different consent boundary");
    return make_dict("last_source_sort_key"_k = last_key, "completed"_k = completed.truth());
  });
  return self.attr("repository"_n).call("_run_contributor_read"_n, read);
}};

constexpr std::string_view write_checkpoint =
    "INSERT INTO contributor_backfill_checkpoints(source_family, last_source_sort_key, "
    "consent_version, consent_effective_at_utc, completed, updated_at_utc) "
    "VALUES (?, ?, ?, ?, ?, ?) ON CONFLICT(source_family) DO UPDATE SET "
    "last_source_sort_key = excluded.last_source_sort_key, "
    "consent_version = excluded.consent_version, "
    "consent_effective_at_utc = excluded.consent_effective_at_utc, "
    "completed = excluded.completed, updated_at_utc = excluded.updated_at_utc";
// Belongs to the DO UPDATE part, so a first insert is not held up by it. A stored null key
// compares as the empty text, the form that Progress::note gives to None.
constexpr std::string_view over_the_reached_one =
    " WHERE COALESCE(CAST(contributor_backfill_checkpoints.last_source_sort_key AS TEXT), '') = ?";

// Several processes may replay a family. So a batch writes only over the checkpoint that it has
// last reached itself, which needs no order of keys: that is the database's own. A cursor that
// could not tell whether it has written is not asked.
Method upsert_checkpoint{
    "ContributorEventBackfillRunner._upsert_checkpoint(self, cursor: Any, *, dialect: str, "
    "last_key: str | None, completed: bool) -> None",
    [](Ref self, Ref cursor, Ref dialect, Ref last_key, Ref completed) {
  const Object consent = consent_of(self);
  // In the order of the six placeholders; the reached key, when used, comes last as the seventh.
  const Object values =
      make_list({self.attr("source_family"_n), last_key, consent.attr("consent_version"_n),
                 consent.attr("effective_at_utc"_n), to_int(completed), bound("_utc_now"_n)()});
  const Object reached = self.attr_or("_reached"_n, None);
  // Outside a batch _reached is None and the write is unconditional.
  const bool in_turn = !reached.is_none() && PyLong_Check(cursor.attr_or("rowcount"_n, None).get());
  if (in_turn) append(values, reached);
  const Object statement = text(write_checkpoint, in_turn ? over_the_reached_one : "");
  const Object result = execute(cursor, dialect, utf8(statement), to_tuple(values));
  if (!in_turn) return;
  // With key a reached, and b stored meanwhile by another process, the condition fails, no row
  // changes and the count is 0. Other values, such as the -1 of a driver that has no count, are
  // not taken for a lost race.
  if (result.attr_or("rowcount"_n, None).equals(to_object(0)))
    raise_object(bound("_Overtaken"_n)());
  // Not yet _reached: if the unit of work is undone and tried again, the second try must still
  // compare with the old key.
  self.set_attr("_written"_n, last_key);
}};

Method record_skip{
    "ContributorEventBackfillRunner._record_skip(self, record: ContributorBackfillRecord, "
    "reason: str) -> None",
    [](Ref self, Ref record, Ref reason) {
  const Object skip = make_closure("skip(cursor: Any, dialect: str) -> None", self, record, reason,
                                   [](Ref self, Ref record, Ref reason, Ref cursor, Ref dialect) {
    execute(cursor, dialect,
            "INSERT INTO contributor_backfill_skips(source_family, source_record_id, reason_code, "
            "observed_at_utc) VALUES (?, ?, ?, ?) "
            "ON CONFLICT(source_family, source_record_id) DO UPDATE SET "
            "reason_code = excluded.reason_code, observed_at_utc = excluded.observed_at_utc",
            make_tuple({self.attr("source_family"_n), record.attr("source_record_id"_n), reason,
                        bound("_utc_now"_n)()}));
    // In the same unit of work as the skip, so that neither is stored without the other.
    self.call("_upsert_checkpoint"_n, cursor, "dialect"_k = dialect,
              "last_key"_k = record.attr("source_sort_key"_n), "completed"_k = false);
  });
  self.attr("repository"_n).call("_run_contributor_transaction"_n, skip);
}};

Method mark_complete{
    "ContributorEventBackfillRunner._mark_complete(self, last_key: str | None) -> None",
    [](Ref self, Ref last_key) {
  // The condition on the reached key holds here too, so a family that another process has moved on
  // is not marked complete from this batch's view.
  const Object complete =
      make_closure("complete(cursor: Any, dialect: str) -> None", self, last_key,
                   [](Ref self, Ref last_key, Ref cursor, Ref dialect) {
    self.call("_upsert_checkpoint"_n, cursor, "dialect"_k = dialect, "last_key"_k = last_key,
              "completed"_k = true);
  });
  self.attr("repository"_n).call("_run_contributor_transaction"_n, complete);
}};

// --- a batch ------------------------------------------------------------------------------

// The mutation runs on the writer's thread, where nothing of the repository but its dialect may be
// used, and may still wait there when an interrupt has ended its batch.
Method capture_and_checkpoint{
    "ContributorEventBackfillRunner._capture_and_checkpoint(self, "
    "record: ContributorBackfillRecord) -> None",
    [](Ref self, Ref record) {
  // Taken now, before the mutation is handed over, because _reached goes back to None when the
  // batch ends.
  const Object reached = self.attr_or("_reached"_n, None);
  const Object mutation = make_closure("source_mutation(cursor: Any) -> Any", self, record, reached,
                                       [](Ref self, Ref record, Ref reached, Ref cursor) {
    // The mutation goes first: if it raises, no checkpoint claims the record.
    const Object result = record.call("source_mutation"_n, cursor);
    const Object dialect = self.attr("repository"_n).attr("dialect"_n);
    // Should the batch be over by now, _reached would be None and the write below unconditional;
    // the kept key makes it compare as before.
    self.set_attr("_reached"_n, reached);
    self.call("_upsert_checkpoint"_n, cursor, "dialect"_k = dialect,
              "last_key"_k = record.attr("source_sort_key"_n), "completed"_k = false);
    return result;
  });
  self.attr("repository"_n)
      .call("capture_contributor_events"_n, "source_mutation"_k = mutation,
            "prepared_events"_k = record.attr("prepared_events"_n));
}};

// The types of all records are checked before any key is read, and both before the batch writes
// anything. Equal neighbours fail as well as descending ones: a, b, b is refused at the second b.
void require_ascending_records(Ref records) {
  const Object type = backfill_record.type();
  for (const Object& record : iterate(records))
    if (!record.isinstance(type))
      raise(PyExc_TypeError, "load_records must return ContributorBackfillRecord values");

  Object former;
  for (const Object& record : iterate(records)) {
    const Object key = record.attr("source_sort_key"_n);
    if (former && !former.less(key))
      raise(PyExc_ValueError, "backfill source records must be strictly sorted and unique");
    former = key;
  }
}

// Notes which key the batch has reached, as long as it runs: that of the checkpoint which it has
// found or written. Only after each record, since a repository may try to write one twice.
class Progress {
 public:
  Progress(Ref runner, Ref key) : runner_(runner) {
    runner.set_attr("_written"_n, key);
    note();
  }
  // Runs on every way out of run_batch once the records are accepted, exceptions included, so a
  // later write does not compare with the key of an ended batch.
  ~Progress() {
    finally([this] { runner_.set_attr("_reached"_n, None); });
  }
  Progress(const Progress&) = delete;
  Progress& operator=(const Progress&) = delete;

  void note() {
    const Object key = runner_.attr("_written"_n);
    runner_.set_attr("_reached"_n, key.is_none() ? Object{""_n} : to_text(key));
  }

 private:
  Ref runner_;
};

Method run_batch{"ContributorEventBackfillRunner.run_batch(self) -> ContributorBackfillBatchResult",
                 [](Ref self) {
  const Object checkpoint = self.call("_checkpoint"_n);
  Object last_key = checkpoint.item("last_source_sort_key"_n);
  if (checkpoint.item("completed"_n).truth()) return batch_result(0, 0, true, last_key);
  const Object gate = self.attr("consent_gate"_n);
  if (!gate.call("upload_enabled"_n).truth()) return batch_result(0, 0, false, last_key);

  const Object batch_size = self.attr("batch_size"_n);
  // A tuple, since the records are walked three times and counted; an iterator would be empty
  // after the first.
  const Object records = to_tuple(self.call("load_records"_n, last_key, batch_size));
  require_ascending_records(records);
  Progress progress{self, last_key};
  int captured = 0;
  int skipped = 0;
  // Holds true or false at a normal end and nothing after _Overtaken. If the third of five records
  // is overtaken, the result has the two done before it, the second's key and completed false.
  const auto complete = attempt({bound("_Overtaken"_n).get()}, [&] {
    for (const Object& record : iterate(records)) {
      const Object refusal = gate.call("backfill_eligibility"_n,
                                       "occurred_at_utc"_k = record.attr("occurred_at_utc"_n));
      if (refusal.is_none()) {
        self.call("_capture_and_checkpoint"_n, record);
        ++captured;
      } else {
        self.call("_record_skip"_n, record, refusal);
        ++skipped;
      }
      last_key = record.attr("source_sort_key"_n);
      progress.note();
    }
    // A page that is not full is the last. With a batch size of 128, 100 records complete the
    // family; exactly 128 do not, and the next batch, if it finds none, marks it complete under
    // the unchanged key.
    const bool is_last = records.size() < to_integer(batch_size);
    if (is_last) self.call("_mark_complete"_n, last_key);
    return is_last;
  });
  // Overtaken, it leaves the rest to the next one, which begins where the other process is.
  return batch_result(captured, skipped, complete.value_or(false), last_key);
}};

}  // namespace

Object make_runner_class() {
  return ClassBody{"ContributorEventBackfillRunner",
                   "Replays one source family, resuming from its durable checkpoint."}
      .methods(init_runner, run_batch, capture_and_checkpoint, checkpoint, record_skip,
               mark_complete, upsert_checkpoint)
      .make();
}

}  // namespace doskavel
