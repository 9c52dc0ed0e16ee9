/*
 * Decides whether a graph, or an item that carries one under "graph", may join a batch, first by
 * depth and then by validator. The item tests take the graph out and hand it to the graph tests,
 * and lineage_candidate_item runs both over what a factory makes. A failure while measuring,
 * copying or validating counts as a refusal, so a caller sees a plain "no" or None and not the
 * error.
 */
#include "breeding/filters.hpp"

#include "breeding/breeding.hpp"
#include "graphs.hpp"

using graph_data::is_map;

namespace genetic {

bool is_accepted(Ref graph, Ref validator) {
  return if_it_works([&] { return validator(graph); }).has_value();
}

Function<Object(Ref, Ref)> graph_within_max_depth{"_graph_within_max_depth(graph, max_depth)",
                                                  [](Ref graph, Ref max_depth) {
  if (max_depth.is_none()) return to_object(true);
  if (!is_map(graph)) return to_object(false);
  // A depth or limit that cannot be read leaves this empty, which is treated as too deep. A depth
  // equal to the limit passes: with a limit of 4, depth 4 is accepted and 5 is refused.
  const auto is_deeper = if_readable([&] {
    const Object depth = to_int(engine.get().call("_graph_depth_for_attempt_marker"_n, graph));
    return depth.greater(to_int(max_depth));
  });
  return to_object(is_deeper && !*is_deeper);
}};

namespace {

Object item_within_max_depth(Ref item, Ref max_depth) {
  if (!is_map(item)) return to_object(false);
  return graph_within_max_depth(item.item_or("graph"_n, None), max_depth);
}

}  // namespace

Function<Object(Ref, Ref)> candidate_item_within_max_depth{
    "_candidate_item_within_max_depth(item, max_depth)", item_within_max_depth};

Function<Object(Ref, Ref)> reaction_improvement_within_graph_max_depth{
    "_reaction_improvement_within_graph_max_depth(improvement, max_depth)", item_within_max_depth};

Function<Object(Ref, Ref)> graph_passes_validator{"_graph_passes_validator(graph, validator)",
                                                  [](Ref graph, Ref validator) {
  if (validator.is_none()) return to_object(true);
  if (!is_map(graph)) return to_object(false);
  // The validator may change what it is given, so it gets a copy and the caller's graph stays as
  // it was.
  const auto copy = if_it_works([&] { return copy_of(graph); });
  return to_object(copy && is_accepted(*copy, validator));
}};

Function<Object(Ref, Ref)> candidate_item_passes_validator{
    "_candidate_item_passes_validator(item, validator)", [](Ref item, Ref validator) {
  if (!is_map(item)) return to_object(false);
  return graph_passes_validator(item.item_or("graph"_n, None), validator);
}};

Function<Object(Ref, Ref, Ref, Ref)> lineage_candidate_item{
    "_lineage_candidate_item(factory, lineage, max_depth, validator=None)",
    [](Ref factory, Ref lineage, Ref max_depth, Ref validator) -> Object {
  // A factory that raises, or whose product cannot become a dictionary, costs one item and not the
  // batch.
  const auto item = if_it_works([&] { return to_dict(factory()); });
  if (!item) return None;
  item->set_item("lineage"_n, lineage);
  if (!candidate_item_within_max_depth(*item, max_depth).truth() ||
      !candidate_item_passes_validator(*item, validator).truth())
    return None;
  return *item;
}};

Function<Object(Ref)> context_max_depth{"_context_max_depth(ctx)", [](Ref context) -> Object {
  const Object given = context.attr_or("max_depth"_n, None);
  // Zero, negative and unreadable limits become None, which graph_within_max_depth takes as no
  // limit.
  const auto depth = if_readable([&] { return to_int(given); });
  return depth && depth->greater(to_object(0)) ? *depth : Object{None};
}};

}  // namespace genetic
