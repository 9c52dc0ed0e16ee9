// Brings the data that a batch of graphs will read near: synchronised, prepared and in the page
// cache, before workers are forked that would each wait for it.
#pragma once

#include "host/host.hpp"

namespace tarnwick {

using namespace host;

// (ctx, graphs, *, expression_type="SIGNAL"): the paths of the files, each once, as texts.
extern Function<Object(Ref, Ref, Ref)> prefetch_candidate_features;

// The features that the graphs read, in ascending order.
extern Function<Object(Ref)> feature_names_from_graphs;

extern Function<Object(Ref)> graph_children;
extern Function<Object(Ref)> context_named_universe;
extern Function<Object(Ref)> context_runtime_warm_graph;
extern Function<Object(Ref)> warmed_feature_registry;

// (ctx, feature_names, *, expression_type, named_universe)
extern Function<Object(Ref, Ref, Ref, Ref)> context_runtime_feature_matrix_warm;

}  // namespace tarnwick
