// The column labels of the PnL matrix. The layout is the era configuration's; what is added here
// are the labels that a configured engine leaves to the catalog.

#include "catalog.hpp"

namespace gristhollow {
namespace {

// A sentinel compared by identity, so that an entry whose value is None can be told from an entry
// that lacks the key.
const Global missing{"_MISSING"};

// The type is tested first, so strip is only called on text. A name of blanks alone, such as "  ",
// counts as unusable.
bool is_usable_text(Ref value) { return is_text(value) && value.call("strip"_n).truth(); }

// Names the entry by its place in the configuration.
Object entry_error(Ref kind, Ref index, const char* fault, Ref value) {
  // Builds the exception without raising it, so that catalog_labels can attach the KeyError behind
  // it. For kind "pnl_engines", index 2 and an empty name the text reads: pnl_engines[2] engine
  // entry must have a usable name; got ''.
  return Ref{PyExc_ValueError}(text(kind, "[", index, "] engine entry ", fault, to_repr(value)));
}

// An absent key and an empty value, such as None or [], both count as undeclared and send the
// caller on to its next source of labels.
bool is_declared(Ref labels) { return !labels.is(missing.get()) && labels.truth(); }

// Each entry as `resolve(index, entry)` gives it.
template <class Resolve>
Object resolved(Ref engines, Resolve resolve) {
  Object rows = make_list();
  // None, like an empty list, stands for no engines of this kind.
  if (!engines.truth()) return rows;
  // One row is appended per entry, so the size of rows before the append is the index of the entry
  // at hand. Error messages rely on that.
  for (const Object& engine : iterate(to_list(engines)))
    append(rows, resolve(to_object(rows.size()), engine));
  return rows;
}

}  // namespace

Function<Object(Ref, Ref, Ref)> entry_value{
    "_entry_value(entry: Any, key: str, default: Any = None) -> Any",
    [](Ref entry, Ref key, Ref fallback) {
  // Configured engines may be mappings or plain objects: the same key is read as an item of the
  // one and as an attribute of the other.
  return is_mapping(entry) ? entry.item_or(key, fallback) : entry.attr_or(key, fallback);
}};

Function<Object(Ref, Ref, Ref)> require_engine_name{
    "_require_engine_name(kind: str, index: int, engine: Any) -> str",
    [](Ref kind, Ref index, Ref engine) {
  Object name = entry_value(engine, "name"_n);
  // An absent name arrives here as None, the default of entry_value, and is refused like a blank
  // one.
  if (!is_usable_text(name))
    raise_object(entry_error(kind, index, "must have a usable name; got ", name));
  return name;
}};

Function<Object(Ref, Ref, Ref, Ref)> catalog_labels{
    "_catalog_labels(kind: str, index: int, engine: Any, label_attribute: str) -> list[str]",
    [](Ref kind, Ref index, Ref engine, Ref label_attribute) {
  // Only a missing registered_name means that the engine has no catalog entry to draw on. One that
  // is present but None or blank is a mistake in the configuration and raises.
  const Object registered_name = entry_value(engine, "registered_name"_n, missing.get());
  if (registered_name.is(missing.get())) return make_list();
  if (!is_usable_text(registered_name))
    raise_object(
        entry_error(kind, index, "must have a usable registered_name; got ", registered_name));
  Object definition;
  try {
    // Called without an observer, so this lookup is not recorded.
    definition = get_engine_definition(registered_name);
  } catch (const Error&) {
    const Caught error;
    // Only an unknown name becomes a ValueError that points at the entry, with the KeyError as its
    // cause. Other failures, such as an engine module that cannot be loaded, pass through as they
    // are.
    if (!error.is(PyExc_KeyError)) error.rethrow();
    raise_from(error.value(),
               entry_error(kind, index, "has unknown registered_name ", registered_name));
  }
  const Object labels = definition.attr_or(label_attribute, None);
  return labels.truth() ? to_list(labels) : make_list();
}};

Function<Object(Ref, Ref, Ref, Ref, Ref)> declared_or_catalog_labels{
    "_declared_or_catalog_labels(kind: str, index: int, engine: Any, primary_key: str, "
    "catalog_attribute: str) -> list[str]",
    [](Ref kind, Ref index, Ref engine, Ref primary_key, Ref catalog_attribute) {
  Object labels = entry_value(engine, primary_key, missing.get());
  // The key "columns" is a second spelling for column_labels alone; breakdown_labels goes straight
  // to the catalog. An empty column_labels does not stop the search either.
  if (!is_declared(labels) && primary_key.equals("column_labels"_n))
    labels = entry_value(engine, "columns"_n, missing.get());
  if (!is_declared(labels)) labels = catalog_labels(kind, index, engine, catalog_attribute);
  // The sentinel cannot get this far: whatever is_declared turned down has been replaced by the
  // list from catalog_labels.
  return labels.truth() ? to_list(labels) : make_list();
}};

Function<Object(Ref, Ref)> compute_column_labels{
    "compute_column_labels(pnl_engines: Iterable[Any] | None, "
    "cost_engines: Iterable[Any] | None) -> list[str]\n"
    "Return the column labels of the PnL matrix for the configured engines.",
    [](Ref pnl_engines, Ref cost_engines) {
  // Not before this call: the simulator's package imports that module while it loads.
  const Object lay_out = import_from("quillmere.era_config", "compute_column_labels");
  const Object pnl = resolved(pnl_engines, [](Ref index, Ref engine) {
    const Ref kind = "pnl_engines"_n;
    const Object name = require_engine_name(kind, index, engine);
    const Object registered_name = entry_value(engine, "registered_name"_n, ""_n);
    const Object labels =
        declared_or_catalog_labels(kind, index, engine, "column_labels"_n, "column_labels"_n);
    return make_dict("name"_k = name, "registered_name"_k = registered_name,
                     "column_labels"_k = labels);
  });
  const Object cost = resolved(cost_engines, [](Ref index, Ref engine) {
    const Ref kind = "cost_engines"_n;
    // Without a breakdown the labels are not looked up at all, so an unknown registered_name
    // raises no error for such a cost engine.
    const bool breakdown = entry_value(engine, "breakdown"_n, Py_False).truth();
    const Object name = require_engine_name(kind, index, engine);
    const Object labels = breakdown
                              ? declared_or_catalog_labels(
                                    kind, index, engine, "breakdown_labels"_n, "breakdown_labels"_n)
                              : make_list();
    return make_dict("name"_k = name, "breakdown"_k = breakdown, "breakdown_labels"_k = labels);
  });
  return lay_out(pnl, cost);
}};

}  // namespace gristhollow
