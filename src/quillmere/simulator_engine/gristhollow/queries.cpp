// Listing the catalog and looking engines up.

#include "catalog.hpp"

#include <algorithm>

namespace gristhollow {
namespace {

const Global builtin_order{"_BUILTIN_ENGINE_ORDER"};
const Global builtin_positions{"_BUILTIN_ORDER_INDEX"};
const Global flush_hook{"_flush_surface_observer_sync"};

}  // namespace

// Sorts a list made from the names, so the argument keeps its order and a set gives the same
// message on each run. A mapping such as the catalog contributes its keys.
Object show_sorted(Ref names) {
  const Object sorted = to_list(names);
  checked(PyList_Sort(sorted.get()));
  return to_repr(sorted);
}

// Built-in engines in their fixed order, whenever they registered; then all others.
Function<Object()> list_engines{
    "gristhollow() -> tuple[EngineDefinition, ...]\n"
    "Return the registered engine definitions in declaration order.",
    [] {
  // Has to come before the catalog is read, since the built-in engines enter it by being loaded.
  import_builtin_engine_modules();
  // One position shared by all engines that are not built in. With built-in positions 0 to 2 it is
  // 3, which puts them behind the last built-in.
  const Object behind_builtins = to_object(builtin_order.get().size());
  std::vector<std::pair<long long, Object>> placed;
  for (const auto [name, definition] : entries(catalog)) {
    const Object position = builtin_positions.get().item_or(name, behind_builtins);
    placed.emplace_back(to_integer(position), definition);
  }
  // The sort must be stable, because the engines that share the last position are to keep their
  // order of registration. Positions 3 (x), 1 (b), 3 (y), 0 (a) come out as a, b, x, y.
  std::ranges::stable_sort(placed, {}, [](const auto& entry) { return entry.first; });
  std::vector<Object> definitions;
  for (auto& [position, definition] : placed) definitions.push_back(std::move(definition));
  return to_tuple(to_object(definitions));
}};

Function<Object(Ref)> iterate_engines{
    "iter_gristhollow(*, engine_type: str | None = None) -> Iterator[EngineDefinition]\n"
    "Iterate over the engine definitions, of one type if it is given.",
    [](Ref engine_type) {
  if (engine_type.is_none()) return Object::take(PyObject_GetIter(list_engines().get()));
  // Checked during the call, so a wrong type raises at once and not when the caller takes the
  // first element.
  if (!engine_types.get().contains(engine_type))
    raise(PyExc_ValueError, {"engine_type must be one of ", to_repr(engine_types), " or None; got ",
                             to_repr(engine_type)});
  // The filter calls this after iterate_engines has returned, so the closure has to hold the
  // engine type itself.
  const Object is_wanted =
      make_closure("iter_gristhollow.<locals>.is_wanted(definition: EngineDefinition) -> bool",
                   engine_type, [](Ref engine_type, Ref definition) {
    return definition.attr("engine_type"_n).equals(engine_type);
  });
  // The tuple from list_engines is fixed at this point: engines registered during the iteration do
  // not appear in it.
  return Ref{&PyFilter_Type}(is_wanted, list_engines());
}};

Function<Object(Ref)> find_engine{
    "_get_engine_definition_impl(registered_name: str) -> EngineDefinition",
    [](Ref registered_name) {
  import_builtin_engine_modules();
  try {
    return catalog.get().item(registered_name);
  } catch (const Error&) {
    const Caught error;
    // Only a missing name is reworded. An unhashable name, for instance, raises a TypeError that
    // goes on unchanged.
    if (!error.is(PyExc_KeyError)) error.rethrow();
    const Object message = text({"unknown_engine: ", to_repr(registered_name),
                                 "; available registered names: ", show_sorted(catalog)});
    raise_from(error.value(), Ref{PyExc_KeyError}(message));
  }
}};

Function<Object(Ref, Ref)> get_engine_definition{
    "get_engine_definition(registered_name: str, telemetry_observer: Any = None) "
    "-> EngineDefinition\n"
    "Return the engine definition registered under a name.",
    [](Ref registered_name, Ref observer) {
  // Without an observer no tags are built and neither hook is called.
  if (observer.is_none()) return find_engine(registered_name);
  const auto record = [observer](const char* behaviour, double value, Ref tags) {
    record_observation({observer, behaviour, value, tags});
  };
  Object tags = lookup_shape_tags(registered_name);
  // Recorded outside run_both: if the hook refuses the observer here, the error leaves at once,
  // and neither the lookup nor the flush takes place.
  record("entry", 1.0, tags);
  // The hook may have kept the dict it was given, so the rest of the call goes on with another
  // one.
  tags = to_dict(tags);

  Object found;
  const auto look_up = [&] {
    try {
      found = find_engine(registered_name);
      tags = lookup_shape_tags(registered_name, "result"_k = found, "status"_k = "resolved");
      record("decision", 2.0, tags);
    } catch (const Error&) {
      const Caught error;
      // Exceptions outside Exception, such as KeyboardInterrupt, are passed on without a decision.
      // The tags then remain those of the entry.
      if (!error.is(PyExc_Exception)) error.rethrow();
      tags = lookup_shape_tags(registered_name, "status"_k = "error", "error"_k = error.value());
      record("decision", 2.0, tags);
      error.rethrow();
    }
  };
  run_both(look_up, [&] {
    // Reports whatever tags look_up left behind, those of the result or those of the error. The
    // flush follows, so that the exit is included.
    record("exit", 3.0, tags);
    flush_hook(observer);
  });
  return found;
}};

}  // namespace gristhollow
