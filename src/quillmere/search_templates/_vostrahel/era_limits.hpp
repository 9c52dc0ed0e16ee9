// What the era of a search allows: nodes and depth of a graph, and how far a node may look back.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

using namespace host;

// Settings of the era, by name. A missing or unusable one means that the runtime is not ready.
extern Function<Object(Ref, Ref)> era_value;
extern Function<Object(Ref, Ref)> required_era_value;
extern Function<Object(Ref, Ref)> required_positive_int;

extern Function<Object(Ref)> node_limit;
extern Function<Object(Ref)> buffer_duration_limit;
extern Function<Object(Ref, Ref)> window_limit;

// How many nodes rotations need, and how deep graphs of them fit into a number of nodes.
extern Function<Object(Ref)> min_node_count;
extern Function<Object(Ref, Ref, Ref)> rotations_within_node_budget;
extern Function<long long(Ref, Ref, Ref)> max_depth_within_node_budget;
extern Function<Object(Ref, Ref, Ref)> worst_case_node_count;

}  // namespace vostrahel
