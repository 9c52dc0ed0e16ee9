#include "history.hpp"

#include "records.hpp"
#include "sql.hpp"

namespace doskavel {

Object capture_source(const char* name) {
  return import_from("quillmere.persistence.contributor_capture_sources", name);
}

Object read_page(Ref cursor, Ref dialect, std::string_view selection, const char* key, Ref after,
                 Ref limit) {
  const bool first = after.is_none();
  const Object filter = first ? Object{""_n} : text("WHERE ", key, " > ?");
  const Object statement = text(selection, " ", filter, " ORDER BY ", key, " ASC LIMIT ?");
  const Object values = first ? make_tuple(limit) : make_tuple(after, limit);
  return execute(cursor, dialect, utf8(statement), values).call("fetchall"_n);
}

Object source_context(Ref make, Ref wallet_address, Ref instance_key, Ref library_version) {
  return make("wallet_address"_k = to_text(wallet_address), "instance_id"_k = to_text(instance_key),
              "library_version"_k =
                  library_version.truth() ? to_text(library_version) : Object{"unknown"_n});
}

Object history_record(Ref id, Ref occurred_at_utc, Ref prepared_events) {
  return backfill_record(
      "source_sort_key"_k = id, "source_record_id"_k = id, "occurred_at_utc"_k = occurred_at_utc,
      "source_mutation"_k = make_closure("source_mutation(cursor: Any) -> None", [](Ref) {}),
      "prepared_events"_k = prepared_events);
}

}  // namespace doskavel
