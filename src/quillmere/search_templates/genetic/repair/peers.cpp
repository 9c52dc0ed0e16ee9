#include "repair/peers.hpp"

#include "graphs.hpp"
#include "ranking.hpp"
#include "repair/failures.hpp"
#include "repair/gates.hpp"
#include "repair/priorities.hpp"
#include "values.hpp"

#include <cmath>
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

double distance_from_zero(Ref result, Ref metric, Ref reasons) {
  const Object metrics = stats_gate_metrics_for_result(result);
  if (const auto value = number_or_none(metrics.item_or(metric, None))) return std::fabs(*value);
  const Object failures = entry_of(result, "failures"_n);
  if (is_map(failures))
    for (const Object& reason : iterate(reasons))
      if (const auto value =
              number_or_none(failure_metric_pair(failures.item_or(reason, None)).first))
        return std::fabs(*value);
  return has_failure_reason(result, reasons) ? std::numeric_limits<double>::infinity() : 1.0;
}

}  // namespace

Function<Object(Ref)> graph_feature_names{"_graph_feature_names(graph)",
                                          [](Ref graph) { return names_in(graph, is_feature); }};

Function<Object(Ref)> graph_root_family{"_graph_root_family(graph)", [](Ref graph) -> Object {
  if (!is_map(graph)) return None;
  if (is_feature(graph)) return "feature"_n;
  const Object name = graph.item_or("node"_n, None);
  return is_filled_text(name) ? name.call("partition"_n, "_").item(0) : Object{None};
}};

Function<long long(Ref)> numeric_repair_peer_key{"_numeric_repair_peer_key(graph)",
                                                 [](Ref graph) -> long long {
  return non_numeric_families.get().contains(graph_root_family(graph));
}};

Function<PeerKey(Ref, Ref)> peer_feature_overlap_key{
    "_peer_feature_overlap_key(source_features, peer_graph)",
    [](Ref source_features, Ref peer_graph) -> PeerKey {
  const Object features = graph_feature_names(peer_graph);
  const double common = share_in_common(source_features, features);
  return {common == 1.0, common};
}};

Function<double(Ref)> delta_exposure_peer_value{
    "_delta_exposure_peer_value(result)",
    [](Ref result) { return distance_from_zero(result, "delta_exposure"_n, exposure_reasons()); }};

Function<PeerKey(Ref)> delta_exposure_peer_repair_key{"_delta_exposure_peer_repair_key(result)",
                                                      [](Ref result) -> PeerKey {
  const bool failed = has_failure_reason(result, exposure_reasons());
  return {failed, delta_exposure_peer_value(result)};
}};

Function<double(Ref)> max_weight_peer_value{"_max_weight_peer_value(result)", [](Ref result) {
  return distance_from_zero(result, "max_weight"_n, weight_reasons());
}};

Function<PeerKey(Ref)> max_weight_peer_repair_key{"_max_weight_peer_repair_key(result)",
                                                  [](Ref result) -> PeerKey {
  const bool failed = has_failure_reason(result, weight_reasons());
  return {failed, max_weight_peer_value(result)};
}};

std::vector<Peer> peers_among(Ref ordered_results) {
  std::vector<Peer> peers;
  const Object structures = make_set();
  for (const Object& result : iterate(ordered_results)) {
    const Object graph = result.item_or("graph"_n, None);
    if (!is_map(graph)) continue;
    const Object structure = structural_key(graph);
    if (add_key(structures, structure))
      peers.push_back({result, graph, structure, to_object(reaction_priority_key(result))});
  }
  return peers;
}

namespace {

Object repair_key(const Peer& peer, Object& known, const Function<PeerKey(Ref)>& find) {
  if (!known) known = to_object(std::pair{numeric_repair_peer_key(peer.graph), find(peer.result)});
  return known;
}

}  // namespace

Object peer_graphs(std::vector<Peer>& peers, Ref source) {
  const Object graph = source.item_or("graph"_n, None);
  const Object structure = is_map(graph) ? structural_key(graph) : Object{None};
  const Object features = is_map(graph) ? graph_feature_names(graph) : make_set();
  const bool repairs_exposure = has_failure_reason(source, exposure_reasons());
  const bool repairs_weight = has_failure_reason(source, weight_reasons());

  const Object graphs = make_list();
  const Object keys = make_list();
  for (Peer& peer : peers) {
    if (peer.structure.equals(structure)) continue;
    Object repair = None;
    if (repairs_exposure)
      repair = repair_key(peer, peer.exposure, delta_exposure_peer_repair_key);
    else if (repairs_weight)
      repair = repair_key(peer, peer.weight, max_weight_peer_repair_key);
    append(graphs, peer.graph);
    append(keys, to_object(std::tuple{repair, peer_feature_overlap_key(features, peer.graph),
                                      peer.priority}));
  }
  Object ordered = make_list();
  for (const std::size_t place : lowest_first(keys)) append(ordered, graphs.item(place));
  return ordered;
}

Function<Object(Ref, Ref)> reaction_peer_graphs{
    "_reaction_peer_graphs(ordered_results, source_result)", [](Ref results, Ref source) {
  std::vector<Peer> peers = peers_among(results);
  return peer_graphs(peers, source);
}};

}  // namespace genetic
