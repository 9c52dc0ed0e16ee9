#include "repair/gates.hpp"

#include "graph.hpp"

using namespace host;
using graph_data::is_map;

namespace genetic {

Function<Object(Ref)> context_thresholds{"_context_thresholds(ctx)", [](Ref context) {
  const Object thresholds = make_dict();
  const auto merge = [&](Ref more) {
    if (is_map(more) && more.size() > 0) thresholds.call("update"_n, more);
  };
  merge(context.attr_or("thresholds"_n, None));
  merge(context.attr_or("_thresholds"_n, None));
  const Object provider = context.attr_or("_search_context_thresholds"_n, None);
  if (is_callable(provider))
    merge(attempt({PyExc_Exception}, [&] { return provider(); }).value_or(None));

  Object era = context.attr_or("era_config"_n, None);
  if (era.is_none()) era = context.attr_or("_era_config"_n, None);
  return engine.get().call("_stats_gate_threshold_set"_n, thresholds, era);
}};

}  // namespace genetic
