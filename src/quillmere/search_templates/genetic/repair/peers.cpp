/*
 * Ranks the graphs of other results as further data for repairing one source. Peers keeps the
 * results and fills in what it learns about each of them as sources ask, while graphs_for builds a
 * key for every usable peer and sorts by it. That key compares the metric that the source failed
 * first, then the overlap of features, then the general priority. The remembered values do not
 * depend on the source, which is what lets several sources share them.
 */
#include "repair/peers.hpp"

#include "graphs.hpp"
#include "ranking.hpp"
#include "repair/failures.hpp"
#include "repair/gates.hpp"
#include "repair/priorities.hpp"
#include "values.hpp"

#include <limits>

using graph_data::add_key;
using graph_data::is_feature;
using graph_data::is_map;

namespace genetic {

namespace {

const Global non_numeric_families{"_NON_NUMERIC_REPAIR_PEER_ROOT_FAMILIES"};

Object exposure_reasons() {
  return make_tuple("delta_exposure_max"_n, "delta_exposure_exceeded"_n);
}

Object weight_reasons() { return make_tuple("max_weight_max"_n, "max_weight_exceeded"_n); }

Object distance_from_zero(Ref result, Ref metric, Ref reasons) {
  const auto distance = [](Ref value) {  // null when there is none
    const Object found = number(value, None);
    return found.is_none() ? Object{} : Object::take(PyNumber_Absolute(found.get()));
  };
  const Object metrics = stats_gate_metrics_for_result(result);
  if (Object known = distance(metrics.item_or(metric, None))) return known;
  const Object failures = entry_of(result, "failures"_n);
  if (is_map(failures))
    for (const Object& reason : iterate(reasons))
      if (Object known = distance(failure_metric_pair(failures.item_or(reason, None)).first))
        return known;
  const bool failed = has_failure_reason(result, reasons);
  // With no number to go by, a result known to have failed sorts behind every finite distance,
  // while one that did not fail counts as 1.0.
  return to_object(failed ? std::numeric_limits<double>::infinity() : 1.0);
}

Object flag(bool holds) { return to_object(static_cast<int>(holds)); }

}  // namespace

Function<Object(Ref)> graph_feature_names{"_graph_feature_names(graph)",
                                          [](Ref graph) { return names_in(graph, is_feature); }};

Function<Object(Ref)> graph_root_family{"_graph_root_family(graph)", [](Ref graph) -> Object {
  if (!is_map(graph)) return None;
  if (is_feature(graph)) return "feature"_n;
  const Object name = graph.item_or("node"_n, None);
  // The family is the part of the name before the first underscore, so "ts_mean" gives "ts", and a
  // name without an underscore is its own family.
  return is_filled_text(name) ? name.call("partition"_n, "_").item(0) : Object{None};
}};

Function<Object(Ref)> numeric_repair_peer_key{"_numeric_repair_peer_key(graph)", [](Ref graph) {
  // Gives 0 for a family outside the set and 1 for one inside it, so the numeric ones sort first.
  return flag(non_numeric_families.get().contains(graph_root_family(graph)));
}};

Function<Object(Ref, Ref)> peer_feature_overlap_key{
    "_peer_feature_overlap_key(source_features, peer_graph)",
    [](Ref source_features, Ref peer_graph) {
  const Object features = graph_feature_names(peer_graph);
  const double common = share_in_common(source_features, features);
  // Peers that bring other features come first: a share of 0.25 gives (0, 0.25), ahead of (0,
  // 0.5), and a full overlap gives (1, 1.0) and comes last.
  return make_tuple(flag(common == 1.0), common);
}};

Function<Object(Ref)> delta_exposure_peer_value{
    "_delta_exposure_peer_value(result)",
    [](Ref result) { return distance_from_zero(result, "delta_exposure"_n, exposure_reasons()); }};

Function<Object(Ref)> delta_exposure_peer_repair_key{"_delta_exposure_peer_repair_key(result)",
                                                     [](Ref result) {
  const bool failed = has_failure_reason(result, exposure_reasons());
  // The failure flag outweighs the distance, so a peer at (0, 0.9) comes before one at (1, 0.1).
  return make_tuple({flag(failed), delta_exposure_peer_value(result)});
}};

Function<Object(Ref)> max_weight_peer_value{"_max_weight_peer_value(result)", [](Ref result) {
  return distance_from_zero(result, "max_weight"_n, weight_reasons());
}};

Function<Object(Ref)> max_weight_peer_repair_key{"_max_weight_peer_repair_key(result)",
                                                 [](Ref result) {
  const bool failed = has_failure_reason(result, weight_reasons());
  return make_tuple({flag(failed), max_weight_peer_value(result)});
}};

Function<Object(Ref, Ref)> reaction_peer_graphs{
    "_reaction_peer_graphs(ordered_results, source_result)",
    [](Ref results, Ref source) { return Peers{results}.graphs_for(source); }};

Peers::Peers(Ref ordered_results) {
  for (const Object& result : iterate(ordered_results)) peers_.push_back({result});
}

bool Peers::may_remember() {
  // These are the functions whose answers are kept in a Peer. If another answer is to be kept
  // there, its function must join this list, or a replacement for it would not be asked for each
  // source.
  return all_own(reaction_peer_graphs, structural_key, numeric_repair_peer_key,
                 delta_exposure_peer_repair_key, max_weight_peer_repair_key, reaction_priority_key);
}

Object Peers::graphs_for(Ref source) {
  const Object own_graph = source.item_or("graph"_n, None);
  const Object own_structure = is_map(own_graph) ? structural_key(own_graph) : Object{None};
  const Object features = is_map(own_graph) ? graph_feature_names(own_graph) : make_set();
  const bool repairs_exposure = has_failure_reason(source, exposure_reasons());
  const bool repairs_weight = has_failure_reason(source, weight_reasons());

  const auto once = [](Object& known, auto find) {
    if (!known) known = find();
    return known;
  };
  const Object graphs = make_list();
  const Object keys = make_list();
  for (Peer& peer : peers_) {
    // Compares identity, not content, so the source is left out by this test only if it is the
    // very object in the list. A copy is left out further down, by its structure.
    if (peer.result.is(source)) continue;
    const Object graph = peer.result.item_or("graph"_n, None);
    if (!is_map(graph)) continue;
    const Object structure = once(peer.structure, [&] { return structural_key(graph); });
    // Must come before the structure is recorded. All peers with the source's structure are passed
    // over together, so the first of them can still claim it when a source of another structure
    // asks.
    if (structure.equals(own_structure)) continue;
    // The answer is kept because the set of structures outlives this call. Asking again for a
    // second source would find the peer's own key there and take the peer for a repeat of itself.
    if (!peer.is_repeat) peer.is_repeat = !add_key(structures_, structure);
    if (*peer.is_repeat) continue;

    const auto repair_key = [&](const Function<Object(Ref)>& find) {
      const Object numeric = numeric_repair_peer_key(graph);
      return make_tuple(numeric, find(peer.result));
    };
    Object repair = None;
    // Exposure goes first when the source failed both gates. If it failed neither, the key is None
    // for every peer, and overlap and priority decide. The two kinds have separate fields, so a
    // key found for one is not used for the other.
    if (repairs_exposure)
      repair = once(peer.exposure, [&] { return repair_key(delta_exposure_peer_repair_key); });
    else if (repairs_weight)
      repair = once(peer.weight, [&] { return repair_key(max_weight_peer_repair_key); });
    // Depends on the features of the source, so unlike its neighbours it is worked out anew on
    // each call.
    const Object overlap = peer_feature_overlap_key(features, graph);
    const Object priority = once(peer.priority, [&] { return reaction_priority_key(peer.result); });
    append(graphs, graph);
    append(keys, make_tuple(repair, overlap, priority));
  }
  Object ordered = make_list();
  for (const std::size_t place : lowest_first(keys)) append(ordered, graphs.item(place));
  return ordered;
}

}  // namespace genetic
