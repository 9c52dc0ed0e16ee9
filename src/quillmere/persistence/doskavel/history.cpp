/*
 * Reads pages of retained rows and wraps prepared events as backfill records. Each record's key is
 * the row's id as text with a number from a counter shared by the whole process, and keys sort by
 * that number. Records must therefore be made in the order in which their rows were read.
 */
#include "history.hpp"

#include "records.hpp"
#include "sql.hpp"

namespace doskavel {

namespace {

long long keys_made = 0;

// Rows come in the order of their column: of numbers, or of texts in the database's own way.
Method is_before{"_SourceKey.__lt__(self, other)", [](Ref self, Ref other) -> Object {
  const Object number = other.attr_or("_number"_n, None);
  if (number.is_none()) return Ref{Py_NotImplemented};
  // With 9 read before 10, the keys sort that way, although as text "10" comes first. Equal ids
  // are not before each other, whatever their numbers.
  return to_object(!self.equals(other) && self.attr("_number"_n).less(number));
}};

Object source_key(Ref id) {
  const Object key = bound("_SourceKey"_n)(id);
  key.set_attr("_number"_n, to_object(++keys_made));
  return key;
}

}  // namespace

Object make_source_key_class() {
  return ClassBody{"_SourceKey", "A row's id as text, which sorts as the rows were read."}
      .methods(is_before)
      .make({&PyUnicode_Type});
}

Object capture_source(const char* name) {
  return import_from("quillmere.persistence.contributor_capture_sources", name);
}

Object read_page(Ref cursor, Ref dialect, std::string_view selection, const char* key, Ref after,
                 Ref limit) {
  // The first page has no lower bound, so the filter and its value are left out together.
  const bool first = after.is_none();
  const Object filter = first ? Object{""_n} : text("WHERE ", key, " > ?");
  const Object statement = text(selection, " ", filter, " ORDER BY ", key, " ASC LIMIT ?");
  const Object values = first ? make_tuple(limit) : make_tuple(after, limit);
  return execute(cursor, dialect, utf8(statement), values).call("fetchall"_n);
}

Object source_context(Ref make, const SourceColumns& source) {
  const Object& version = source.library_version;
  // A version that is None or empty becomes "unknown".
  return make({"wallet_address"_k = to_text(source.wallet_address),
               "instance_id"_k = to_text(source.instance_key),
               "library_version"_k = version.truth() ? to_text(version) : Object{"unknown"_n}});
}

Object history_record(Ref id, Ref occurred_at_utc, Ref prepared_events) {
  return backfill_record(
      {"source_sort_key"_k = source_key(id), "source_record_id"_k = id,
       "occurred_at_utc"_k = occurred_at_utc,
       "source_mutation"_k = make_closure("source_mutation(cursor: Any) -> None", [](Ref) {}),
       "prepared_events"_k = prepared_events});
}

}  // namespace doskavel
