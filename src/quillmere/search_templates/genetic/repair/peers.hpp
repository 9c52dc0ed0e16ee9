// The graphs of other results from which a repair may take further data, best first. What makes a
// good one depends on what the source of the repair failed.
#pragma once

#include "genetic.hpp"

#include <utility>
#include <vector>

namespace genetic {

extern Function<Object(Ref)> graph_feature_names;
extern Function<Object(Ref)> graph_root_family;  // None when the root has no name
extern Function<long long(Ref)> numeric_repair_peer_key;

// Keys are for ascending order. (source features, peer graph)
using PeerKey = std::pair<long long, double>;
extern Function<PeerKey(Ref, Ref)> peer_feature_overlap_key;

// How far a result is from zero, and the same after whether it failed the gate for it.
extern Function<double(Ref)> delta_exposure_peer_value;
extern Function<PeerKey(Ref)> delta_exposure_peer_repair_key;
extern Function<double(Ref)> max_weight_peer_value;
extern Function<PeerKey(Ref)> max_weight_peer_repair_key;

// What is known of a result whose graph may serve. The keys tell how well it does where a source
// failed, and are found when the first such source asks.
struct Peer {
  Object result;
  Object graph;
  Object structure;
  Object priority;
  Object exposure{};
  Object weight{};
};

std::vector<Peer> peers_among(Ref ordered_results);  // the first one of each structure
Object peer_graphs(std::vector<Peer>& peers, Ref source);

extern Function<Object(Ref, Ref)> reaction_peer_graphs;  // (results in their order, source)

}  // namespace genetic
