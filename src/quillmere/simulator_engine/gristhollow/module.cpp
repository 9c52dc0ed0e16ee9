// The module's names, in the order in which they are bound.

#include "catalog.hpp"

using namespace gristhollow;

// Whether the module that holds this engine class is still the one that registered it.
static bool is_loaded(Ref engine_class) {
  const Object modules = import_from("sys", "modules");
  const Object module = modules.item_or(engine_class.attr("__module__"_n), None);
  return module.attr_or(engine_class.attr("__name__"_n), None).is(engine_class);
}

// An engine registers once, when its module loads. What it registered is kept for the case that
// this module alone has to load anew, as after an import that was broken off.
static Object make_catalog() {
  static PyObject* latest = nullptr;
  const Object made = Ref{&PyODict_Type}();
  if (latest != nullptr)
    for (const auto [name, definition] : entries(latest))
      if (is_loaded(definition.attr("factory"_n)))
        made.set_item(name,
                      engine_definition.type().apply(make_tuple(), definition.attr("__dict__"_n)));
  latest = Object{made}.release();
  return made;
}

HOST_MODULE(gristhollow, "The catalog of the simulator's PnL and cost engines.") {
  module.imports_from("types", "MappingProxyType");
  for (const char* name : {"Any", "Callable", "Iterable", "Iterator", "Mapping", "TypeVar"})
    module.imports_from("typing", name);

  module.bind(telemetry_unavailable, flush_surface_observer, record_surface_observation);
  module.set("_flush_surface_observer_sync", bound("flush_surface_observer_sync"_n));
  module.set("_record_surface_observation", bound("record_surface_observation"_n));
  module.set("_GRISTHOLLOW_SURFACE", "src/simulator_engine/gristhollow");
  module.set("_ENGINE_TYPES", make_tuple("pnl", "cost"));
  module.set("_EngineClass", evaluate("TypeVar('_EngineClass', bound=type)"));

  module.bind(engine_definition, normalize_for_json);
  module.set("_GRISTHOLLOW_BY_NAME", make_catalog());
  bind_builtin_order(module);
  // Both defaults of the next function are this one view, whose name the module does not keep.
  module.set("_NO_OPTIONS", evaluate("MappingProxyType({})"));
  module.bind(register_engine);
  checked(PyDict_DelItemString(module_names, "_NO_OPTIONS"));
  module.bind(list_engines, iterate_engines, find_engine, get_engine_definition, lookup_shape_tags,
              record_observation);
  module.set("_MISSING", Ref{&PyBaseObject_Type}());
  module.bind(entry_value, require_engine_name, catalog_labels, declared_or_catalog_labels,
              compute_column_labels, validate_registry_parity);
  bind_builtin_modules(module);
  // Last: the engines find this module half loaded, with all that they need to register.
  import_builtin_engine_modules();
}
