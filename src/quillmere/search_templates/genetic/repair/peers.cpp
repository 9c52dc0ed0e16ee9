#include "repair/peers.hpp"

#include "graphs.hpp"
#include "ranking.hpp"
#include "repair/failures.hpp"
#include "repair/gates.hpp"
#include "values.hpp"

#include <algorithm>
#include <cmath>
#include <limits>
#include <unordered_set>

using namespace host;
using graph_data::is_map;

namespace genetic {

namespace {

const Global non_numeric_families{"_NON_NUMERIC_REPAIR_PEER_ROOT_FAMILIES"};

bool is_feature(Ref map) { return map.item_or("type"_n, None).equals("feature"_n); }

void add_feature_names(Ref graph, Ref names) {
  const RecursionGuard guard;
  if (is_map(graph)) {
    if (is_feature(graph))
      if (const Object name = graph.item_or("node"_n, None); is_filled_text(name))
        insert(names, name);
    for (const Object& child : iterate(graph_data::children(graph)))
      add_feature_names(child, names);
  } else if (is_list_or_tuple(graph)) {
    for (const Object& item : iterate(graph)) add_feature_names(item, names);
  }
}

PeerKey overlap_key(long long common, long long source, long long peer) {
  return {common > 0 && common == source && common == peer, overlap(common, source, peer)};
}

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

Function<Object(Ref)> graph_feature_names{"_graph_feature_names(graph)", [](Ref graph) {
  Object names = make_set();
  add_feature_names(graph, names);
  return names;
}};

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
    [](Ref source_features, Ref peer_graph) {
  const Object features = graph_feature_names(peer_graph);
  const Object common = Object::take(PyNumber_And(source_features.get(), features.get()));
  return overlap_key(common.size(), source_features.size(), features.size());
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

Function<Object(Ref, Ref)> reaction_peer_graphs{
    "_reaction_peer_graphs(ordered_results, source_result)",
    [](Ref ordered_results, Ref source) { return Peers{ordered_results}.graphs_for(source); }};

namespace {

template <class T, class Find>
const T& kept(std::optional<T>& value, Find find) {
  if (!value) value = find();
  return *value;
}

// An integer of any size.
struct Integer : Ref {
  bool operator==(const Integer& other) const { return equals(other); }
  bool operator<(const Integer& other) const { return less(other); }
};

// What a peer is judged by, in this order: its root, how well it does where the source failed, the
// features it shares with the source, its priority as a result, and its place among the results.
using SortKey = std::tuple<long long, PeerKey, PeerKey, double, Integer, Integer, std::size_t>;

void sort_ascending(std::vector<SortKey>& keys) {
  // NaN equals nothing, not even itself, and has no place in an order: what becomes of it is the
  // host's affair.
  if (std::ranges::all_of(keys, [](const SortKey& key) { return key == key; })) {
    std::sort(keys.begin(), keys.end());
    return;
  }
  const std::vector<SortKey> given = keys;
  std::ranges::transform(lowest_first(to_object(given)), keys.begin(),
                         [&](std::size_t place) { return given[place]; });
}

}  // namespace

Peers::Peers(Ref ordered_results) {
  for (const Object& result : iterate(ordered_results)) peers_.emplace_back().result = result;
}

bool Peers::can_be_kept() {
  return all_own(reaction_peer_graphs, structural_key, plain_graph_data, freeze_graph_data,
                 graph_feature_names, graph_root_family, numeric_repair_peer_key,
                 peer_feature_overlap_key, delta_exposure_peer_value,
                 delta_exposure_peer_repair_key, max_weight_peer_value, max_weight_peer_repair_key,
                 stats_gate_metrics_for_result, failure_metric_pair, has_failure_reason,
                 reaction_priority_key, candidate_quality, improvement_depth, number);
}

long long Peers::structure_of(Ref graph) {
  const Object next = to_object(structures_.size());
  return to_integer(structures_.call("setdefault"_n, structural_key(graph), next));
}

NameSet Peers::numbered(Ref names) {
  NameSet set;
  for (const Object& name : iterate(names)) names_.add(name, set);
  return set;
}

Object Peers::graphs_for(Ref source) {
  std::unordered_set<long long> seen;
  Object source_names = make_set();
  if (const Object graph = source.item_or("graph"_n, None); is_map(graph)) {
    seen.insert(structure_of(graph));
    source_names = graph_feature_names(graph);
  }
  const NameSet source_features = numbered(source_names);
  const bool repairs_exposure = has_failure_reason(source, exposure_reasons());
  const bool repairs_weight = has_failure_reason(source, weight_reasons()) && !repairs_exposure;

  const auto overlap_with_source = [&](Peer& peer) {
    if (!peer_feature_overlap_key.own()) return peer_feature_overlap_key(source_names, peer.graph);
    const NameSet& features =
        kept(peer.features, [&] { return numbered(graph_feature_names(peer.graph)); });
    return overlap_key(common_names(source_features, features), source_features.count,
                       features.count);
  };

  std::vector<SortKey> keys;
  for (std::size_t place = 0; place < peers_.size(); ++place) {
    Peer& peer = peers_[place];
    if (peer.result.is(source)) continue;
    if (!peer.graph) {
      peer.graph = peer.result.item_or("graph"_n, None);
      if (is_map(peer.graph)) peer.structure = structure_of(peer.graph);
    }
    if (!is_map(peer.graph) || !seen.insert(peer.structure).second) continue;

    long long root = 0;
    PeerKey repair;
    if (repairs_exposure || repairs_weight)
      root = kept(peer.root, [&] { return numeric_repair_peer_key(peer.graph); });
    if (repairs_exposure)
      repair = kept(peer.exposure, [&] { return delta_exposure_peer_repair_key(peer.result); });
    if (repairs_weight)
      repair = kept(peer.weight, [&] { return max_weight_peer_repair_key(peer.result); });
    const PeerKey overlap = overlap_with_source(peer);
    const auto& [cost, depth, index] =
        kept(peer.priority, [&] { return reaction_priority_key(peer.result); });
    keys.emplace_back(root, repair, overlap, cost, Integer{depth}, Integer{index}, place);
  }
  sort_ascending(keys);

  Object graphs = make_list();
  for (const SortKey& key : keys) append(graphs, peers_[std::get<std::size_t>(key)].graph);
  return graphs;
}

}  // namespace genetic
