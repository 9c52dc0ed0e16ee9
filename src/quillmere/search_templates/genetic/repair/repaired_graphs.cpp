/*
 * Prepares what the planner needs to turn a failed result into new graphs, and leaves the planning
 * itself to it. The context supplies the vocabulary, the validator and the limits under which the
 * engine picks the rotations that may be used. derive_reaction_improvements gathers these and
 * hands them over with the expanded result. The single form takes the first improvement from that
 * list.
 */
#include "repair/repaired_graphs.hpp"

#include "graphs.hpp"
#include "repair/gates.hpp"
#include "repair/priorities.hpp"
#include "repair/repair.hpp"

using graph_data::is_map;

namespace genetic {

namespace {

const Global planner{"_jorumbel"};
const Global log_context{"_GENETIC_REACTION_LOG_CONTEXT"};

Object depth_limit(Ref context) {
  const auto limit =
      if_readable([&] { return to_int(context.attr_or("max_depth"_n, to_object(1))); });
  return limit.value_or(to_object(1));
}

}  // namespace

Function<Object(Ref)> safe_reaction_rotations{"_safe_reaction_rotations(ctx)", [](Ref context) {
  const Object vocabulary = context.attr_or("vocabulary"_n, make_dict());
  // Without a vocabulary map the engine is still asked for rotations, but with no functions to
  // draw on.
  const Object functions =
      is_map(vocabulary) ? engine.get().call("_function_entries_for_kind"_n, vocabulary, "rotation")
                         : make_list();
  const Object window_limit =
      engine.get().call("_halvaric_window_limit"_n, context, depth_limit(context));
  const Object node_limit = engine.get().call("_halvaric_node_limit"_n, context);
  const Object registry = engine.get().call("_halvaric_runtime_registry"_n, context);
  const Object specs = engine.get().call(
      "_signal_generation_safe_rotations"_n, functions, window_limit, node_limit, registry,
      "log_context"_k = log_context.get(), "template_name"_k = "genetic", "stage"_k = "jorumbel",
      "generator"_k = "safe_reaction_rotations");
  Object safe = make_list();
  // Specs without a usable name are dropped, which also keeps them out of the set of names below.
  // The others are copied, so changing an entry of the list does not change the engine's own spec.
  for (const Object& spec : iterate(specs))
    if (is_filled_text(spec.item_or("name"_n, None))) append(safe, copy_of(spec));
  return safe;
}};

Function<Object(Ref)> safe_reaction_rotation_names{"_safe_reaction_rotation_names(ctx)",
                                                   [](Ref context) {
  Object names = make_set();
  for (const Object& spec : iterate(safe_reaction_rotations(context)))
    if (const Object name = spec.item_or("name"_n, None); is_filled_text(name)) insert(names, name);
  return names;
}};

Function<Object(Ref, Ref, Ref, Ref)> derive_reaction_improvements{
    "_derive_reaction_improvements(ctx, result, *, max_plans=None, extra_data_graphs=())",
    [](Ref context, Ref result, Ref max_plans, Ref extra_data_graphs) {
  const Object expanded = with_expanded_reaction_failures(context, result);
  // Tested on the expanded result, since a mendable failure may be one that the original did not
  // list. Returning here also saves the engine calls for rotations.
  if (!has_reaction_failure(expanded)) return make_list();
  const Object vocabulary = context.attr_or("vocabulary"_n, make_dict());
  const Object rotations = safe_reaction_rotations(context);
  const Object validator = graph_validator(context);
  // A repair lies one step beyond its source: a source of depth 0 gives improvements of depth 1.
  const Object depth = plus(improvement_depth(expanded), 1);
  return planner.get().call("derive_reaction_improvements"_n, expanded, "vocabulary"_k = vocabulary,
                            "safe_rotation_specs"_k = rotations, "validator"_k = validator,
                            "structural_key"_k = bound("_structural_key"_n),
                            "improvement_depth"_k = depth, "max_plans"_k = max_plans,
                            "extra_data_graphs"_k = extra_data_graphs);
}};

Function<Object(Ref, Ref)> derive_reaction_improvement{"_derive_reaction_improvement(ctx, result)",
                                                       [](Ref context, Ref result) -> Object {
  // No plan limit is set, so the whole list is derived even though only its first entry is used.
  // An empty list gives None.
  const Object improvements = derive_reaction_improvements(context, result);
  return improvements.truth() ? improvements.item(0) : Object{None};
}};

}  // namespace genetic
