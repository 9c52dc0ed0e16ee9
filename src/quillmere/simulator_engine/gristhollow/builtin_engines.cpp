// The engines that come with the package: their modules, and the order in which they are listed.

#include "catalog.hpp"

namespace gristhollow {
namespace {

const Global builtins_imported{"_BUILTINS_IMPORTED"};

// Imported in this order. The names in bind_builtin_order are those of the engines, which can
// differ from the module names.
constexpr const char* modules[] = {
    "quillmere.simulator_engine.pnl_engines.factor_decomposition",
    "quillmere.simulator_engine.pnl_engines.liquidity_weighted_gross",
    "quillmere.simulator_engine.pnl_engines.liquidity_weighted_idio",
    "quillmere.simulator_engine.pnl_engines.option_perp",
    "quillmere.simulator_engine.cost_engines.fee_rate",
    "quillmere.simulator_engine.cost_engines.trading_cost"};

}  // namespace

Function<void()> import_builtin_engine_modules{"_import_builtin_engine_modules() -> None", [] {
  if (builtins_imported.get().truth()) return;
  for (const char* module : modules) import_module(module);
  // Set only after the last import, so a failure leaves it false and the next call goes through
  // the list again.
  builtins_imported.set(true);
}};

void bind_builtin_order(Module& module) {
  const Object order =
      make_tuple("factor_decomposition", "liquidity_weighted_pnl_gross",
                 "liquidity_weighted_pnl_idio", "derive_option_perp", "fee_rate", "trading_cost");
  const Object positions = make_dict();
  // The size is taken before the name is added, so positions count from 0: "factor_decomposition"
  // gets 0 and "trading_cost" gets 5.
  for (const Object& name : iterate(order)) positions.set_item(name, positions.size());
  module.set("_BUILTIN_ENGINE_ORDER", order);
  module.set("_BUILTIN_ORDER_INDEX", positions);
}

void bind_builtin_modules(Module& module) {
  const Object paths = make_list();
  for (const char* path : modules) append(paths, path);
  module.set("_BUILTIN_ENGINE_MODULES", to_tuple(paths));
  // The flag must exist before import_builtin_engine_modules is called, since that function reads
  // it first.
  module.set("_BUILTINS_IMPORTED", false);
  module.bind(import_builtin_engine_modules);
}

}  // namespace gristhollow
