// How an engine class gets into the catalog and into the registry of its kind.

#include "catalog.hpp"

namespace gristhollow {
namespace {

// What the two kinds of engines differ in.
struct EngineKind {
  // The four functions are held as names and imported in register_class, when an engine registers,
  // not while this module loads.
  const char* contract_module;
  const char* check_contract;
  const char* registry_module;
  const char* register_instance;
};

constexpr EngineKind pnl{"quillmere.simulator_engine.pnl_engines.base",
                         "validate_pnl_engine_contract",
                         "quillmere.simulator_engine.pnl_engines.registry", "register_pnl_engine"};
constexpr EngineKind cost{
    "quillmere.simulator_engine.cost_engines.base", "validate_cost_engine_contract",
    "quillmere.simulator_engine.cost_engines.registry", "register_cost_engine"};

// What the decorator must remember between the call of register_engine and the moment it receives
// the class.
struct Registration {
  Object registered_name;
  Object display_label;
  Object engine_type;
  Object default_params;
  Object required_liquidity_features;
  Object warmup_metadata;

  void visit(Visit show, void* context) const {
    // Has to list every object held above; a field added to the struct must be added here too, or
    // it is not shown.
    for (const Ref held : {registered_name, display_label, engine_type, default_params,
                           required_liquidity_features, warmup_metadata})
      show(held, context);
  }
};

void register_class(const Registration& given, Ref engine_class) {
  const Object& registered_name = given.registered_name;
  // Refused before the class is instantiated, so a second registration under a name leaves the
  // catalog and the registry as they were.
  if (catalog.get().contains(registered_name))
    raise(PyExc_ValueError, "EngineDefinition '", registered_name, "' is already registered");
  // The class must be callable without arguments. This one instance goes through the contract
  // check and into the registry, while the catalog keeps the class as the factory.
  const Object instance = engine_class();
  // An engine without a name gets an empty one, which EngineDefinition does not accept.
  const Object name = instance.attr_or("name"_n, ""_n);

  const bool is_pnl = given.engine_type.equals("pnl"_n);
  const EngineKind& kind = is_pnl ? pnl : cost;
  // Both imports come before either function is called, so a failed import cannot leave an engine
  // half registered.
  const Object check_contract = import_from(kind.contract_module, kind.check_contract);
  const Object register_instance = import_from(kind.registry_module, kind.register_instance);
  // Must precede register_instance, so that an engine whose check raises gets into neither the
  // registry nor the catalog.
  check_contract(registered_name, instance);
  const Object none = make_tuple();
  // The labels are read from the class, not from the arguments of register_engine, and only the
  // attribute that suits the kind is looked at.
  const Object labels =
      to_tuple(engine_class.attr_or(is_pnl ? "column_labels"_n : "breakdown_labels"_n, none));
  register_instance(registered_name, instance);

  // If the caller left the options out, this is the read-only view that serves as the default for
  // all registrations; the definition gets a dict instead.
  const Object default_params = to_dict(given.default_params);
  const Object liquidity_features = to_tuple(given.required_liquidity_features);
  const Object warmup_metadata = to_dict(given.warmup_metadata);
  const Object definition = engine_definition(
      "registered_name"_k = registered_name, "name"_k = name,
      "display_label"_k = given.display_label, "engine_type"_k = given.engine_type,
      "factory"_k = engine_class, "default_params"_k = default_params,
      "required_liquidity_features"_k = liquidity_features,
      "column_labels"_k = is_pnl ? labels : none, "breakdown_labels"_k = is_pnl ? none : labels,
      "warmup_metadata"_k = warmup_metadata);
  // Comes last: a name is in the catalog only once its definition has passed the checks of
  // EngineDefinition.
  catalog.get().set_item(registered_name, definition);
}

}  // namespace

Function<Object(Ref, Ref, Ref, Ref, Ref, Ref)> register_engine{
    "register_engine(*, registered_name: str, display_label: str, engine_type: str, "
    "default_params: Mapping[str, Any] = _NO_OPTIONS, "
    "required_liquidity_features: tuple[str, ...] = (), "
    "warmup_metadata: Mapping[str, Any] = _NO_OPTIONS) "
    "-> Callable[[_EngineClass], _EngineClass]\n"
    "Return the decorator that registers an engine class; its labels are the class's own.",
    [](Ref registered_name, Ref display_label, Ref engine_type, Ref default_params,
       Ref required_liquidity_features, Ref warmup_metadata) {
  // These three checks run when the decorator is made, before it is given a class, so a wrong
  // argument raises without an engine being created.
  if (!engine_types.get().contains(engine_type))
    raise(PyExc_ValueError,
          {"engine_type must be one of ", to_repr(engine_types), "; got ", to_repr(engine_type)});
  if (!registered_name.truth())
    raise(PyExc_ValueError, "registered_name must be a non-empty string");
  if (!display_label.truth()) raise(PyExc_ValueError, "display_label must be a non-empty string");
  const Registration given{
      registered_name, display_label, engine_type, default_params, required_liquidity_features,
      warmup_metadata};
  // Nothing is registered yet; that happens when the returned decorator is called with the class.
  return make_closure(
      "register_engine.<locals>.decorator(engine_class: _EngineClass) -> _EngineClass", given,
      [](const Registration& given, Ref engine_class) -> Object {
    register_class(given, engine_class);
    // The same class goes back, so the decorated name still refers to it. The check in module.cpp
    // whether an engine is still loaded compares exactly this identity.
    return engine_class;
  });
}};

}  // namespace gristhollow
