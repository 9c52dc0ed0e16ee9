// Whether the catalog and the two engine registries hold the same engines.

#include "catalog.hpp"

namespace gristhollow {
namespace {

// Collects the registered names of one engine type as a set, ready for the comparisons in
// refuse_surplus.
Object catalogued_names(Ref definitions, Ref engine_type) {
  Object names = make_set();
  for (const Object& definition : iterate(definitions))
    if (definition.attr("engine_type"_n).equals(engine_type))
      insert(names, definition.attr("registered_name"_n));
  return names;
}

// Looks in one direction only, which is why each pair of sets is passed twice, in both orders.
// With names {a, b} and others {b} the message ends in ['a']; a name that only others holds goes
// unnoticed.
void refuse_surplus(const char* message, Ref names, Ref others) {
  const Object surplus = minus(names, others);
  if (surplus.truth()) raise(PyExc_ValueError, message, show_sorted(surplus));
}

}  // namespace

Function<void(Ref, Ref)> validate_registry_parity{
    "validate_engine_registry_parity(*, pnl_registry: Mapping[str, Any] | None = None, "
    "cost_registry: Mapping[str, Any] | None = None) -> None\n"
    "Raise ValueError when registries drift from the engine definitions.",
    [](Ref pnl_registry, Ref cost_registry) {
  // The real registry is imported only if the caller gave none. An empty mapping is not None, so
  // it is compared as given.
  const Object pnl_given =
      pnl_registry.is_none()
          ? import_from("quillmere.simulator_engine.pnl_engines.registry", "PNL_ENGINE_REGISTRY")
          : Object{pnl_registry};
  const Object cost_given =
      cost_registry.is_none()
          ? import_from("quillmere.simulator_engine.cost_engines.registry", "COST_ENGINE_REGISTRY")
          : Object{cost_registry};
  const Object definitions = list_engines();  // first, since it may load engines that register
  const Object pnl = catalogued_names(definitions, "pnl"_n);
  const Object cost = catalogued_names(definitions, "cost"_n);
  // A set made from a mapping holds its keys. It is taken after list_engines, so that engines
  // registered by that call are in it.
  const Object pnl_registered = Object::take(PySet_New(pnl_given.get()));
  const Object cost_registered = Object::take(PySet_New(cost_given.get()));

  // The first difference raises and hides those after it. Entries without a definition are
  // reported before definitions without an entry.
  refuse_surplus(
      "PNL_ENGINE_REGISTRY contains entries that have no EngineDefinition: ", pnl_registered, pnl);
  refuse_surplus("COST_ENGINE_REGISTRY contains entries that have no EngineDefinition: ",
                 cost_registered, cost);
  refuse_surplus(
      "gristhollow declares PNL engines that are not registered in PNL_ENGINE_REGISTRY: ", pnl,
      pnl_registered);
  refuse_surplus(
      "gristhollow declares cost engines that are not registered in COST_ENGINE_REGISTRY: ", cost,
      cost_registered);
}};

}  // namespace gristhollow
