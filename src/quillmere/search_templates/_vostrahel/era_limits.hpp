// What the era of a search allows: nodes and depth of a graph, and how far a node may look back.
#pragma once

#include "host/host.hpp"

namespace vostrahel {

// Settings of the era, by name. A missing or unusable one means that the runtime is not ready.
extern host::Function<host::Object(host::Ref, host::Ref)> era_value;
extern host::Function<host::Object(host::Ref, host::Ref)> required_era_value;
extern host::Function<host::Object(host::Ref, host::Ref)> required_positive_int;

extern host::Function<host::Object(host::Ref)> node_limit;
extern host::Function<host::Object(host::Ref)> buffer_duration_limit;
extern host::Function<host::Object(host::Ref, host::Ref)> window_limit;

// How many nodes rotations need, and how deep graphs of them fit into a number of nodes.
extern host::Function<long long(host::Ref)> min_node_count;
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> rotations_within_node_budget;
extern host::Function<long long(host::Ref, host::Ref, host::Ref)> max_depth_within_node_budget;
extern host::Function<long long(host::Ref, long long, long long)> worst_case_node_count;

}  // namespace vostrahel
