// Brings the data that a batch of graphs will read near: synchronised, prepared and in the page
// cache, before workers are forked that would each wait for it.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

// (ctx, graphs, *, expression_type="SIGNAL"): the paths of the files, each once, as texts.
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref)> prefetch_candidate_features;

// The features that the graphs read, in ascending order.
extern host::Function<host::Object(host::Ref)> feature_names_from_graphs;

extern host::Function<host::Object(host::Ref)> graph_children;
extern host::Function<host::Object(host::Ref)> context_named_universe;
extern host::Function<host::Object(host::Ref)> context_runtime_warm_graph;
extern host::Function<host::Object(host::Ref)> warmed_feature_registry;

// (ctx, feature_names, *, expression_type, named_universe)
extern host::Function<host::Object(host::Ref, host::Ref, host::Ref, host::Ref)>
    context_runtime_feature_matrix_warm;

}  // namespace tarnwick
