// The graphs of other results from which a repair may take further data, best first. What makes a
// good one depends on what the source of the repair failed.
#pragma once

#include "name_sets.hpp"
#include "repair/priorities.hpp"

#include <optional>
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

extern Function<Object(Ref, Ref)> reaction_peer_graphs;  // (results in their order, source)

// The same for source after source: what is found out about a result is kept, so the results must
// not change meanwhile.
class Peers {
 public:
  explicit Peers(Ref ordered_results);

  // Whether all that is kept comes from functions of this module. Others are asked anew each time.
  static bool can_be_kept();

  Object graphs_for(Ref source);

 private:
  struct Peer {
    Object result{};
    Object graph{};
    long long structure = 0;

    std::optional<long long> root{};
    std::optional<PeerKey> exposure{};
    std::optional<PeerKey> weight{};
    std::optional<NameSet> features{};
    std::optional<PriorityKey> priority{};
  };

  long long structure_of(Ref graph);
  NameSet numbered(Ref names);

  std::vector<Peer> peers_;
  Object structures_ = host::make_dict();  // the number of each structural key
  NameNumbers names_;
};

}  // namespace genetic
