// The graphs of other results from which a repair may take further data, best first. What makes a
// good one depends on what the source of the repair failed.
#pragma once

#include "genetic.hpp"

#include <optional>
#include <vector>

namespace genetic {

extern Function<Object(Ref)> graph_feature_names;
extern Function<Object(Ref)> graph_root_family;  // None when the root has no name

// Keys are for ascending order.
extern Function<Object(Ref)> numeric_repair_peer_key;
extern Function<Object(Ref, Ref)> peer_feature_overlap_key;  // (source features, peer graph)

// How far a result is from zero, and the same after whether it failed the gate for it.
extern Function<Object(Ref)> delta_exposure_peer_value;
extern Function<Object(Ref)> delta_exposure_peer_repair_key;
extern Function<Object(Ref)> max_weight_peer_value;
extern Function<Object(Ref)> max_weight_peer_repair_key;

extern Function<Object(Ref, Ref)> reaction_peer_graphs;  // (results in their order, source)

// The same for several sources among the same results: what has been found out about a result for
// one of them is known for the others.
class Peers {
 public:
  explicit Peers(Ref ordered_results);
  Object graphs_for(Ref source);

  // Whether that can be seen by nobody: a replaced function is asked for each source anew.
  static bool may_remember();

 private:
  struct Peer {
    Object result;
    // Found when the first source asks for them.
    std::optional<bool> is_repeat{};  // of the structure of an earlier one
    Object structure{};
    Object priority{};
    Object exposure{};
    Object weight{};
  };
  std::vector<Peer> peers_;
  Object structures_ = make_set();
};

}  // namespace genetic
